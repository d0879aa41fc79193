import { errorMessageOf } from '@/base/errors'
import { type PackInvite, writePackInvite } from '@/protocol/events/sticker-packs'
import type { StickerMeta } from '@/protocol/types'
import type { StickerPackDeps } from './deps'
import { getPack } from './list-packs'

/**
 * Returns what somebody needs to get the pack, or undefined if the pack is not installed here or the
 * user does not want to share its keys.
 */
export async function buildPackInvite(
  deps: StickerPackDeps,
  chatId: string,
): Promise<PackInvite | undefined> {
  try {
    const pack = await getPack(deps, chatId)
    if (!pack || (await deps.packChatFacts(chatId)).kind === 'other') return undefined
    const access = await deps.chatAccess(chatId)
    const { name, icon, stickers } = pack
    return access && { chatId, ...access, content: { name, icon, stickers } }
  } catch (error) {
    console.warn('[StickerPackService] No invite to the pack:', errorMessageOf(error))
    return undefined
  }
}

/** Builds what a sticker message says about its sticker, with an invite to the pack. */
export async function buildStickerMeta(
  deps: StickerPackDeps,
  packChatId: string,
  { id, format = 'webp' }: { id: string; format?: string },
  invite?: PackInvite,
): Promise<StickerMeta> {
  const pi = invite ?? (await buildPackInvite(deps, packChatId))
  return { pk: packChatId, sk: id, format, ...(pi && { pi: writePackInvite(pi) }) }
}
