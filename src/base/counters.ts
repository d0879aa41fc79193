declare global {
  /** Named counters of the work that the page has done, for tests and the debugger to read. */
  var __kivWork: Record<string, number> | undefined
}

/** Adds `amount` to the counter `name`, and also to `name@scope` if a scope is given. */
export function countWork(name: string, amount = 1, scope?: string): void {
  const counters = (globalThis.__kivWork ??= {})
  counters[name] = (counters[name] ?? 0) + amount
  if (scope === undefined) return
  const scoped = `${name}@${scope}`
  counters[scoped] = (counters[scoped] ?? 0) + amount
}
