import type { RecordPointer } from '@/protocol/events/collection-events'
import { normalizeFolderPath } from '../links/folder-path'
import type { FolderPathEntry } from '../ports'

/** The collection in which a chat's members keep the folder tree that they share. */
export const FILES_COLLECTION_NAME = 'files'

interface FilesCollectionRecord {
  chat: string
  owner: string
  name: typeof FILES_COLLECTION_NAME
  key: string
  pointer?: RecordPointer
  state?: Record<string, unknown>
  now: true
}

/** The part of the messaging API that writes into collections. */
export interface CollectionCommands {
  command(
    name: 'collection.write',
    record: FilesCollectionRecord,
    options: { origin: 'auto' },
  ): Promise<{ ok: true } | { ok: false; message: string }>
}

/** Returns the DID of the chat's creator, or undefined while it is unknown. */
export type CollectionOwnerOf = (chatId: string) => Promise<string | undefined>

/** Writes the paths of a chat's files. */
export class FilesCollectionWriter {
  constructor(
    private readonly client: CollectionCommands,
    private readonly ownerOf: CollectionOwnerOf,
  ) {}

  async put(chatId: string, entry: FolderPathEntry): Promise<void> {
    const key = normalizeFolderPath(entry.path)
    if (!key) throw new Error('bad_path')
    const owner = await this.ownerOf(chatId)
    if (!owner) throw new Error('no_collection')
    const { fileId, name, size, hash, mtime } = entry
    await this.#write(chatId, owner, key, {
      pointer: { y: 'file', i: fileId },
      state: { n: name, z: size, h: hash, mt: mtime },
    })
  }

  async remove(chatId: string, path: string): Promise<void> {
    const key = normalizeFolderPath(path)
    const owner = key && (await this.ownerOf(chatId))
    if (owner) await this.#write(chatId, owner, key, {})
  }

  async #write(
    chat: string,
    owner: string,
    key: string,
    value: Pick<FilesCollectionRecord, 'pointer' | 'state'>,
  ): Promise<void> {
    // Do not batch this write: the other members need the path as soon as the file arrives.
    const record = { chat, owner, name: FILES_COLLECTION_NAME, key, ...value, now: true } as const
    const answer = await this.client.command('collection.write', record, { origin: 'auto' })
    if (!answer.ok) throw new Error(answer.message)
  }
}
