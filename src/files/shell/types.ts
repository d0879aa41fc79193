/** A file's size in bytes and its modification time, as the platform reports it. */
export interface FileStat {
  size: number
  mtime: number
}

/** What a shell needs to decrypt a file from the chunks that it stores. */
export interface AssemblyPlan {
  chunks: string[]
  ek: string
  iv: string
  hash: string
  size: number
}

export interface StreamPlan extends AssemblyPlan {
  chunkSize: number
  mime: string
}

/** A copy that was saved for the user. */
export interface SavedCopy extends Partial<FileStat> {
  /** Where the copy is, in a form that can be shown to the user. */
  location: string
  /** The platform may have changed the name, to keep it unique. */
  name?: string
  /** The platform's handle for reaching the copy later. */
  locator?: string
}

/** A video frame that the shell has grabbed. `jpeg` is base64 or the bytes themselves. */
export type PlatformPosterFrame =
  | {
      ok: true
      jpeg: string | Uint8Array<ArrayBuffer>
      width: number
      height: number
      durationMs: number
    }
  | { ok: false; why: string }
