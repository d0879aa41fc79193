import { createSharedComposable, useDebounceFn } from '@vueuse/core'
import { onScopeDispose, shallowRef, watch } from 'vue'
import { translate as t } from '@/locales'
import { refusalWords } from '@/locales/refusal-words'
import { confirmDialog } from '@/shell/dialogs/dialog-queue'
import {
  installedStickerPacks,
  onStickerPacksChanged,
  whenStickerPackService,
} from '@/stickers/current-service'
import type { InstalledPack } from '@/stickers/service/sticker-pack-service'
import { useAvatarStore } from '@/stores/avatar'
import { useChatStore } from '@/stores/chat'
import { showOutcome } from '@/shell/dialogs/toast'
import { escapeHtml } from '@/text/escape-html'

/** The chat list and the files change all the time, so several changes cause one reading. */
const RELOAD_DELAY_MS = 300

/** The installed packs, shared by the components of the page. Undefined while they are loading. */
const stickerPacks = shallowRef<readonly InstalledPack[]>()

const useLoader = createSharedComposable(() => {
  const store = useChatStore()
  let latest = 0
  onScopeDispose(() => latest++)

  async function load(): Promise<void> {
    const number = ++latest
    try {
      const packs = await installedStickerPacks()
      if (number === latest) stickerPacks.value = packs
    } catch (error) {
      console.warn('[Наборы] список не перечитан:', error)
    }
  }
  void load()
  const reload = useDebounceFn(load, RELOAD_DELAY_MS)
  watch(() => store.allChats, reload)
  onScopeDispose(onStickerPacksChanged(reload))
  return load
})

/** The installed sticker packs, and what the user can do with them. */
export function useStickerPacks() {
  const store = useChatStore()
  const avatars = useAvatarStore()
  const loadStickerPacks = useLoader()

  /** Whether one of the user's identities created the pack. */
  const isPackCreator = ({ creatorDid }: InstalledPack): boolean =>
    avatars.avatars.some(({ id, did }) => (did || `did:kiv:${id}`) === creatorDid)

  async function uninstall({ packChatId, name }: InstalledPack): Promise<void> {
    const isAgreed = await confirmDialog.confirmDestructive(
      t('profile.stickers.uninstall_title'),
      t('profile.stickers.uninstall_message', { name: escapeHtml(name) }),
      t('profile.stickers.btn_remove'),
    )
    if (!isAgreed) return
    await (await whenStickerPackService()).uninstallPack(packChatId)
    const answer = await store.leaveChat(packChatId)
    await loadStickerPacks()
    // The pack is gone in any case. A late answer only means that the others learn of it later.
    if (answer.ok || answer.code === 'timeout')
      showOutcome('success', t('profile.stickers.removed', { name }))
    else showOutcome('danger', refusalWords(answer, t, 'profile.stickers.remove_failed'))
  }

  return { stickerPacks, loadStickerPacks, isPackCreator, uninstall }
}
