import { computed, shallowRef } from 'vue'
import { createAvatar as makeIdentity } from '@/account/identities'
import { bindAvatarToChat, switchToAvatar } from '@/account/speakers'
import type { InviteDescription, Refusal } from '@/client/contract/types'
import { translate } from '@/locales'
import { caughtWords, RefusedError } from '@/locales/refusal-words'
import { omitNullish } from '@/protocol/encoding'
import type { AvatarRow } from '@/storage/schema'
import { type ChatStore, useChatStore } from '@/stores/chat'

export type InviteStep =
  | 'idle'
  | 'avatar_selection'
  | 'parsing'
  | 'ready'
  | 'joining'
  | 'completed'
  | 'error'

export interface InviteFlowState {
  step: InviteStep
  inviteUrl: string | null
  /** What messaging last said of the invite. */
  inviteData: InviteDescription | null
  /** What the link itself says; nobody has checked it. */
  linkChatName: string | null
  linkInviter: string | null
  /** Who is going to join. */
  selectedAvatar: AvatarRow | null
  /** Words for the person. */
  error: string | null
  needsPassword: boolean
  /** As typed so far. */
  password: string
}

export interface InviteFlowHooks {
  onAvatarSelectorRequested?: () => void
  onAvatarCreated?: (avatar: AvatarRow) => void
  onJoinCompleted?: (chatId: string) => unknown
}

type InviteCalls = Pick<
  ChatStore,
  'describeInvite' | 'joinByInvite' | 'connectToChat' | 'ensureIntroduced'
>

const INITIAL: InviteFlowState = {
  step: 'idle',
  inviteUrl: null,
  inviteData: null,
  linkChatName: null,
  linkInviter: null,
  selectedAvatar: null,
  error: null,
  needsPassword: false,
  password: '',
}

