const COLOURS = {
  bg: '--kiv-bg',
  text: '--kiv-text',
  muted: '--kiv-text-muted',
  accent: '--kiv-brand',
  link: '--ion-color-primary',
}

/** Builds the document of the frame that shows highlighted code. It can neither run nor fetch. */
export function codeDocument(html: string): string {
  return `<!doctype html><html><head><meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<meta http-equiv="Content-Security-Policy" content="default-src 'none'; style-src 'unsafe-inline'; form-action 'none'; base-uri 'none'">
<style>:root { ${readColours()} } ${STYLES}</style>
</head><body><pre><code>${html}</code></pre></body></html>`
}

function readColours(): string {
  const style = getComputedStyle(document.documentElement)
  const colours = Object.entries(COLOURS)
    .map(([name, variable]) => [name, style.getPropertyValue(variable)] as const)
    // Themes can come from other people, so a value must not be able to end the style sheet.
    .filter(([, colour]) => colour && !/[<;{}]/.test(colour))
    .map(([name, colour]) => `--${name}: ${colour};`)
  return `color-scheme: ${style.colorScheme}; ${colours.join(' ')}`
}

const tokens = (names: string): string =>
  `:is(${names
    .split(' ')
    .map((name) => `.hljs-${name}`)
    .join(', ')})`

const STYLES = `
body { margin: 0; padding: 12px; background: var(--bg); color: var(--text) }
pre { margin: 0; font: 13px/1.5 ui-monospace, monospace; white-space: pre-wrap; overflow-wrap: anywhere }
code { font: inherit }
${tokens('comment quote')} { color: var(--muted); font-style: italic }
${tokens('keyword selector-tag literal section doctag name type')} { color: var(--link) }
${tokens('string title attr attribute symbol bullet addition')} { color: var(--accent) }
${tokens('number variable template-variable built_in meta')} { color: var(--text); font-weight: 600 }
${tokens('deletion')} { color: var(--muted); text-decoration: line-through }
`
