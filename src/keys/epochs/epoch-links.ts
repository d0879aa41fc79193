import { CHATKEY_EPOCH_MATERIAL_LIMIT } from '@/protocol/contact/asks'
import { type ChatKeyRecord, importedRecord, readKeyFor } from './chat-key-records'
import type { ChatKeyring } from './chat-keyring'
import { openUnder } from './epoch-seals'
import type { ChatKeyType } from '../ports'

/** An older key of a stream, sealed under the one that followed it. */
export interface SealedEpochLink {
  stream: ChatKeyType
  sealed: string
}

/** Takes the older keys that sealed links lead to, and says how many. */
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
 * Walks from the keys held to all older ones that the links lead to, and answers those.
 * Opened links are taken out of the set.
 */
async function followLinks(
  chatId: string,
  chain: readonly ChatKeyRecord[],
  links: Set<SealedEpochLink>,
): Promise<ChatKeyRecord[]> {
  const known = [...chain]

  const follow = async (opener: ChatKeyRecord): Promise<void> => {
    // The log's last link leads one epoch back, so a whole history takes one try a link.
    for (const link of [...links].reverse()) {
      if (link.stream !== opener.keyType || !links.has(link)) continue
      const text = await openUnder(opener.key, link.sealed).catch(() => null)
      if (text === null) continue

      links.delete(link)
      const key = await keyBehind(chatId, opener, text, known)
      if (!key) continue
      known.push(key)
      await follow(key)
    }
  }

  for (const key of chain) await follow(key)
  return known.slice(chain.length)
}

async function keyBehind(
  chatId: string,
  opener: ChatKeyRecord,
  text: string,
  known: readonly ChatKeyRecord[],
): Promise<ChatKeyRecord | null> {
  try {
    const offered = readKeyFor(chatId, text, 'meta')
    // Links lie outside the signature: whoever holds some epoch could plant a newer key with one.
    if (offered.keyType !== opener.keyType || offered.version >= opener.version)
      throw new Error('звено ведёт не к более ранней эпохе своего потока')

    const key = await importedRecord(chatId, offered)
    const rivals = known.filter(
      ({ keyType, version }) => keyType === key.keyType && version === key.version,
    )
    if (rivals.some(({ id }) => id === key.id)) return null
    return rivals.length < CHATKEY_EPOCH_MATERIAL_LIMIT ? key : null
  } catch (error) {
    console.warn('[ChatKeyManager] Звено раскрыто, но ключ не принят:', error)
    return null
  }
}