/** The way from an invite link into its chat. */
export function createInviteFlow(calls: () => InviteCalls) {
  const state = shallowRef(INITIAL)
  const hooks: InviteFlowHooks = {}
  /** Raised by whatever makes an answer that is still on its way pointless. */
  let turn = 0

  const change = (fields: Partial<InviteFlowState>): void =>
    void (state.value = { ...state.value, ...fields })

  // ── Reading the link ──

  async function startFlow(link: string): Promise<void> {
    console.log('[InviteContext] An invite:', withoutValues(link))
    const { inviteUrl, selectedAvatar } = state.value
    // Nothing of another invite may show on this one's card.
    if (link !== inviteUrl) state.value = { ...INITIAL, selectedAvatar, inviteUrl: link }
    const read = queryOf(link)
    change({ linkChatName: read('name'), linkInviter: read('by'), error: null })
    if (!['enc', 'key', 'pkey', 'code'].some(read)) {
      turn++
      return change({ step: 'error', error: translate('invite.refused_unreadable') })
    }
    change({ step: selectedAvatar ? 'parsing' : 'avatar_selection' })
    await describe(link)
  }

  async function describe(link: string, password?: string): Promise<void> {
    const own = ++turn
    const asAvatarDid = state.value.selectedAvatar?.did
    const answer = await calls().describeInvite({ link, ...omitNullish({ password, asAvatarDid }) })
    if (own !== turn) return
    if (!answer.ok) return showRefusal(answer, password !== undefined)
    if (answer.value.needsPassword)
      return change({ step: 'avatar_selection', needsPassword: true, error: null })
    const step = state.value.selectedAvatar ? 'ready' : 'avatar_selection'
    change({ step, inviteData: answer.value, needsPassword: false, error: null })
    console.log('[InviteContext] The invite is read:', step)
  }

  /** After a password, its field stays for the next try. */
  function showRefusal(refusal: Refusal, wasUnsealing: boolean): void {
    const { code, message } = refusal
    if (code === 'no-profile' || code === 'sealed')
      return change({ step: 'avatar_selection', error: null })
    console.error('[InviteContext] The invite was refused:', code, message)
    change({ step: wasUnsealing ? 'avatar_selection' : 'error', error: wordsFor(refusal) })
  }

  async function decryptWithPassword(): Promise<void> {
    const { inviteUrl, password } = state.value
    if (!inviteUrl || !password) return
    change({ step: 'parsing', error: null })
    await describe(inviteUrl, password)
  }

  // ── Who joins ──

  async function selectAvatar(avatar: AvatarRow): Promise<void> {
    const { step, inviteUrl, inviteData, needsPassword } = state.value
    if (step === 'joining' || step === 'completed') return
    console.log('[InviteContext] To join:', avatar.name)
    const isReady = inviteData && !needsPassword
    change({ selectedAvatar: avatar, ...(isReady && { step: 'ready', error: null }) })
    // A personal invite opens for one identity only.
    const isUnread = inviteData ? inviteData.personal : !needsPassword
    if (inviteUrl && isUnread) await startFlow(inviteUrl)
  }

  async function createAvatar(name: string, language?: string): Promise<AvatarRow> {
    console.log('[InviteContext] An identity is made for the invite')
    const avatar = await makeIdentity(name, undefined, undefined, language)
    await selectAvatar(avatar)
    hooks.onAvatarCreated?.(avatar)
    return avatar
  }

  function openAvatarSelector(): void {
    console.log('[InviteContext] Another identity is wanted')
    hooks.onAvatarSelectorRequested?.()
  }

  // ── Joining ──

  async function completeJoin(): Promise<void> {
    const { inviteUrl, inviteData, selectedAvatar: avatar, password } = state.value
    if (!inviteUrl || !inviteData || !avatar)
      throw new Error('Cannot join: missing invite data or avatar')
    console.log('[InviteContext] Joining as', avatar.name)
    const own = ++turn
    change({ step: 'joining', error: null })
    try {
      const chatId = await join(inviteUrl, inviteData, avatar, password)
      console.log('[InviteContext] Joined', chatId)
      // Somebody who has opened another invite meanwhile stays there.
      if (own !== turn) return
      change({ step: 'completed', password: '' })
      void hooks.onJoinCompleted?.(chatId)
    } catch (error) {
      console.error('[InviteContext] The join failed:', error)
      const words = caughtWords(error, translate, 'chat_view.join_failed')
      if (own === turn) change({ step: 'error', error: words })
      throw error
    }
  }

  async function join(
    link: string,
    described: InviteDescription,
    avatar: AvatarRow,
    password: string,
  ): Promise<string> {
    const { joinByInvite, connectToChat } = calls()
    await switchToAvatar(avatar.id)
    const params = { link, avatarId: avatar.id, ...(password && { password }) }
    const answer = await joinByInvite(params)
    if (!answer.ok) throw new RefusedError(answer)
    const chatId = answer.value.chatId || described.chatId
    if (!chatId) throw new Error('The join went through, but no chat was named')
    await bindAvatarToChat(avatar.id, chatId)
    try {
      await connectToChat(avatar.id, chatId, avatar.name)
    } catch (error) {
      console.warn('[InviteContext] The chat is joined, but not open yet:', error)
    }
    if (avatar.did && described.encryptionMode !== 'none')
      await introduce(avatar, chatId, described.inviterDid)
    return chatId
  }

  async function introduce(avatar: AvatarRow, chatId: string, inviterDid?: string): Promise<void> {
    try {
      await calls().ensureIntroduced(avatar, chatId, omitNullish({ inviterDid }))
    } catch (error) {
      // By name: with its class comes all that sends.
      if (error instanceof Error && error.name === 'JoinRightDeniedError')
        throw new RefusedError({ code: 'denied', message: error.message })
      console.warn('[InviteContext] Joined; the members are told at a later opening:', error)
    }
  }

  // ── Leaving ──

  function reset(): void {
    turn++
    state.value = INITIAL
  }

  function cancelFlow(): void {
    console.log('[InviteContext] The invite is left')
    reset()
  }

  return {
    state: computed(() => state.value),
    isActive: computed(() => !['idle', 'completed'].includes(state.value.step)),
    canJoin: computed(() => {
      const { step, selectedAvatar, inviteData, needsPassword } = state.value
      return step === 'ready' && Boolean(selectedAvatar && inviteData) && !needsPassword
    }),

    startFlow,
    setPassword(password: string): void {
      change({ password, ...(state.value.needsPassword && { error: null }) })
    },
    decryptWithPassword,
    selectAvatar,
    openAvatarSelector,
    createAvatar,
    completeJoin,
    cancelFlow,
    reset,

    /** A hook that is left out stays. */
    setHooks: (given: InviteFlowHooks): void => void Object.assign(hooks, given),
  }
}

/** The page's own. */
export const InviteContext = createInviteFlow(useChatStore)

export const setInviteFlowHooks = InviteContext.setHooks

function wordsFor({ code, message }: Refusal): string {
  if (code === 'bad-password' || message === 'Invalid password')
    return translate('welcome.password_invalid')
  const refused = { 'invite-foreign': 'foreign', 'invite-expired': 'expired' }[code as string]
  return translate(`invite.refused_${refused ?? 'unreadable'}`)
}

function queryOf(link: string): (key: string) => string | null {
  const query = URL.canParse(link, 'https://link') ? new URL(link, 'https://link') : undefined
  return (key) => query?.searchParams.get(key) || null
}

/** For the log: what a link carries opens its chat. */
const withoutValues = (link: string): string =>
  link.replace(/#.*/s, '#…').replace(/([?&][^=&#]*=)[^&#]*/g, '$1…')
