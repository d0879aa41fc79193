/** Returns the message of a thrown value, or undefined if it has none. A string is its own message. */
export function errorMessageOf(value: unknown): string | undefined {
  if (typeof value === 'string') return value || undefined
  if (typeof value !== 'object' || value === null || !('message' in value)) return undefined
  return typeof value.message === 'string' && value.message ? value.message : undefined
}

/**
 * Returns a `catch` handler that logs the error after `label` and swallows it. It is only a warning if
 * the database was closed: another tab that erases the device does that at any moment.
 */
export const logError =
  (label: string) =>
  (error: unknown): void => {
    const isClosed = error instanceof Error && error.name === 'DatabaseClosedError'
    console[isClosed ? 'warn' : 'error'](label, error)
  }

/**
 * Returns the `code` of an error, or undefined if it has none. Callers recognise an error by it
 * where importing the class would load the code that throws it.
 */
export function errorCodeOf(value: unknown): string | undefined {
  if (!(value instanceof Error) || !('code' in value)) return undefined
  return typeof value.code === 'string' ? value.code : undefined
}
