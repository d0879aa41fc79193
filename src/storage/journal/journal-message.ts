import { redactLogText } from './redact'

export const JOURNAL_LINE_MAX_CHARS = 2000
export const JOURNAL_VALUE_MAX_CHARS = 300
export const JOURNAL_MAX_DEPTH = 3
export const JOURNAL_MAX_ITEMS = 20

/**
 * Formats the arguments of a console call as one line, with secrets redacted and the length capped.
 */
export function journalMessage(values: readonly unknown[]): string {
  const line = redactLogText(values.map(valueText).join(' ')).replace(/\r?\n/g, ' ⏎ ')
  return cut(line, JOURNAL_LINE_MAX_CHARS)
}

function valueText(value: unknown): string {
  if (value instanceof Error) return errorText(value)
  if (typeof value === 'function') return functionText(value)
  if (typeof value !== 'object' || value === null) return String(value)
  try {
    return JSON.stringify(reduced(value, 0, new Set()))
  } catch {
    return Object.prototype.toString.call(value)
  }
}

/** Returns a truncated copy of the value for JSON, so that logging a large object stays cheap. */
function reduced(value: unknown, depth: number, seen: Set<object>): unknown {
  // Redact before truncating, which could cut off the marker that identifies a key.
  if (typeof value === 'string') return cut(redactLogText(value), JOURNAL_VALUE_MAX_CHARS)
  if (typeof value === 'bigint') return `${value}n`
  if (typeof value === 'function') return functionText(value)
  if (typeof value !== 'object' || value === null) return value
  if (value instanceof Error) return errorText(value)
  if (seen.has(value)) return '[петля]'
  seen.add(value)

  if (depth >= JOURNAL_MAX_DEPTH)
    return Array.isArray(value) ? `[массив ${value.length}]` : '[объект]'
  if (value instanceof ArrayBuffer || ArrayBuffer.isView(value))
    return `[байты ${value.byteLength}]`
  if (value instanceof Blob) return `[блоб ${value.size}]`

  const copyOf = (item: unknown) => reduced(item, depth + 1, seen)
  if (Array.isArray(value)) {
    const more = value.length - JOURNAL_MAX_ITEMS
    const items: unknown[] = value.slice(0, JOURNAL_MAX_ITEMS).map(copyOf)
    return more > 0 ? [...items, `…ещё ${more}`] : items
  }
  const keys = Object.keys(value)
  const more = keys.length - JOURNAL_MAX_ITEMS
  const members = keys
    .slice(0, JOURNAL_MAX_ITEMS)
    .map((key) => [key, copyOf((value as Record<string, unknown>)[key])])
  return Object.fromEntries(more > 0 ? [...members, ['…', `ещё ${more}`]] : members)
}

function errorText({ name, message, stack }: Error): string {
  const calls = stack?.split('\n').slice(1, 6) ?? []
  const where = stack ? ` @ ${calls.map((call) => call.trim()).join(' | ')}` : ''
  return `${name}: ${message}${where}`
}

const functionText = ({ name }: { name: string }): string => `[функция ${name || 'без имени'}]`

const cut = (text: string, length: number): string =>
  text.length > length ? `${text.slice(0, length)}…(${text.length})` : text
