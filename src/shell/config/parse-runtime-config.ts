import { isRecord } from '@/protocol/encoding'
import type { RuntimeConfig, ServiceCard } from '@/relay/runtime-config'

/** A configuration that was fetched. Only the page's own script may say where to fetch one from. */
export type RemoteConfig = Omit<RuntimeConfig, 'configUrl'>

/**
 * Reads a deployment's configuration. It may be plain JSON or a whole `config.js`, with comments,
 * bare keys, single quotes and trailing commas. Throws an error that names the reason.
 */
export function parseRuntimeConfig(text: string): RemoteConfig {
  const trimmed = text.trim()
  if (!trimmed) throw new Error('The configuration is empty')
  if (trimmed.startsWith('<')) throw new Error('An HTML page came instead of a configuration')
  const config: unknown = JSON.parse(relaxedToJson(extractConfigObject(trimmed)))
  if (!isRecord(config) || !isRecord(config.defaultPool)) throw noPool()
  const pool = config.defaultPool
  const name = optionalText(pool.name, 'defaultPool.name')
  const key = optionalText(pool.key, 'defaultPool.key')
  if (!name || !key) throw noPool()
  const serverUrl = optionalText(pool.serverUrl, 'defaultPool.serverUrl')
  if (/^(?!wss?:)\w+:\/\//.test(serverUrl))
    throw new Error('The pool address must be a host or begin with ws:// or wss://')
  return {
    defaultServerUrl: optionalText(config.defaultServerUrl, 'defaultServerUrl'),
    defaultPool: {
      name,
      key,
      serverUrl,
      slug: optionalText(pool.slug, 'defaultPool.slug') || name,
    },
    buddyLobby: cardOf(config.buddyLobby),
    stickerService: cardOf(config.stickerService),
  }
}

const noPool = () => new Error('The configuration has no default pool with a name and a key')

function optionalText(value: unknown, field: string): string {
  if (value === undefined || value === null) return ''
  if (typeof value !== 'string') throw new Error(`${field} must be a string`)
  return value
}

const cardOf = (value: unknown): ServiceCard | null => (isRecord(value) ? value : null)

const STRING = /"(?:\\[^]|[^"\\])*(?:"|$)|'(?:\\[^]|[^'\\])*(?:'|$)/y
const COMMENT = /\/\/[^\n]*\n?|\/\*[^]*?(?:\*\/|$)/y
const KEY = /[\p{L}_$][\p{L}\d_$]*(?=[ \t\r\n]*:)/uy
const WORD = /[\p{L}_$][\p{L}\d_$]*/uy

/** Returns what the pattern matches exactly at `at`, or an empty string. */
function matchAt(pattern: RegExp, text: string, at: number): string {
  pattern.lastIndex = at
  return pattern.exec(text)?.[0] ?? ''
}

/** Cuts out the first object of the text, wherever it begins. */
function extractConfigObject(text: string): string {
  const start = text.indexOf('{')
  if (start < 0) throw new Error('There is no configuration object')
  let depth = 0
  for (let at = start; at < text.length;) {
    const skipped = matchAt(STRING, text, at) || matchAt(COMMENT, text, at)
    if (skipped) {
      at += skipped.length
      continue
    }
    if (text[at] === '{') depth++
    if (text[at] === '}' && --depth === 0) return text.slice(start, at + 1)
    at++
  }
  throw new Error('The configuration object is not closed')
}

function relaxedToJson(source: string): string {
  // The parts stay apart until the end. Searching the text so far would take quadratic time.
  const json: string[] = []
  for (let at = 0; at < source.length;) {
    const string = matchAt(STRING, source, at)
    const comment = string ? '' : matchAt(COMMENT, source, at)
    const key = matchAt(KEY, source, at)
    const part = string || comment || key || matchAt(WORD, source, at) || source[at]!
    at += part.length
    if (string) json.push(strictString(string))
    else if (comment) json.push(comment.startsWith('//') ? '\n' : '')
    else if (key) json.push(`"${key}"`)
    else {
      if (part === '}' || part === ']') dropTrailingComma(json)
      json.push(part)
    }
  }
  return json.join('')
}

/** Removes a comma before a closing bracket. Strings are parts of their own, and never looked into. */
function dropTrailingComma(json: string[]): void {
  while (json.at(-1)?.trim() === '') json.pop()
  if (json.at(-1) === ',') json.pop()
}

/** Writes a string of either quote, closed or not, with double quotes. */
function strictString(string: string): string {
  const quote = string[0]!
  const isClosed = string.length > 1 && string.endsWith(quote)
  const inner = string.slice(1, isClosed ? -1 : undefined)
  if (quote === '"') return `"${inner}"`
  return `"${inner.replaceAll(/\\[^]|"/g, (part) => (part === '"' ? '\\"' : part === "\\'" ? "'" : part))}"`
}
