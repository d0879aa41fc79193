/*
 * Leads from an invite's address into its chat, and creates the first identity on the way if there
 * is none. A watcher on the address starts or cancels the shared invite flow, join() completes it,
 * and a hook called on completion opens the chat. The flow is shared with other parts of the app,
 * so the code checks after waiting whether its invite is still the one on screen.
 */
import { computed, ref, watch } from 'vue'
import { useRoute, useRouter } from 'vue-router'
import { translate } from '@/locales'
import { caughtWords } from '@/locales/refusal-words'
import { showToast } from '@/shell/dialogs/toast'
import { useFirstIdentity } from '../../joining/first-identity'
import { InviteContext, setInviteFlowHooks } from '../../joining/invite-flow'
import { joinCardState } from '../../joining/join-card-state'
import { openingState } from '@/shell/opening/opener'
import { errorMessageOf } from '@/base/errors'
import type { AvatarRow } from '@/storage/schema'
import { useAvatarStore } from '@/stores/avatar'
import { ChatPanes } from '@/stores/panes'
import { chatAddress } from './address'
import type { ScreenContext } from './context'

const tell = (message: string, color: string, duration = 3000): Promise<void> =>
  showToast({ message, color, duration })

/** The first identity, and the way from an invite's address into its chat. */
export function useJoining({ store, routeChat, onJoinRoute }: ScreenContext) {
  const avatars = useAvatarStore()
  const route = useRoute()
  const router = useRouter()
  const flow = InviteContext
  const { userName, language, busy: isCreating, create } = useFirstIdentity()
  /** From the press on "Join" until the chat is on screen. */
  const isJoining = ref(false)

  const card = computed(() =>
    joinCardState({
      onJoinRoute: onJoinRoute.value,
      step: flow.state.value.step,
      inviteActive: flow.isActive.value,
      joiningFromHere: isJoining.value,
    }),
  )

  // ── The address of an invite ──

  /** Names the invite that the page shows. A person may open the next one while this one is on screen. */
  const inviteAddress = computed(() => (onJoinRoute.value ? route.fullPath : undefined))
  // Leaving the address cancels the flow, except during a join, which goes on to its end. Going
  // from one invite to another reads the new one without cancelling first.
  watch(
    inviteAddress,
    (address) => {
      if (address) void readInvite(address)
      else if (flow.isActive.value && flow.state.value.step !== 'joining') flow.cancelFlow()
    },
    { immediate: true },
  )

  async function readInvite(address: string): Promise<void> {
    // Compares with the address that this call began with. If invite B is opened while A waits for
    // the chats, this turns false for A, and A stops before it starts its flow over B's.
    const isShown = () => inviteAddress.value === address
    const chatId = routeChat.value!
    // Taken before the first await, since the browser may show another address afterwards.
    const link = location.href
    try {
      await avatars.initialize()
      if (avatars.hasAvatars) {
        // Whether one is already in the chat can be told only once the list is ready. Without an
        // identity this wait is skipped.
        await store.chatsReady
        if (!isShown()) return
        // The link opens a chat that one is in.
        if (store.joinDecisionFor(chatId) === 'open') {
          await router.replace(chatAddress(chatId))
          return
        }
      }
      if (!isShown()) return
      // The identity is set before the flow starts. Without one the flow starts all the same, and
      // join() creates it later.
      if (avatars.currentAvatar) await choose(avatars.currentAvatar)
      if (isShown()) await flow.startFlow(link)
    } catch (error) {
      console.error('[ChatView] The invite was not read:', error)
      const reason = errorMessageOf(error) ?? String(error)
      openingState.failure.value = { chat: chatId, reason }
    }
  }

  /** A personal invite is read anew for each identity that is chosen. */
  async function choose(identity: AvatarRow): Promise<void> {
    // Choosing the same identity again does nothing, which spares a second reading.
    if (flow.state.value.selectedAvatar?.id !== identity.id) await flow.selectAvatar(identity)
  }

  // ── "Join" ──

  async function join(): Promise<void> {
    // A second press while an identity is being created or a join runs is ignored.
    if (isJoining.value || isCreating.value) return
    const isInvited = onJoinRoute.value || flow.isActive.value
    const identity = avatars.currentAvatar ?? (await create())
    if (!identity) return
    // Without an invite the new identity is all there is to gain. Only an address that names a
    // chat calls for the message.
    if (!isInvited) {
      if (routeChat.value) await tell(translate('welcome.join_needs_invite'), 'danger')
      return
    }
    await choose(identity)
    if (flow.canJoin.value) return completeJoin()
    // A needed password outranks an error: with both set, the words ask for the password. The
    // error shows only if no password is needed.
    const { needsPassword, error } = flow.state.value
    const words = (!needsPassword && error) || translate('welcome.btn_enter_password')
    await tell(words, 'warning', 2000)
  }

  async function completeJoin(): Promise<void> {
    // After a success this stays true, and the completion hook clears it once the chat's address
    // is in place. Any other outcome clears it here, or the button would stay busy.
    isJoining.value = true
    try {
      await flow.completeJoin()
      // Who has opened another invite meanwhile stays there.
      if (flow.state.value.step !== 'completed') isJoining.value = false
    } catch (error) {
      isJoining.value = false
      await tell(caughtWords(error, translate, 'chat_view.join_failed'), 'danger')
    }
  }

  setInviteFlowHooks({
    async onJoinCompleted(chatId) {
      ChatPanes.assign(chatId)
      // Replaces the invite in the history, so that going back does not open it again. isJoining
      // is cleared only after this, which keeps the card in its joining state until then.
      await router.replace(chatAddress(chatId))
      isJoining.value = false
      flow.reset()
      await tell(translate('chat_view.joined_encrypted'), 'success', 2000)
    },
  })

  async function leave(): Promise<void> {
    // Unlike the watcher on the address, this cancels even while a join is under way.
    flow.cancelFlow()
    await router.push('/')
  }

  return {
    card,
    /** What the cards take. */
    userName,
    language,
    busy: computed(() => isCreating.value || isJoining.value),
    flow,
    join,
    leave,
  }
}
