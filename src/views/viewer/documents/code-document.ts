/*
 * Assembles a complete HTML page for a frame from highlighted code, the app's colours and a fixed
 * stylesheet. The policy in its head blocks all loading and scripts, and allows inline styles
 * only.
 */
import { frameColours } from '@/platform/window/frame-colours'

/**
 * Lists each custom property that `STYLES` uses, since a frame's document does not inherit them
 * from the page.
 */
const COLOURS = ['--kiv-bg', '--kiv-text', '--kiv-text-muted', '--kiv-brand', '--ion-color-primary']

/** Builds the document of the frame that shows highlighted code. It can neither run nor fetch. */
export function codeDocument(html: string): string {
  // `html` goes in as markup, unescaped, so it must already be the highlighter's output.
  return `<!doctype html><html><head><meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<meta http-equiv="Content-Security-Policy" content="default-src 'none'; style-src 'unsafe-inline'; form-action 'none'; base-uri 'none'">
<style>:root { ${frameColours(COLOURS)} } ${STYLES}</style>
</head><body><pre><code>${html}</code></pre></body></html>`
}

/**
 * Turns "comment quote" into `:is(.hljs-comment, .hljs-quote)`. Must stay above `STYLES`, which
 * calls it while the module loads.
 */
const tokens = (names: string): string =>
  `:is(${names
    .split(' ')
    .map((name) => `.hljs-${name}`)
    .join(', ')})`

const STYLES = `
body { margin: 0; padding: 12px; background: var(--kiv-bg); color: var(--kiv-text) }
pre { margin: 0; font: 13px/1.5 ui-monospace, monospace; white-space: pre-wrap; overflow-wrap: anywhere }
code { font: inherit }
${tokens('comment quote')} { color: var(--kiv-text-muted); font-style: italic }
${tokens('keyword selector-tag literal section doctag name type')} { color: var(--ion-color-primary) }
${tokens('string title attr attribute symbol bullet addition')} { color: var(--kiv-brand) }
${tokens('number variable template-variable built_in meta')} { color: var(--kiv-text); font-weight: 600 }
${tokens('deletion')} { color: var(--kiv-text-muted); text-decoration: line-through }
`
