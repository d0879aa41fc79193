// How folder sync reaches the folders of the device. Desktop and phone implement it.

/** A file in a folder. */
export interface FolderEntry {
  /** The path inside the folder, with "/" between its parts. */
  name: string
  size: number
  /** The modification time in whole milliseconds. */
  mtime: number
  mime?: string
}

/** Where the bytes of a file lie on the device. */
export interface FolderLocation {
  location: string
  size: number
  mtime: number
}

export interface FolderAdapter {
  /** Whether listings include subfolders. */
  readonly subfolders: boolean
  list(uri: string): Promise<FolderEntry[]>
  read(uri: string, name: string): Promise<File>
  /** Returns exactly `length` bytes, or throws a FolderRangeRefusal. */
  readRange(
    uri: string,
    name: string,
    offset: number,
    length: number,
  ): Promise<Uint8Array<ArrayBuffer>>
  /** Returns undefined if the file is gone. Absent if the platform cannot name paths. */
  locate?(uri: string, name: string): Promise<FolderLocation | undefined>
  /**
   * Writes the whole file, or leaves nothing behind. `mayCommit` runs after the last byte and
   * before the file appears in the folder; if it throws, the file never appears.
   */
  write(uri: string, name: string, bytes: Blob, mayCommit?: () => Promise<void>): Promise<void>
}

export interface PickedFolder {
  uri: string
  label: string
}

export type FolderPath = { path: string } | { code: string; reason: string }

export interface AllFilesAccess {
  supported: boolean
  granted: boolean
}

export interface FolderAccess {
  readonly adapter: FolderAdapter
  /** Asks the user for a folder. Returns undefined if they cancel. */
  pick(): Promise<PickedFolder | undefined>
  /** Gives up the permission to use the folder. */
  forget(uri: string): Promise<void>
  /** Reports changes in the folder. Returns whether the platform can do that. */
  watch(uri: string, onChange: () => void): Promise<boolean>
  unwatch(uri: string): Promise<void>
  /** Asks the desktop shell to let runnable files into the folder, or not. Returns what now holds. */
  allowExecutables?(uri: string, allow: boolean): Promise<boolean>
  /** Returns the folders that the app may still use. */
  grantedFolders(): Promise<string[]>
  pathFor(uri: string): Promise<FolderPath>
  /** Only phones have a separate right to all files. */
  allFilesAccess?(): Promise<AllFilesAccess>
  openAllFilesAccess?(): Promise<void>
}

/** A read that did not give the bytes asked for. */
export class FolderRangeRefusal extends Error {
  override readonly name = 'FolderRangeRefusal'

  constructor(
    readonly code: string,
    detail: string,
  ) {
    super(`${code}: ${detail}`)
  }
}

/** Turns an error that carries a code into a refusal, and returns any other error unchanged. */
export function toFolderRangeRefusal(error: unknown): Error {
  if (!(error instanceof Error)) return new Error(String(error))
  const code: unknown = Reflect.get(error, 'code')
  return typeof code === 'string' && code ? new FolderRangeRefusal(code, error.message) : error
}
