import { normalizeFolderPath } from '../links/folder-path'

/** The paths that members have given to the chat's files. */
export class FolderTree {
  readonly #fileIds = new Map<string, string>()
  readonly #paths = new Map<string, string>()

  constructor(paths: ReadonlyMap<string, string>) {
    for (const [path, fileId] of paths) this.add(path, fileId)
  }

  add(path: string, fileId: string): void {
    const key = keyOf(path)
    if (key === undefined) return
    this.#fileIds.set(key, fileId)
    this.#paths.set(fileId, path)
  }

  fileAt(path: string): string | undefined {
    return this.#fileIds.get(keyOf(path) ?? '')
  }

  /** Returns the last path that a file was given. */
  pathOf(fileId: string): string | undefined {
    return this.#paths.get(fileId)
  }
}

/** The same name can reach us in different Unicode forms, depending on the disk. */
const keyOf = (path: string): string | undefined => normalizeFolderPath(path)?.normalize('NFC')
