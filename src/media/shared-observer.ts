type Report = (entry: IntersectionObserverEntry) => void

/**
 * Returns a function that observes an element until its stop function is called. All elements share
 * one IntersectionObserver, and each may be observed only once at a time.
 */
export function sharedObserver(options: IntersectionObserverInit & { scrollMargin?: string }) {
  const reports = new WeakMap<Element, Report>()
  let observer: IntersectionObserver | undefined

  return (element: Element, report: Report): (() => void) => {
    observer ??= new IntersectionObserver((entries) => {
      for (const entry of entries) reports.get(entry.target)?.(entry)
    }, options)
    reports.set(element, report)
    observer.observe(element)
    return () => {
      reports.delete(element)
      observer?.unobserve(element)
    }
  }
}
