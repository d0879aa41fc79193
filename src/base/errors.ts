/** Returns the message of a thrown value, or undefined if it has none. A string is its own message. */
export function errorMessageOf(value: unknown): string | undefined {
  if (typeof value === 'string') return value || undefined
  if (typeof value !== 'object' || value === null || !('message' in value)) return undefined
  return typeof value.message === 'string' && value.message ? value.message : undefined
}

/** Returns a `catch` handler that logs the error after `label` and swallows it. */
export const logError =
  (label: string) =>
  (error: unknown): void =>
    console.error(label, error)

/**
 * Returns the `code` of an error, or undefined if it has none. Callers recognise an error by it
 * where importing the class would load the code that throws it.
 */
export function errorCodeOf(value: unknown): string | undefined {
  if (!(value instanceof Error) || !('code' in value)) return undefined
  return typeof value.code === 'string' ? value.code : undefined
}
