import { computed, shallowRef } from 'vue'
import { createAvatar as makeIdentity } from '@/account/identity/create-avatar'
import { ownIdentities } from '@/account/current-user'
import { bindAvatarToChat, switchToAvatar } from '@/account/identity/chat-avatars'
import { errorCodeOf } from '@/base/errors'
import { omitNullish } from '@/base/values'
import { waitWithin } from '@/base/wait-within'
import type { CommandOptions, InviteDescription, Refusal } from '@/client/contract/types'
import { valueOrThrow } from '@/client/contract/value-or-throw'
import { nodeFacade } from '@/client/node/current-node'
import { translate } from '@/locales'
import { caughtWords, RefusedError } from '@/locales/refusal-words'
import { whenUnlocked } from '@/shell/unlock-prompt'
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
  /** The latest result of `describeInvite`. */
  inviteData: InviteDescription | null
  /** The chat name and inviter from the link's query string. They are not verified. */
  linkChatName: string | null
  linkInviter: string | null
  /** The identity that will join. */
  selectedAvatar: AvatarRow | null
  /** Translated error message to show. */
  error: string | null
  /** Whether the invite was issued to somebody else. */
  isForeign: boolean
  needsPassword: boolean
  /** Whether reading the invite waits for the user to unlock their keys. */
  awaitsKeys: boolean
  /** The current content of the password field. */
  password: string
}

export interface InviteFlowHooks {
  onAvatarSelectorRequested?: () => void
  onAvatarCreated?: (avatar: AvatarRow) => void
  onJoinCompleted?: (chatId: string) => unknown
}

type InviteFlowDeps = Pick<
  ChatStore,
  'describeInvite' | 'joinByInvite' | 'connectToChat' | 'ensureIntroduced'
>

/**
 * How long the card waits for the join event to be sent. Whoever opens a link again can wait for minutes, and
 * the chat's own screen says what for.
 */
const INTRODUCTION_LIMIT_MS = 10_000

const INITIAL: InviteFlowState = {
  step: 'idle',
  inviteUrl: null,
  inviteData: null,
  linkChatName: null,
  linkInviter: null,
  selectedAvatar: null,
  error: null,
  isForeign: false,
  needsPassword: false,
  awaitsKeys: false,
  password: '',
}

