import type { RefusalCode } from '../../contract/types'

export type NodeParams = Record<string, unknown>

/** Thrown when a command must not be sent. Its message is shown to the caller. */
export class CommandRefused extends Error {
  override readonly name = 'CommandRefused'

  constructor(
    message: string,
    readonly code: RefusalCode = 'bad-params',
  ) {
    super(message)
  }
}

/** Throws a refusal unless the condition holds. */
export function demand(condition: unknown, message: string, code?: RefusalCode): asserts condition {
  if (!condition) throw new CommandRefused(message, code)
}

/** Returns the members that are neither empty, zero, false nor missing. */
export const given = (params: NodeParams): NodeParams =>
  Object.fromEntries(Object.entries(params).filter(([, value]) => value))

/** Returns the members that are there, whatever their value. */
export const defined = (params: NodeParams): NodeParams =>
  Object.fromEntries(Object.entries(params).filter(([, value]) => value !== undefined))
