/** The words of whatever was thrown or answered as an error, when it has any. */
export function errorMessageOf(value: unknown): string | undefined {
  if (typeof value === 'string') return value || undefined
  if (typeof value !== 'object' || value === null || !('message' in value)) return undefined
  return typeof value.message === 'string' && value.message ? value.message : undefined
}