/** Creates the state machine that leads from an invite link to a joined chat. */
export function createInviteFlow(deps: () => InviteFlowDeps) {
  const state = shallowRef(INITIAL)
  const hooks: InviteFlowHooks = {}
  /** Incremented to invalidate requests that are still in flight. */
  let turn = 0
  let joining = new AbortController()

  const change = (fields: Partial<InviteFlowState>): void =>
    void (state.value = { ...state.value, ...fields })

  // ── Reading the link ──

  async function startFlow(link: string): Promise<void> {
    console.log('[InviteContext] An invite:', redactLink(link))
    const { inviteUrl, selectedAvatar } = state.value
    const read = queryOf(link)
    if (link !== inviteUrl) {
      // A personal invite may be for another of the user's identities.
      const recipient = ownIdentities().find(({ did }) => did === read('pf'))
      // Clear the previous invite's details so that they don't show on this one's card.
      state.value = { ...INITIAL, selectedAvatar: recipient ?? selectedAvatar, inviteUrl: link }
    }
    const hints = { linkChatName: read('name'), linkInviter: read('by') }
    change({ ...hints, awaitsKeys: false, error: null, isForeign: false })
    if (!['enc', 'key', 'pkey', 'code'].some(read)) {
      turn++
      return refuseAsUnreadable()
    }
    change({ step: selectedAvatar ? 'parsing' : 'avatar_selection' })
    await describe(link)
  }

  async function describe(link: string, password?: string): Promise<void> {
    const own = ++turn
    const asAvatarDid = state.value.selectedAvatar?.did
    const ask = () => deps().describeInvite({ link, ...omitNullish({ password, asAvatarDid }) })
    let answer = await ask()
    // A personal invite is encrypted with the user's keys.
    if (!answer.ok && answer.code === 'keys-locked' && own === turn) {
      change({ awaitsKeys: true })
      await whenUnlocked()
      if (own !== turn) return
      change({ awaitsKeys: false })
      answer = await ask()
    }
    if (own !== turn) return
    if (!answer.ok) {
      const isCut = isWrongPassword(answer) && (await isCutShort(link, password))
      return own === turn ? showRefusal(answer, password !== undefined, isCut) : undefined
    }
    if (answer.value.needsPassword)
      return change({ step: 'avatar_selection', needsPassword: true, error: null })
    const step = state.value.selectedAvatar ? 'ready' : 'avatar_selection'
    change({ step, inviteData: answer.value, needsPassword: false, error: null })
    console.log('[InviteContext] The invite is read:', step)
  }

  /**
   * Shows why the invite could not be read. After a password attempt, the password field stays for
   * a retry.
   */
  function showRefusal(refusal: Refusal, wasUnsealing: boolean, isCut: boolean): void {
    const { code, message } = refusal
    if (code === 'no-profile' || code === 'sealed')
      return change({ step: 'avatar_selection', error: null })
    console.error('[InviteContext] The invite was refused:', code, message)
    // No password opens a link that was cut short.
    if (isCut) return refuseAsUnreadable()
    const step = wasUnsealing ? 'avatar_selection' : 'error'
    change({ step, error: refusalMessage(refusal), isForeign: code === 'invite-foreign' })
  }

  const refuseAsUnreadable = (): void =>
    change({ step: 'error', needsPassword: false, error: translate('invite.refused_unreadable') })

  async function decryptWithPassword(): Promise<void> {
    const { inviteUrl, password } = state.value
    if (!inviteUrl || !password) return
    change({ step: 'parsing', error: null })
    await describe(inviteUrl, password)
  }

  // ── Choosing the identity ──

  async function selectAvatar(avatar: AvatarRow): Promise<void> {
    const { step, inviteUrl, inviteData, needsPassword } = state.value
    if (step === 'joining' || step === 'completed') return
    console.log('[InviteContext] To join:', avatar.name)
    const isReady = inviteData && !needsPassword
    change({ selectedAvatar: avatar, ...(isReady && { step: 'ready', error: null }) })
    // A personal invite is valid for one identity only, so read it again.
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
    joining = new AbortController()
    change({ step: 'joining', error: null })
    try {
      const chatId = await join(inviteUrl, inviteData, avatar, password, () => own === turn)
      console.log('[InviteContext] Joined', chatId)
      // The user has opened another invite in the meantime. Don't navigate away from it.
      if (own !== turn) return
      change({ step: 'completed', password: '' })
      void hooks.onJoinCompleted?.(chatId)
    } catch (error) {
      if (errorCodeOf(error) !== 'cancelled')
        console.error('[InviteContext] The join failed:', error)
      const message = caughtWords(error, translate, 'chat_view.join_failed')
      if (own === turn) change({ step: 'error', error: message })
      throw error
    }
  }

  async function join(
    link: string,
    described: InviteDescription,
    avatar: AvatarRow,
    password: string,
    isWanted: () => boolean,
  ): Promise<string> {
    // Only a local node can keep the command waiting.
    const giveUp: [CommandOptions?] = nodeFacade() ? [{ signal: joining.signal }] : []
    await switchToAvatar(avatar.id)
    const params = { link, avatarId: avatar.id, ...(password && { password }) }
    const chatId =
      valueOrThrow(await deps().joinByInvite(params, ...giveUp)).chatId || described.chatId
    if (!chatId) throw new Error('The join went through, but no chat was named')
    await bindAvatarToChat(avatar.id, chatId)
    // If the user has left the invite, the chat that they went to must stay the open one. Not awaited:
    // opening can wait long for a silent relay, and the chat's own screen says so.
    if (isWanted()) void open(avatar, chatId)
    if (avatar.did && described.encryptionMode !== 'none')
      await introduce(avatar, chatId, described.inviterDid)
    return chatId
  }

  async function open({ id, name }: AvatarRow, chatId: string): Promise<void> {
    try {
      await deps().connectToChat(id, chatId, name)
    } catch (error) {
      console.warn('[InviteContext] The chat is joined, but not open yet:', error)
    }
  }

  async function introduce(avatar: AvatarRow, chatId: string, inviterDid?: string): Promise<void> {
    try {
      const introduction = deps().ensureIntroduced(avatar, chatId, omitNullish({ inviterDid }))
      await waitWithin(introduction, INTRODUCTION_LIMIT_MS, 'introduction')
    } catch (error) {
      if (errorCodeOf(error) === 'join-denied') throw new RefusedError({ code: 'denied' })
      console.warn('[InviteContext] Joined; the members are told later:', error)
    }
  }

  // ── Cancelling ──

  function reset(): void {
    turn++
    state.value = INITIAL
  }

  /** Leaves the invite. A join that still waits for a local node is given up, and one that is running goes on. */
  function cancelFlow(): void {
    console.log('[InviteContext] The invite is left')
    joining.abort()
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

    /** Sets the given hooks and keeps the others. */
    setHooks: (given: InviteFlowHooks): void => void Object.assign(hooks, given),
  }
}

/** The page's invite flow. */
export const InviteContext = createInviteFlow(useChatStore)

export const setInviteFlowHooks = InviteContext.setHooks

const isWrongPassword = ({ code, message }: Refusal): boolean =>
  code === 'bad-password' || message === 'Invalid password'

/** Whether the encrypted part of a link is incomplete. */
const isCutShort = (link: string, password = ''): Promise<boolean> =>
  import('@/invites/password-encryption')
    .then(({ isCutInvite }) => isCutInvite(queryOf(link)('enc') ?? '', password))
    .catch(() => false)

function refusalMessage(refusal: Refusal): string {
  if (isWrongPassword(refusal)) return translate('welcome.password_invalid')
  const { code } = refusal
  // A new device cannot tell whether the recipient is its user, who may have an account elsewhere.
  if (code === 'invite-foreign')
    return translate(`invite.refused_${ownIdentities().length ? 'foreign' : 'no_identity'}`)
  if (code === 'invite-expired') return translate('invite.refused_expired')
  return caughtWords(new RefusedError(refusal), translate, 'invite.refused_unreadable')
}

function queryOf(link: string): (key: string) => string | null {
  const query = URL.canParse(link, 'https://link') ? new URL(link, 'https://link') : undefined
  return (key) => query?.searchParams.get(key) || null
}

/** Redacts a link's query values and fragment for logging, because they hold the chat's keys. */
const redactLink = (link: string): string =>
  link.replace(/#.*/s, '#…').replace(/([?&][^=&#]*=)[^&#]*/g, '$1…')
