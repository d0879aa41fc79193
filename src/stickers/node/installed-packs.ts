import type { StickerPackRow } from '@/storage/schema'
import { packNameOf } from '../pack-chats'

/** What the list of packs needs from a local node's chat row. */
export interface NodeChat {
  id: string
  title: string
  avatar?: string | undefined
  createdBy?: string | undefined
  isStickerPack: boolean
  leftAt?: Date | undefined
  lastActivity?: Date | undefined
}

export interface NodePackPorts {
  chats(): Promise<readonly NodeChat[]>
  /** Returns this device's own pack rows, oldest first. */
  local(): Promise<readonly StickerPackRow[]>
  /** Maps each pack that the account has to the time (µs) at which it was noted. */
  owned(): ReadonlyMap<string, number>
}

/**
 * Lists the installed packs of an account whose chats are kept by a local node. A pack that this device
 * has no row of gets its stickers from their records.
 */
export async function nodeInstalledPacks(ports: NodePackPorts): Promise<StickerPackRow[]> {
  const [chats, local] = await Promise.all([ports.chats(), ports.local()])
  const owned = ports.owned()
  const left = new Set(chats.flatMap(({ id, leftAt }) => (leftAt ? id : [])))
  const packs = local.filter(({ packChatId }) => !left.has(packChatId))
  const listed = new Set(packs.map(({ packChatId }) => packChatId))
  for (const { id, title, avatar = '', createdBy = '', ...chat } of chats) {
    const ownedAt = owned.get(id)
    if (left.has(id) || listed.has(id) || !(chat.isStickerPack || ownedAt !== undefined)) continue
    const updatedAt = chat.lastActivity ?? new Date(0)
    packs.push({
      packChatId: id,
      name: packNameOf(title),
      icon: avatar,
      creatorDid: createdBy,
      stickers: [],
      installedAt: ownedAt === undefined ? updatedAt : new Date(Math.round(ownedAt / 1000)),
      updatedAt,
    })
  }
  return packs
}
