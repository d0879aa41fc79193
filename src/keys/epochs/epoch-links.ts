import { CHATKEY_EPOCH_MATERIAL_LIMIT } from '@/protocol/contact/knock-messages'
import {
  type ChatKeyRecord,
  filterByKeyType,
  importOfferedKey,
  isGiven,
  readKeyForChat,
} from './chat-key-records'
import type { ChatKeyring } from './chat-keyring'
import { openUnder } from './epoch-seals'
import { opens } from './key-materials'
import type { ChatKeyType } from '../rows'

/** An older chat key, encrypted with the next epoch's key of the same type. */
export interface SealedEpochLink {
  stream: ChatKeyType
  sealed: string
  /** The rotation event's metadata, which its sender encrypted with the older metadata key. */
  metadata?: string | undefined
}

/** Imports the older keys that can be reached through epoch links. Returns how many were added. */
export async function restoreEpochChain(
  keyring: ChatKeyring,
  links: readonly SealedEpochLink[],
): Promise<number> {
  const { chatId, usedLinks } = keyring
  const unused = new Set(links.filter(({ sealed }) => !usedLinks.has(sealed)))
  if (unused.size === 0) return 0

  const restored = await followLinks(chatId, await keyring.read(), unused)
  if (restored.length > 0) await keyring.save(restored)
  for (const link of links) if (!unused.has(link)) usedLinks.add(link.sealed)
  return restored.length
}

/**
 * Follows links from the known keys to older ones, and returns the keys it discovers. Removes each
 * decrypted link from `links`.
 */
async function followLinks(
  chatId: string,
  chain: readonly ChatKeyRecord[],
  links: Set<SealedEpochLink>,
): Promise<ChatKeyRecord[]> {
  const known = [...chain]

  const follow = async (opener: ChatKeyRecord): Promise<void> => {
    // Go newest first: the last link leads one epoch back, so a full history costs one attempt per
    // link.
    for (const link of [...links].reverse()) {
      if (link.stream !== opener.keyType || !links.has(link)) continue
      const text = await openUnder(opener.key, link.sealed).catch(() => null)
      if (text === null) continue

      links.delete(link)
      const key = await keyBehind(chatId, opener, { ...link, text }, known)
      if (!key) continue
      known.push(key)
      await follow(key)
    }
  }

  // A content key may need the metadata key of its epoch as evidence.
  for (const type of ['meta', 'content'] as const)
    for (const key of filterByKeyType(chain, type)) await follow(key)
  return known.slice(chain.length)
}

async function keyBehind(
  chatId: string,
  opener: ChatKeyRecord,
  { text, metadata }: { text: string; metadata?: string | undefined },
  known: readonly ChatKeyRecord[],
): Promise<ChatKeyRecord | null> {
  try {
    const offered = readKeyForChat(chatId, text, 'meta')
    // Links are not signed, so anyone with any epoch's key could use one to plant a newer key.
    if (offered.keyType !== opener.keyType || offered.version >= opener.version)
      throw new Error('звено ведёт не к более ранней эпохе своего потока')

    const { reason } = opener
    const key = { ...(await importOfferedKey(chatId, offered)), ...(reason && { reason }) }
    const rivals = known.filter(
      ({ keyType, version }) => keyType === key.keyType && version === key.version,
    )
    if (rivals.some(({ id }) => id === key.id)) return null
    // A member could otherwise fill the epoch with made-up keys that she gives us.
    const counted = isGiven(key) ? rivals : rivals.filter((rival) => !isGiven(rival))
    if (counted.length < CHATKEY_EPOCH_MATERIAL_LIMIT) return key
    // She could also fill it with links of her own. The key that the rotation has replaced still gets in.
    return metadata && (await isFromEpochOf(metadata, key, known)) ? key : null
  } catch (error) {
    console.warn('[ChatKeyManager] Звено раскрыто, но ключ не принят:', error)
    return null
  }
}

/** Whether a rotation with this metadata was written in the epoch of the given key. */
async function isFromEpochOf(
  metadata: string,
  key: ChatKeyRecord,
  known: readonly ChatKeyRecord[],
): Promise<boolean> {
  const ofEpoch = filterByKeyType(known, 'meta').filter(({ version }) => version === key.version)
  const candidates = key.keyType === 'meta' ? [key] : ofEpoch
  const opened = await Promise.all(candidates.map((each) => opens(each.key, metadata)))
  return opened.includes(true)
}
