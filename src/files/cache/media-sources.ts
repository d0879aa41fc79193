import type { RangeReader } from '../chunks/range-reader'

/** Where the media cache gets a file from. Each call gives undefined if it cannot be had. */
export interface MediaSources {
  /** Returns the whole file, typed as its sender declared. */
  load(fileId: string, chatId?: string): Promise<Blob | undefined>
  openRange?(fileId: string, chatId?: string): Promise<RangeReader | undefined>
  /** Returns a URL that plays the file while it arrives. */
  openStreamUrl?(fileId: string, chatId?: string): Promise<string | undefined>
  closeStream?(fileId: string): void
  /** Returns whether a stream URL leads nowhere any more, because the server behind it has moved. */
  isStreamLost?(url: string): Promise<boolean>
}
