import { fileRootHash } from '@/files/chunks/hashes'
import { stripImageMetadata } from '@/files/describe/strip-image-metadata'
import { DownloadStalledError } from '@/files/transfer/errors'
import type { ChatFileEntry, FolderPathEntry, FolderSyncDeps } from '@/folder-sync/ports'

interface SharedFile extends Omit<ChatFileEntry, 'isHere'> {
  bytes: Blob
  holders: Set<string>
}

/** The files and the folder tree of one chat, without any messaging underneath. */
export class SharedFiles {
  readonly files: SharedFile[] = []
  readonly tree = new Map<string, FolderPathEntry>()
  /** Members whose devices are off. */
  readonly away = new Set<string>()
  /** The files that were sent or downloaded, in order. */
  readonly log: string[] = []
  #sent = 0

  /** Announces a file like an ordinary attachment, without a path. */
  async send(
    sender: string,
    file: File,
    fields: Partial<ChatFileEntry> & { path?: string } = {},
  ): Promise<string> {
    const { file: bytes } = await stripImageMetadata(file)
    const fileId = `file-${this.#sent++}`
    const { path, ...entry } = fields
    this.files.push({
      fileId,
      name: file.name,
      mime: file.type,
      size: bytes.size,
      hash: await fileRootHash(bytes, entry.chunkSize),
      // Long enough ago that nobody waits for its path any more.
      addedAt: Date.now() - 60_000,
      sender,
      bytes,
      holders: new Set([sender]),
      ...entry,
    })
    if (path) this.tree.set(path, { path, fileId, name: file.name, size: 0, hash: '', mtime: 0 })
    return fileId
  }

  /** The chat as one member's folder sync sees it. */
  seenBy(member: string): FolderSyncDeps {
    return {
      getChatFiles: async () =>
        this.files.map((file) => ({ ...file, isHere: file.holders.has(member) })),
      downloadFile: async (fileId) => {
        const file = this.files.find((each) => each.fileId === fileId)!
        const isReachable = [...file.holders].some(
          (each) => each === member || !this.away.has(each),
        )
        this.log.push(`${member} fetches ${file.name}`)
        if (!isReachable) throw new DownloadStalledError(fileId, 'no-answer')
        file.holders.add(member)
        return file.bytes
      },
      sendFile: async (_, file) => {
        this.log.push(`${member} sends ${file.name}`)
        return this.send(member, file)
      },
      hashFileAt: async () => undefined,
      standingIn: async () => ({ isMember: true, mayPost: true }),
      folderPaths: {
        paths: async () => new Map(Array.from(this.tree, ([path, { fileId }]) => [path, fileId])),
        put: async (_, entry) => void this.tree.set(entry.path, entry),
      },
    }
  }
}
