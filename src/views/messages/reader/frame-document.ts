import { frameColours } from '@/platform/window/frame-colours'
import { readerMeasureScript } from './frame-messages'

/**
 * Builds the document of the reader's frame around sanitised HTML. Its policy admits only the
 * measuring script and inline images, so even unsanitised HTML could neither run nor fetch anything.
 */
export function frameDocument(html: string, scriptHash: string, theme: string): string {
  const policy = `default-src 'none'; img-src data:; style-src 'unsafe-inline'; script-src '${scriptHash}'; form-action 'none'; base-uri 'none'`
  return `<!doctype html><html><head><meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<meta http-equiv="Content-Security-Policy" content="${policy}">
<meta http-equiv="x-dns-prefetch-control" content="off">
<style>:root { ${theme} } ${STYLES}</style>
</head><body dir="auto">${html}<script>${readerMeasureScript}</script></body></html>`
}

const COLOURS = [
  '--kiv-bg',
  '--kiv-text',
  '--kiv-text-secondary',
  '--kiv-surface-1',
  '--kiv-surface-2',
  '--kiv-border-strong',
  '--kiv-brand-light',
]

/** Returns the page's current colours and text size as CSS declarations for the frame. */
export const readFrameTheme = (): string =>
  `${frameColours(COLOURS)} font-size: ${getComputedStyle(document.documentElement).fontSize};`

// No rule may depend on an element's position among its siblings, which reading anchors change.
const STYLES = `
html { overflow: hidden; background: var(--kiv-bg); color: var(--kiv-text); text-size-adjust: none }
body {
  display: flow-root; margin: 0; padding: 4px 20px 16px;
  font: 0.9375rem/1.55 system-ui, sans-serif; overflow-wrap: anywhere;
}
h1, h2, h3, h4, h5, h6 { margin: 1em 0 0.5em; line-height: 1.25 }
h1 { font-size: 1.6em } h2 { font-size: 1.3em } h3 { font-size: 1.15em }
p, ul, ol, dl, pre, table, blockquote, figure, details { margin: 12px 0 }
:is(li, td, th, dd) :is(p, ul, ol) { margin: 2px 0 }
ul, ol { padding-inline-start: 28px }
dt { font-weight: 600 }
a[href] { color: var(--kiv-brand-light) }
img { max-width: 100% }
hr { border: 0; border-top: 1px solid var(--kiv-border-strong) }
blockquote { padding-inline-start: 12px; border-inline-start: 3px solid var(--kiv-border-strong) }
blockquote, figcaption, caption { color: var(--kiv-text-secondary) }
code, kbd, samp, pre { font-family: ui-monospace, monospace; font-size: 0.875rem }
code, kbd { padding: 1px 4px; border-radius: 4px; background: var(--kiv-surface-2) }
pre { padding: 12px; border-radius: 8px; background: var(--kiv-surface-1) }
pre code { padding: 0; background: none }
pre, table { display: block; overflow-x: auto; overflow-wrap: normal; scrollbar-width: thin }
table { border-collapse: collapse }
th, td { padding: 4px 12px; border: 1px solid var(--kiv-border-strong); text-align: start }
th { background: var(--kiv-surface-1) }
`
