import { getPersonalState } from '@/collections/personal/personal-state'

/** Whether the account has sticker packs. While none is listed, they are still on their way to this device. */
export const arePacksAwaited = (): boolean => Boolean(getPersonalState()?.ownedStickerPacks().size)
