import type { Frame } from '../frame'

/** What the node serves while its vault is open, in the shapes that travel. */
export interface NodeContent {
  readonly views: readonly string[]
  readonly commands: readonly string[]
  hasProfile(): boolean
  /**
   * Calls back with the whole state of a view, now and after each change. Throws `Refused` for bad
   * parameters. Returns a stop function.
   */
  watch(view: string, params: Frame, onState: (state: Frame) => void): () => void
  /** Returns the result. Rejects with `Refused`. */
  command(name: string, params: Frame): Promise<Frame>
  /** Posts the bytes of a chat's file to an address, with a ticket. */
  deliver?(chat: string, file: string, url: string, token: string): Promise<void>
  /** Erases everything. */
  wipe(): Promise<void>
}
