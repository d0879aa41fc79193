/** A JSON object, as it travels between the page and the node. */
export type Frame = Record<string, unknown>

export function isFrame(value: unknown): value is Frame {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}

/** Returns an empty string unless the value is a string. */
export function textOf(value: unknown): string {
  return typeof value === 'string' ? value : ''
}

/** A request that the node refuses. The page gets the code, the message and the pause. */
export class Refused extends Error {
  constructor(
    readonly code: string,
    message = code,
    readonly more: { retryAfterMs?: number; present?: { id: string; name: string } } = {},
  ) {
    super(message)
  }
}
