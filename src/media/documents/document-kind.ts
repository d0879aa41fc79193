import { extensionOf, isTypeScriptName, normalizeMime } from '@/files/describe/media-types'
import type { MessageFormat } from '@/protocol/types'

/** A larger file is not read as text. */
export const DOCUMENT_MAX_BYTES = 2 * 1024 * 1024
/** How much of a plain text or a source file is shown at first. */
export const PLAIN_TEXT_SHOWN_CHARS = 100_000

export const isPdfMime = (mime: string): boolean => normalizeMime(mime) === 'application/pdf'

const CODE_EXTENSIONS = {
  go: 'go',
  typescript: 'ts tsx',
  javascript: 'js jsx mjs',
  python: 'py',
  bash: 'sh bash zsh',
  java: 'java',
  kotlin: 'kt',
  swift: 'swift',
  c: 'c h',
  cpp: 'cpp hpp cc',
  rust: 'rs',
  ruby: 'rb',
  php: 'php',
  sql: 'sql',
  css: 'css',
  scss: 'scss',
  xml: 'xml',
  json: 'json',
  yaml: 'yaml yml',
  ini: 'ini conf cfg env properties toml',
  diff: 'diff patch',
}

export type CodeLanguage = keyof typeof CODE_EXTENSIONS

/** How the media viewer reads a text file. */
export type DocumentKind =
  | { kind: 'code'; language: CodeLanguage }
  | { kind: 'rich'; format: MessageFormat }
  | { kind: 'table'; delimiter: string }
  | { kind: 'plain' }

const code = (language: CodeLanguage): DocumentKind => ({ kind: 'code', language })
const rich = (format: MessageFormat): DocumentKind => ({ kind: 'rich', format })
const PLAIN: DocumentKind = { kind: 'plain' }

const BY_EXTENSION = new Map<string, DocumentKind>([
  ...['txt', 'log', 'nfo', 'info', 'diz', 'srt', 'vtt', 'ass'].map(
    (each) => [each, PLAIN] as const,
  ),
  ...Object.entries(CODE_EXTENSIONS).flatMap(([language, extensions]) =>
    // `Object.entries` loses the type of the keys.
    extensions.split(' ').map((each) => [each, code(language as CodeLanguage)] as const),
  ),
  ['csv', { kind: 'table', delimiter: ',' }],
  ['tsv', { kind: 'table', delimiter: '\t' }],
  ['md', rich('md')],
  ['markdown', rich('md')],
  ['adoc', rich('adoc')],
  ['asciidoc', rich('adoc')],
  ['html', rich('html')],
  ['htm', rich('html')],
])

/** These types decide alone, whatever the file is called. */
const BY_MIME = new Map<string, DocumentKind>([
  ['text/markdown', rich('md')],
  ['text/x-markdown', rich('md')],
  ['text/asciidoc', rich('adoc')],
  ['text/x-asciidoc', rich('adoc')],
  ['text/html', rich('html')],
  ['application/xhtml+xml', rich('html')],
])

const TEXT_TYPE = /^(text\/.*|application\/(json|xml|yaml|x-yaml|toml|sql))$/

/** Returns undefined for a file that cannot be read as text. */
export function documentKindOf(mime: string, name: string): DocumentKind | undefined {
  if (isTypeScriptName(name)) return code('typescript')
  const type = normalizeMime(mime)
  const isText = TEXT_TYPE.test(type)
  if (!isText && !BY_MIME.has(type) && type && type !== 'application/octet-stream') return undefined
  return BY_MIME.get(type) ?? BY_EXTENSION.get(extensionOf(name)) ?? (isText ? PLAIN : undefined)
}
