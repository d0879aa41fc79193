/** A relay could not be reached, or has not answered in time. */
export class RelayError extends Error {
  override readonly name = 'RelayError'

  constructor(
    message: string,
    readonly code: 'offline' | 'timeout' = 'offline',
  ) {
    super(message)
  }
}
