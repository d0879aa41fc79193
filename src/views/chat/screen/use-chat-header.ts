import { computed } from 'vue'
import { useSetting } from '@/account/use-setting'
import { useInterfaceLanguage } from '@/locales/language-choices'
import { chatPictureDataUrl, chatPictureMime } from '@/media/pictures/chat-picture'
import { showToast } from '@/shell/dialogs/toast'
import { navigate } from '@/shell/navigation'
import { calls } from '@/stores/calls'
import { useOwnStanding } from '@/stores/chat/use-own-standing'
import { useFolderStore } from '@/stores/folders'
import { useParticipantsStore } from '@/stores/participants'
import { cutText } from '@/text/cut-text'
import { requestCall } from '../../calls/starting/request-call'
import { hasAnybodyToCall } from './has-anybody-to-call'
import type { MainScreenContext } from './main-screen-context'
import { presenceSummary } from './presence-summary'
import { useChatActions } from './use-chat-actions'

/** More of a name than the widest header can show. Laying out all of a huge name is slow. */
const TITLE_MAX_CHARS = 400

/**
 * Returns the chat header's props for `v-bind` and its listeners for `v-on`. `playlistChat` returns the
 * chat of the playlist on screen, if there is one.
 */
export function useChatHeader(screen: MainScreenContext, playlistChat: () => string | undefined) {
  const { store, openState, routeChat, rowOf, chatDialogs, people } = screen
  const participants = useParticipantsStore()
  const folders = useFolderStore()
  const actions = useChatActions()
  const presenceMode = useSetting('presenceMode')
  const { t } = useInterfaceLanguage()

  const isOpeningOrFailed = computed(
    () => openState.value === 'opening' || openState.value === 'failed',
  )
  /** The chat that the header is about. There is none above a playlist of another chat. */
  const headerChat = computed(() => {
    const chatId = isOpeningOrFailed.value ? routeChat.value : store.currentChat?.id
    return [undefined, chatId].includes(playlistChat()) ? chatId : undefined
  })
  /** The open chat, unless another one is being opened. */
  const ready = computed(() =>
    store.currentUser && headerChat.value && !isOpeningOrFailed.value ? store.currentChat : null,
  )
  const row = computed(() => rowOf(headerChat.value))
  const standing = useOwnStanding(() => ready.value?.id)
  const call = computed(() => ready.value && calls().viewFor(ready.value.id))
  const canBeAnswered = computed(() => hasAnybodyToCall(row.value))

  const title = computed(() => {
    if (!headerChat.value) return 'KIV Chat'
    return isOpeningOrFailed.value
      ? (row.value?.title ?? '')
      : store.currentChat?.name || 'KIV Chat'
  })

  const areMembersLoaded = computed(
    () => participants.currentChatId === ready.value?.id && participants.membersLoaded,
  )
  const callObstacle = computed(() => {
    // Until the members have loaded, it is not known whether they have let the user in.
    if (areMembersLoaded.value && standing.value.kind === 'reader')
      return t('chat.input.disabled_outside')
    // While this device is offline, a call in a group gives that as the reason instead.
    const isKnown = store.isConnected || ready.value?.type === 'direct'
    return isKnown && !canBeAnswered.value ? t('call.nobody_here') : undefined
  })
  const presence = computed(() => {
    const chat = ready.value
    // Until the members have let the user in, only some of them are known.
    const isWaiting = standing.value.kind === 'reader'
    if (!chat || !areMembersLoaded.value || isWaiting) return undefined
    const form = { isDirect: chat.type === 'direct', peer: row.value?.peer }
    return presenceSummary(participants.participants, store.currentUserDid, form)
  })
  /** Relays of other pools may still be connected. */
  const hasNoRelay = computed(() =>
    ['no-server', 'no-pool', 'pool-missing'].includes(screen.routeState.value),
  )
  const subtitle = computed(() => {
    const { encryptionMode, type } = ready.value ?? {}
    // A public channel does not know its readers, and a former member is not told who is there.
    if (!type || encryptionMode === 'none' || ['left', 'removed'].includes(standing.value.kind))
      return undefined
    // In economy mode nobody else is known to be connected, which does not mean that they are not.
    if (presenceMode.value === 'economy') return undefined
    // A count would include the user, who is not connected either.
    if (screen.isConnectionLost.value || hasNoRelay.value) return t('chat.sidebar.no_connection')
    if (presence.value) return t(`chat.presence.${presence.value.kind}`, { ...presence.value })
    // A group soon has a subtitle, which would move the title if its line were not kept free.
    return type === 'direct' || areMembersLoaded.value ? undefined : ''
  })
  /** Until the members have loaded, the user's rights are not known. */
  const mayYetInvite = computed(
    () =>
      !areMembersLoaded.value && standing.value.kind === 'reader' && ready.value?.type === 'group',
  )

  function pickFolder(chatId: string): void {
    if (folders.userFolders.length) return chatDialogs.folderPicker.open(chatId)
    const openFolders = () => void navigate({ type: 'open-settings', section: 'look' })
    void showToast({
      message: t('chat.folder.none_yet'),
      duration: 5000,
      buttons: [{ text: t('settings.nav.look'), handler: openFolders }],
    })
  }

  const onReadyChat = (act: (chatId: string) => unknown) => () => ready.value && act(ready.value.id)

  return {
    inputs: computed(() => ({
      chatName: cutText(title.value, TITLE_MAX_CHARS),
      chatAvatar: chatPictureDataUrl(row.value),
      chatAvatarForm: chatPictureMime(row.value),
      subtitle: subtitle.value,
      presence: presence.value?.closest,
      showCallButton:
        call.value !== null &&
        standing.value.mayPost &&
        (canBeAnswered.value || ready.value?.type !== 'channel') &&
        call.value.unavailable !== 'no-calls',
      // Calls and members take a while to load. A button that appeared then would move the title.
      isCallDisabled:
        call.value?.unavailable === 'no-signalling' ||
        call.value?.actions.canHangUp ||
        callObstacle.value !== undefined,
      callObstacle: callObstacle.value,
      showInviteButton:
        ready.value !== null &&
        ready.value.type !== 'direct' &&
        (standing.value.mayInvite || mayYetInvite.value),
      isInviteDisabled: !standing.value.mayInvite,
      showChatMenuButton: ready.value !== null,
      canLeave: standing.value.kind !== 'left',
      // In a channel, only its authors may reserve the seat that a bot needs.
      mayInviteBot: standing.value.kind === 'member' && standing.value.mayPost,
    })),
    events: {
      'view-info': onReadyChat(chatDialogs.info.open),
      'view-participants': onReadyChat((chatId) => people.openParticipants(chatId)),
      'view-media': onReadyChat(chatDialogs.media.open),
      'view-invite-tree': onReadyChat(people.openInviteTree),
      invite: onReadyChat(chatDialogs.invite.open),
      'invite-buddy': onReadyChat(chatDialogs.inviteBuddy.open),
      'add-to-folder': onReadyChat(pickFolder),
      'leave-chat': onReadyChat(actions.leave),
      'start-call': onReadyChat(requestCall),
    },
  }
}
