import { until } from '@vueuse/core'
import { computed, ref, watch } from 'vue'
import { useRoute, useRouter } from 'vue-router'
import { getAvatarForChat } from '@/account/identity/chat-avatars'
import { errorCodeOf, logError } from '@/base/errors'
import { valueOrThrow } from '@/client/contract/value-or-throw'
import { translate } from '@/locales'
import { caughtWords, reasonWords } from '@/locales/refusal-words'
import { useDialog } from '@/shell/dialogs/use-dialog'
import { showToast } from '@/shell/dialogs/toast'
import { whenUnlocked } from '@/shell/unlock-prompt'
import { useFirstIdentity } from '../../joining/use-first-identity'
import { InviteContext, setInviteFlowHooks } from '../../joining/invite-flow'
import { joinCardState } from '../../joining/join-card-state'
import { openingState } from '@/shell/opening/chat-opener'
import type { AvatarRow } from '@/storage/schema'
import { useAvatarStore } from '@/stores/avatar'
import { useBusy } from '@/stores/use-busy'
import { inviteBotsOnceSeated } from '@/stores/joining-bots'
import { waitForMembersLoaded, waitUntilSeated } from '@/stores/member-waits'
import { ChatPanes } from '@/stores/panes'
import { screenState } from '@/stores/screen-state'
import { underTitle } from '../about-chat'
import { chatAddress } from './use-chat-address'
import type { MainScreenContext } from './main-screen-context'

const toast = (message: string, color: string, duration = 3000): Promise<void> =>
  showToast({ message, color, duration })

/**
 * Drives the welcome and join cards: creates the first identity, reads an invite URL and joins its
 * chat.
 */
