import type { Locator, Page } from 'playwright'

// Judges hostile markup by what Chromium does with it. The lists are deliberately not imported from
// the sanitiser, so that loosening the sanitiser fails a test.

const TAGS =
  'p br hr div span h1 h2 h3 h4 h5 h6 strong b em i u s del ins mark sub sup small a blockquote q cite ul ol li dl dt dd pre code kbd samp var table thead tbody tfoot tr th td caption colgroup col img figure figcaption details summary'
const ATTRIBUTES = 'href title alt src colspan rowspan start lang dir data-kiv-anchor'
/** What the app's own components add in a bubble. */
export const BUBBLE_ATTRIBUTES = 'class tabindex role aria-label target rel data-lang data-testid'

/** Records the dialogs, pop-ups and requests for anything but the app's files, from now on. */
export async function recordEscapes(page: Page): Promise<string[]> {
  const escapes: string[] = []
  page.on('dialog', (dialog) => {
    escapes.push(`dialog ${dialog.message()}`)
    void dialog.dismiss()
  })
  page.on('popup', (popup) => escapes.push(`popup ${popup.url()}`))
  page.on('framenavigated', (frame) => {
    const isReaderLoading = frame.url().startsWith('about:')
    if (!isReaderLoading) escapes.push(`navigation ${frame.url()}`)
  })
  // A route sees only requests that a content security policy has let through.
  await page.route(
    ({ pathname }) => !pathname.startsWith('/assets/'),
    (route) => {
      escapes.push(`request ${route.request().url()}`)
      return route.abort()
    },
  )
  return escapes
}

/** Lists the tags, attributes and addresses under `root` that sanitised markup must not have. */
export const forbiddenMarkup = (root: Locator, moreAttributes = ''): Promise<string[]> =>
  root.evaluate(
    (element, [tags, attributes]) => {
      const address = /^(https?:|kiv:|mailto:|data:image\/(png|jpe?g|gif|webp);base64,)/i
      const found: string[] = []
      const all = [...element.querySelectorAll('*')]
      // The last element of the reader's frame is its measuring script.
      if (element.matches('body') && all.at(-1)?.localName === 'script') all.pop()
      for (const child of all) {
        if (!tags.includes(child.localName)) found.push(`<${child.localName}>`)
        for (const { name, value } of Array.from(child.attributes ?? [])) {
          const isKnown = attributes.includes(name) || name.startsWith('data-v-')
          if (!isKnown || (/^(href|src)$/.test(name) && !address.test(value)))
            found.push(`${name}=${value}`)
        }
      }
      return found
    },
    [TAGS.split(' '), `${ATTRIBUTES} ${moreAttributes}`.split(' ')] as const,
  )

/** Hovers, focuses and clicks every element under `root`, except ordinary links, which may open. */
export const provokeEveryElement = (root: Locator): Promise<void> =>
  root.evaluate((element) => {
    for (const child of element.querySelectorAll('*')) {
      const isOrdinaryLink = /^(https?|kiv|mailto):/i.test(
        child.closest('a')?.getAttribute('href') ?? '',
      )
      if (child instanceof HTMLElement) child.focus()
      for (const type of ['mouseover', 'mouseenter', 'mousemove', 'mousedown', 'click'])
        if (type !== 'click' || !isOrdinaryLink)
          child.dispatchEvent(new MouseEvent(type, { bubbles: true, cancelable: true }))
    }
  })
