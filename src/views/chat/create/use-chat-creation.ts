import { computed, reactive, shallowRef } from 'vue'
import { errorCodeOf } from '@/base/errors'
import type { CommandAnswer, NewChat, PoolEntry } from '@/client/contract/types'
import { KeySharingNotConfirmedError } from '@/keys/epochs/key-sharing'
import { refusalWords, type Translate } from '@/locales/refusal-words'
import { abbreviateDid } from '@/protocol/crypto/did'
import { randomSlug } from '@/protocol/events/random-slug'
import { fixedInviteMode } from '@/protocol/trust/rules'
import type { EncryptionMode } from '@/protocol/types'
import { conversationTitle } from '@/stickers/pack-chats'
import { poolRows } from '@/stores/chat/pool-commands'
import type { DirectChatOrder, DirectInviteOutcome } from '@/stores/knocks/direct-chat-invite'
import { parseContactCardText } from '../../contacts/parse-contact-card'
import type { NewChatType } from './chat-kind-choices'
import { canCreateChat, createChatBlocker, type CreateChatForm } from './create-chat-form'
import { normalizeSlug, validateSlug } from './slug'

export const NAME_MAX_LENGTH = 100

export interface ChatCreationDeps {
  t: Translate
  pools: () => readonly PoolEntry[]
  /** Returns the id of the avatar that creates the chat. */
  creator: () => string | undefined
  createChat: (chat: NewChat) => Promise<CommandAnswer<{ chatId: string }>>
  /** Adds the owner of a business card to the contacts. Resolves with the reason if that failed. */
  addContactByCard: (card: string) => Promise<string | undefined>
  /** Creates or finds the direct chat, and invites the person. Rejects if that fails. */
  writeTo: (order: DirectChatOrder & { note?: string }) => Promise<DirectInviteOutcome>
  /** Resolves with a data URL, or undefined if the user cancels. Rejects if it is no picture. */
  pickPicture: () => Promise<string | undefined>
  onCreated: (chatId: string) => void
  /** Whether the user sees the form, and so its error. */
  isShown: () => boolean
  /** Tells the user why a chat was not created whose form they have closed. */
  onUnseenError: (message: string) => void
  /** Tells the user how the invite to a direct chat went. `wasShown` is false if they closed the form. */
  onInvited: (outcome: DirectInviteOutcome, wasShown: boolean) => Promise<void>
}

const emptyForm = () => ({
  type: 'group' as NewChatType,
  encryptionMode: 'basic' as EncryptionMode,
  name: '',
  picture: '',
  slug: randomSlug(),
  isSlugTouched: false,
  pickedPool: '',
  /** The recipient of a direct chat: a contact, or else the DID or business card that was typed. */
  contact: { did: '', name: '' },
  typedDid: '',
  note: '',
})