export function useJoining({ store, routeChat, onJoinRoute }: MainScreenContext) {
  const avatars = useAvatarStore()
  const route = useRoute()
  const router = useRouter()
  const flow = InviteContext
  const { busy: isCreating, create, ...form } = useFirstIdentity()
  /** True from the click on "Join" until the chat is on screen. */
  const isJoining = ref(false)

  const card = computed(() =>
    joinCardState({
      onJoinRoute: onJoinRoute.value,
      step: flow.state.value.step,
      inviteActive: flow.isActive.value,
      joiningFromHere: isJoining.value,
    }),
  )

  // ── Reading the invite URL ──

  /** The URL of the invite on screen. It can change if the user opens another invite. */
  const inviteAddress = computed(() => (onJoinRoute.value ? route.fullPath : undefined))
  watch(
    inviteAddress,
    (address) => {
      if (address) void readInvite(address)
      else if (flow.isActive.value && flow.state.value.step !== 'joining') flow.cancelFlow()
    },
    { immediate: true },
  )

  async function readInvite(address: string): Promise<void> {
    const isShown = () => inviteAddress.value === address
    const chatId = routeChat.value!
    const link = location.href
    try {
      await avatars.initialize()
      await until(() => avatars.identityPending).toBe(false)
      let identity = avatars.currentAvatar
      let isMember = false
      if (avatars.hasAvatars) {
        await store.chatsReady
        isMember = store.joinDecisionFor(chatId) === 'open'
        if (isMember) identity = await getAvatarForChat(chatId)
      }
      if (!isShown() || (isMember && (await openIfInside(chatId, identity?.did)))) return
      if (identity) await choose(identity)
      if (isShown()) await flow.startFlow(link)
      const { needsPassword, isForeign } = flow.state.value
      // The card says that the invite is for somebody else, and nobody will let the user in by it.
      if (!isMember || !isShown() || needsPassword || isForeign) return
      // An outdated link may have led there, and this one can bring the key that is missing.
      await (flow.canJoin.value ? completeJoin([]) : router.replace(chatAddress(chatId)))
    } catch (error) {
      console.error('[ChatView] The invite was not read:', error)
      const reason = reasonWords(error, translate)
      openingState.failure.value = { chat: chatId, reason }
    }
  }

  /** Decrypts a password-protected invite. Only then is it known whether the user is in its chat already. */
  async function unsealInvite(): Promise<void> {
    await flow.decryptWithPassword()
    const chatId = flow.state.value.inviteData?.chatId
    if (!chatId || store.joinDecisionFor(chatId) !== 'open') return
    if (await openIfInside(chatId, (await getAvatarForChat(chatId))?.did)) return
    // The join has not been finished yet, and this link can bring what is missing.
    if (flow.canJoin.value) await completeJoin([])
  }

  /** Opens the chat of the invite on screen if the identity is in it already. Returns whether the card is done with. */
  async function openIfInside(chatId: string, did: string | undefined): Promise<boolean> {
    if (store.joinDecisionFor(chatId) !== 'open') return false
    const address = inviteAddress.value
    const link = location.href
    const { password } = flow.state.value
    const isOutside = await isStillOutside(chatId, did)
    // Another invite may have been opened meanwhile.
    if (inviteAddress.value !== address) return true
    if (isOutside) return false
    useAsMember(chatId, { link, ...(password && { password }) }).catch(
      logError('[ChatView] The invite was not kept:'),
    )
    await router.replace(chatAddress(chatId))
    return true
  }

  /**
   * Hands the invite to the engine although the user seems to be in its chat. They may have left it or been removed
   * while this device was off, and the invite brings them back once it learns of that.
   */
  async function useAsMember(
    chatId: string,
    invite: { link: string; password?: string },
  ): Promise<void> {
    const avatar = await getAvatarForChat(chatId)
    if (!avatar || store.rowOf(chatId)?.encryptionMode === 'none') return
    const describe = () => store.describeInvite({ ...invite, asAvatarDid: avatar.did })
    let answer = await describe()
    // A personal invite is encrypted with the user's keys.
    if (!answer.ok && answer.code === 'keys-locked') {
      await whenUnlocked()
      answer = await describe()
    }
    const read = valueOrThrow(answer)
    const members = await waitForMembersLoaded(store.facade, chatId)
    // The address names the chat, but a stranger's link may hold another one, which nobody has agreed to join.
    const isFromMember = members?.active.some(({ did }) => did === read.inviterDid)
    if (read.chatId !== chatId || !isFromMember) return
    valueOrThrow(await store.joinByInvite({ ...invite, avatarId: avatar.id }))
    // The removal may have arrived meanwhile.
    await store.ensureIntroduced(avatar, chatId)
  }

  /** Whether the chat is on this device, but the members have not let the identity in. */
  async function isStillOutside(chatId: string, did: string | undefined): Promise<boolean> {
    const { assemblyMissing, encryptionMode } = store.rowOf(chatId) ?? {}
    if (assemblyMissing === 'genesis') return true
    // Readers of a public channel have no seat.
    if (encryptionMode === 'none') return false
    const members = await waitForMembersLoaded(store.facade, chatId)
    return members !== null && !members.active.some((member) => member.did === did)
  }

  // The identity of a local node, or one created in another tab, can arrive after the invite was read.
  watch(
    () => avatars.currentAvatar,
    (identity) => {
      const isAwaited = flow.isActive.value && !flow.state.value.selectedAvatar
      if (identity && isAwaited && !isCreating.value) void choose(identity)
    },
  )

  /** Selects the identity that joins. A personal invite is re-read for each new identity. */
  async function choose(identity: AvatarRow): Promise<void> {
    if (flow.state.value.selectedAvatar?.id !== identity.id) await flow.selectAvatar(identity)
  }

  // ── Joining ──

  async function join(botIds: readonly string[]): Promise<void> {
    if (isJoining.value || isCreating.value) return
    const isInvited = onJoinRoute.value || flow.isActive.value
    const address = inviteAddress.value
    const chosen = isInvited ? flow.state.value.selectedAvatar : null
    const identity = chosen ?? avatars.currentAvatar ?? (await create())
    if (!identity) return
    if (!isInvited) {
      if (routeChat.value) await toast(translate('welcome.join_needs_invite'), 'danger')
      return
    }
    await choose(identity)
    // Making an identity takes a moment, in which the user can have opened another invite.
    if (inviteAddress.value !== address) return
    if (flow.canJoin.value) return completeJoin(botIds)
    const { needsPassword, error } = flow.state.value
    const message = (!needsPassword && error) || translate('welcome.btn_enter_password')
    await toast(message, 'warning', 2000)
  }

  async function completeJoin(botIds: readonly string[]): Promise<void> {
    isJoining.value = true
    // By the end of the join, the flow may be at another invite.
    const { inviteData, selectedAvatar } = flow.state.value
    const address = inviteAddress.value
    try {
      const chatId = inviteData?.chatId
      // The user may have joined in another tab since the invite was read.
      if (chatId && (await openIfInside(chatId, selectedAvatar?.did))) {
        isJoining.value = false
        return
      }
      await flow.completeJoin()
      if (chatId && selectedAvatar)
        void inviteBotsOnceSeated({
          chat: chatId,
          did: selectedAvatar.did,
          botIds,
          since: Date.now(),
        })
      // The user opened another invite in the meantime, so `onJoinCompleted` will not run.
      if (flow.state.value.step !== 'completed') isJoining.value = false
    } catch (error) {
      isJoining.value = false
      if (errorCodeOf(error) === 'cancelled') return
      const failure = caughtWords(error, translate, 'chat_view.join_failed')
      // If the user has left the card, nothing else on screen tells which chat it is about.
      const hasLeft = inviteAddress.value !== address
      await toast(hasLeft ? underTitle(inviteData?.chatName, failure) : failure, 'danger')
    }
  }

  const identityDialog = useDialog<string | undefined>('avatar-selector')

  setInviteFlowHooks({
    onAvatarSelectorRequested: () => identityDialog.open(undefined),
    async onJoinCompleted(chatId) {
      const { inviteData, selectedAvatar } = flow.state.value
      ChatPanes.assign(chatId)
      await router.replace(chatAddress(chatId))
      isJoining.value = false
      flow.reset()
      const isPublic = inviteData?.encryptionMode === 'none'
      // Nobody answers a refused join, such as one by a link to a chat that has since been closed.
      if (!isPublic && !(await waitUntilSeated(store.facade, chatId, selectedAvatar?.did))) return
      // The user may have been removed since the invite was made. Until this device hears of that, it takes them for
      // a member, but it already lacks the key that the others use now.
      if (screenState().keylessChats.has(chatId)) return
      const message = translate(isPublic ? 'chat_view.joined_public' : 'chat_view.joined_encrypted')
      await toast(message, 'success', 2000)
    },
  })

  // ── Importing an account instead ──

  const { busy: isImporting, whileBusy } = useBusy()
  const importAccount = ({ file }: { file: File }): Promise<void> =>
    whileBusy(async () => {
      const invite = inviteAddress.value
      const { runAccountImportFromFile } = await import('@/shell/account/run-account-import')
      await runAccountImportFromFile(file)
      // The import has navigated to the chat list.
      if (invite && route.fullPath === '/') await router.push(invite)
    })

  /** Leaves the card. If a join is running, it goes on, and its chat is in the list. */
  async function leave(): Promise<void> {
    flow.cancelFlow()
    isJoining.value = false
    await router.push('/')
  }

  return {
    card,
    ...form,
    busy: computed(() => isCreating.value || isJoining.value || isImporting.value),
    isImporting,
    flow,
    identityDialog,
    unsealInvite,
    join,
    importAccount,
    leave,
  }
}
