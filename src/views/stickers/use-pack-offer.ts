/*
 * Tracks whether a sticker's pack is installed and offers to install it. A watcher looks the pack
 * up whenever the sticker changes, and the button state follows from that answer and from whether
 * the message offers the pack. Installing goes by one of two routes, an announced pack or an
 * invite in the message, and failures from both end in the same toast.
 */
import { computed, shallowRef, watch } from 'vue'
import { logError } from '@/base/errors'
import type { MessageRow } from '@/chat/lists/chat-message-cache'
import { useInterfaceLanguage } from '@/locales/language-choices'
import { reasonWords } from '@/locales/refusal-words'
import { readPackInvite } from '@/protocol/events/sticker-packs'
import type { StickerMeta } from '@/protocol/types'
import { showToast } from '@/shell/dialogs/toast'
import { whenStickerPackService } from '@/stickers/current-service'
import { PackInstallRefusal } from '@/stickers/errors'
import { isPackChat } from '@/stickers/pack-chats'
import { useBusy } from '@/stores/use-busy'

/** Follows whether the pack of a sticker message is installed, and installs it from the message. */
export function usePackOffer(
  message: () => Pick<MessageRow, 'chatId' | 'id'>,
  sticker: () => StickerMeta,
) {
  const { t } = useInterfaceLanguage()
  const { busy, whileBusy } = useBusy()
  // Undefined until a lookup answers. `canGet` compares with false, so nothing is offered before
  // then.
  const isInstalled = shallowRef<boolean>()
  // Only the ids are compared. The invite holds the whole pack, and is read when it is used.
  const isOffered = computed(() => sticker().joinable ?? sticker().pi?.['chatId'] === sticker().pk)

  // The callback ignores the `isPackChat` value. It is watched so that a change in it repeats the
  // lookup.
  watch(
    () => [sticker().pk, isPackChat(sticker().pk)] as const,
    async ([packChatId], _, onCleanup) => {
      // Lookups can finish out of order, so an answer for an earlier sticker must not overwrite
      // the current one.
      let isOutdated = false
      onCleanup(() => (isOutdated = true))
      try {
        const hasPack = await (await whenStickerPackService()).hasPack(packChatId)
        if (!isOutdated) isInstalled.value = hasPack
      } catch (error) {
        logError('[StickerMessage] The pack could not be looked up:')(error)
      }
    },
    { immediate: true },
  )

  async function installPack(): Promise<void> {
    const service = await whenStickerPackService()
    const { joinable, pk } = sticker()
    if (joinable) {
      const { chatId: chat, id } = message()
      return service.installAnnouncedPack(pk, { chat, message: id })
    }
    const invite = readPackInvite(sticker())
    // Thrown as a refusal so that the toast gives the translated reason for this code.
    if (!invite) throw new PackInstallRefusal('bad-invite', 'The invite is not valid')
    await service.installPackFromInvite(invite)
  }

  const install = (): Promise<void> =>
    whileBusy(async () => {
      try {
        await installPack()
        // Set directly, as the watcher does not depend on the installation itself.
        isInstalled.value = true
      } catch (error) {
        console.warn('[StickerMessage] The pack was not installed:', error)
        const reason =
          error instanceof PackInstallRefusal
            ? t(`stickers.refused.${error.code}`)
            : reasonWords(error, t)
        const message = t('stickers.install_failed', { reason })
        void showToast({ message, duration: 4000, color: 'danger' })
      }
    })

  return {
    isInstalled,
    canGet: computed(() => isOffered.value && isInstalled.value === false),
    isInstalling: busy,
    // Ignores a press while an installation is running. The promise can be dropped because
    // `install` handles a failed installation itself.
    install: () => void (busy.value || install()),
  }
}