/** State and submit logic of the form for creating a chat. */
export function useChatCreation(deps: ChatCreationDeps) {
  const { t, pools, creator, createChat, onCreated } = deps
  const form = reactive(emptyForm())
  /** Error message of the last attempt. Empty if there is none. */
  const error = shallowRef('')
  /** Stays true once the chat is created: the form closes, and a second press must not create another one. */
  const isBusy = shallowRef(false)
  const isPicking = shallowRef(false)
  /** Incremented each time the form opens, so that results of an earlier submit are ignored. */
  let run = 0

  const offered = computed(() => poolRows(pools()))
  const pool = computed(
    () => offered.value.find(({ id }) => id === form.pickedPool) ?? offered.value[0],
  )
  /** Only a slug that the user has edited shows a validation error. */
  const slugError = computed(
    () => (form.isSlugTouched && form.slug && validateSlug(form.slug)) || '',
  )
  /** The pasted business card. It holds the key that the request is encrypted to. */
  const card = computed(() => {
    const parsed = parseContactCardText(form.typedDid)
    return parsed.ok && parsed.did ? { ...parsed, did: parsed.did } : undefined
  })
  const recipient = computed(() => form.contact.did || (card.value?.did ?? form.typedDid.trim()))
  const filledIn = computed<CreateChatForm>(() => ({
    name: form.name,
    slug: form.slug,
    slugError: slugError.value,
    poolId: pool.value?.id ?? '',
    poolCount: offered.value.length,
    direct: form.type === 'direct',
    dmDid: recipient.value,
  }))
  const blocker = computed(() => createChatBlocker(filledIn.value))
  const isReady = computed(() => canCreateChat(filledIn.value) && !isPicking.value)

  function begin(): void {
    run++
    Object.assign(form, emptyForm())
    error.value = ''
    isBusy.value = isPicking.value = false
  }

  function chooseType(type: NewChatType): void {
    Object.assign(form, { type, encryptionMode: 'basic' })
    error.value = ''
  }

  async function pickPicture(): Promise<void> {
    if (isPicking.value) return
    const own = run
    isPicking.value = true
    error.value = ''
    try {
      const picture = await deps.pickPicture()
      if (own === run && picture) form.picture = picture
    } catch (failure) {
      console.warn('[CreateChatModal] The picture could not be read:', failure)
      if (own === run) error.value = t('profile.avatar.image_failed_plain')
    }
    if (own === run) isPicking.value = false
  }

  function typeName(text: string): void {
    form.name = text
    error.value = ''
  }

  function typeSlug(text: string): void {
    form.slug = normalizeSlug(text)
    form.isSlugTouched = true
  }

  function chooseContact(did: string, name: string): void {
    Object.assign(form, { contact: { did, name }, typedDid: '' })
    error.value = ''
  }

  function typeDid(text: string): void {
    form.typedDid = text
    if (text) form.contact = { did: '', name: '' }
    error.value = ''
  }

  async function submit(): Promise<void> {
    if (isBusy.value || !isReady.value || !pool.value) return
    const creatorAvatarId = creator()
    if (form.name.length > NAME_MAX_LENGTH) error.value = t('chat.create.error_name_too_long')
    else if (!creatorAvatarId) error.value = t('chat.create.error_no_avatar')
    else if (form.type === 'direct') await write(creatorAvatarId, pool.value.slug)
    else await create(creatorAvatarId, pool.value.slug)
  }

  async function write(creatorAvatarId: string, poolSlug: string): Promise<void> {
    const own = run
    const targetDid = recipient.value
    const targetName = form.contact.name || card.value?.name || abbreviateDid(targetDid)
    const note = form.note.trim()
    isBusy.value = true
    error.value = ''
    try {
      const problem = card.value && (await deps.addContactByCard(form.typedDid))
      if (problem) return fail(own, problem)
      const order = { targetDid, targetName, poolSlug, creatorAvatarId, ...(note && { note }) }
      const outcome = await deps.writeTo(order)
      console.log('[CreateChatModal]', outcome.chatId, outcome.delivered)
      const wasShown = own === run && deps.isShown()
      if (own === run) onCreated(outcome.chatId)
      await deps.onInvited(outcome, wasShown)
    } catch (failure) {
      fail(own, wordsFor(failure))
    }
  }

  function fail(own: number, message: string): void {
    if (own === run) isBusy.value = false
    if (own === run && deps.isShown()) error.value = message
    else if (message) deps.onUnseenError(message)
  }

  function wordsFor(failure: unknown): string {
    const code = errorCodeOf(failure)
    if (failure instanceof KeySharingNotConfirmedError || code === 'cancelled') return ''
    console.error('Failed to create direct chat:', failure)
    const isUnknown = code === 'unknown-recipient'
    return t(isUnknown ? 'invite.recipient_did_hint' : 'chat.create.error_failed')
  }

  async function create(creatorAvatarId: string, poolSlug: string): Promise<void> {
    const own = run
    const name = conversationTitle(form.name.trim())
    console.log('[CreateChatModal]', name, form.slug, poolSlug)
    isBusy.value = true
    error.value = ''
    const answer = await createChat({
      name,
      type: form.type,
      poolSlug,
      encryptionMode: form.encryptionMode,
      inviteMode: fixedInviteMode(form.encryptionMode) ?? 'open',
      creatorAvatarId,
      slug: form.slug,
      ...(form.picture && { avatar: form.picture }),
    }).catch((failure: unknown) => {
      console.error('Failed to create chat:', failure)
      return { ok: false as const, code: undefined, message: '' }
    })
    if (!answer.ok) {
      const isCancelled = answer.code === 'cancelled'
      return fail(own, isCancelled ? '' : refusalWords(answer, t, 'chat.create.error_failed'))
    }
    if (own !== run) return
    console.log('[CreateChatModal]', answer.value.chatId)
    onCreated(answer.value.chatId)
  }

  return {
    form,
    recipient,
    pools: offered,
    pool,
    slugError,
    blocker,
    isReady,
    error,
    isBusy,
    isPicking,
    begin,
    chooseType,
    pickPicture,
    typeName,
    typeSlug,
    chooseContact,
    typeDid,
    submit,
  }
}
