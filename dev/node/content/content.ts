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
  /** Returns undefined if the file is unknown or has no bytes. */
  describeBytes(chat: string, file: string): Promise<{ size: number; mime: string } | undefined>
  /** Reads a piece of a file, and waits for what is still on its way to this device. */
  readBytes(file: string, offset: number, length: number): Promise<Buffer>
  /** Erases everything. */
  wipe(): Promise<void>
}
