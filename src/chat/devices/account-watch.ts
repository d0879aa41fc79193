import { chatIsLeft } from '@/storage/log/events'
import type { ChatContext } from '../context'
import type { AccountPlace, AccountValue } from '../ports'
import { BLOCKED, chatOfBlockKey, personOfBlockKey } from './blocks'
import { chatRecordKey, CHATS_COLLECTION } from './chat-record'
import { adoptChatMembership, announceChatMembership, type Identity } from './devices'
import { purgeChatData } from '../membership/upkeep'

const accounts = new WeakMap<ChatContext, AccountWatch>()

/** Follows the chats and the block list of the account's other devices, while the account allows. */
export async function followChatMembershipPull(
  context: ChatContext,
  ownDid: string,
): Promise<void> {
  if (context.ports.node()) return
  let watch = accounts.get(context)
  if (watch?.did !== ownDid) {
    watch?.stop()
    watch = new AccountWatch(context, ownDid)
    accounts.set(context, watch)
  }
  await watch.follow()
}

/** What one identity's account tells this device. */
class AccountWatch {
  /** By collection; each ends by its signal. */
  readonly #watches = new Map<string, AbortController>()
  readonly #stopSwitch: () => void

  constructor(
    private readonly context: ChatContext,
    readonly did: string,
  ) {
    this.#stopSwitch = context.ports.account.onSyncSwitch(() => void this.follow())
  }

  /** Starts what does not run yet, or ends all, as the account's switch says. */
  async follow(): Promise<void> {
    if (!this.context.ports.account.syncEnabled()) return this.#endWatches()
    await Promise.all([
      this.#watch(CHATS_COLLECTION, takeChats).catch(
        failure('[ChatService] Участие в чатах с других устройств не читается:'),
      ),
      this.#watch(BLOCKED, takeBlocks).catch(
        failure('[ChatService] Список заблокированных чатов не читается:'),
      ),
    ])
  }

  /** For another identity, whose block list says nothing of these people. */
  stop(): void {
    this.#stopSwitch()
    this.#endWatches()
    this.context.blockedPeople.clear()
  }

  #endWatches(): void {
    for (const watch of this.#watches.values()) watch.abort()
    this.#watches.clear()
  }

  /** One that could not begin, or broke off, can begin again. */
  async #watch(name: string, take: Taker): Promise<void> {
    if (this.#watches.has(name)) return
    const watch = new AbortController()
    const end = () => {
      watch.abort()
      if (this.#watches.get(name) === watch) this.#watches.delete(name)
    }
    this.#watches.set(name, watch)
    try {
      const { context, did } = this
      const identity = await context.db.avatars.where({ did }).first()
      const chat = identity && (await context.ports.account.storageChat(identity))
      if (!chat) return end()
      if (watch.signal.aborted) return
      await take({ context, identity, place: { chat, owner: did, name }, signal: watch.signal })
    } catch (error) {
      end()
      throw error
    }
  }
}

interface Taking {
  context: ChatContext
  identity: Identity
  place: AccountPlace
  signal: AbortSignal
}

type Taker = (taking: Taking) => Promise<void>

/** Hands on each value that comes, until the watch ends. */
function onValue({ context, place, signal }: Taking, take: (value: AccountValue) => void): void {
  const stop = context.ports.account.onValue(({ chat, owner, name }, value) => {
    if (chat === place.chat && owner === place.owner && name === place.name) take(value)
  })
  signal.addEventListener('abort', stop)
}

const isPresent = ({ state }: AccountValue): boolean => state !== undefined && state !== null

// ── Chats of other devices ──

async function takeChats(taking: Taking): Promise<void> {
  const { context, identity, place, signal } = taking
  const adopt = async (value: AccountValue) => {
    const isStorage = value.key === chatRecordKey(place.chat)
    if (isPresent(value) && !isStorage) await adoptChatMembership(context, identity, value)
  }
  onValue(taking, (value) => void adopt(value))
  const known = await context.ports.account.values(place)
  for (const value of known) {
    if (signal.aborted) return
    await adopt(value)
  }
  await publishMissingChatMemberships(taking, new Set(known.map(({ key }) => key)))
}

/** Announces the identity's chats that no device has written down. */
async function publishMissingChatMemberships(
  { context, identity, place, signal }: Taking,
  known: ReadonlySet<string>,
): Promise<void> {
  let announced = 0
  for (const chat of await context.db.chats.toArray()) {
    const { id: chatId, participantAvatarId } = chat
    const isOwn = (participantAvatarId || identity.id) === identity.id
    if (!isOwn || chatId === place.chat || known.has(chatRecordKey(chatId)) || chatIsLeft(chat))
      continue
    if (signal.aborted) return
    try {
      await announceChatMembership(context, chatId)
      announced++
    } catch (error) {
      console.error(`[ChatService] Прежний чат ${chatId} не объявлен:`, error)
    }
  }
  if (announced) console.log(`[ChatService] Прежние чаты объявлены своим устройствам: ${announced}`)
}

// ── Blocked chats and people ──

async function takeBlocks(taking: Taking): Promise<void> {
  const { context, place, signal } = taking
  context.ownDidForBlocks = place.owner
  onValue(taking, (value) => {
    notePerson(context, value)
    if (isPresent(value)) void applyChatBlock(context, value)
  })
  const known = await context.ports.account.values(place)
  if (signal.aborted) return
  // At once, or a block that ends meanwhile would come back.
  for (const value of known) notePerson(context, value)
  for (const value of known) {
    if (signal.aborted) return
    await applyChatBlock(context, value)
  }
}

function notePerson({ blockedPeople }: ChatContext, value: AccountValue): void {
  const did = personOfBlockKey(value.key)
  if (!did) return
  if (isPresent(value)) blockedPeople.add(did)
  else blockedPeople.delete(did)
}

/** Erases a chat that another device blocked. */
async function applyChatBlock(context: ChatContext, { key }: AccountValue): Promise<void> {
  const chatId = chatOfBlockKey(key)
  if (!chatId) return
  const name = chatId.slice(-12)
  try {
    if (!(await context.db.chats.get(chatId))) return
    await purgeChatData(context, chatId)
    console.log(`[ChatService] Заблокированный чат стёрт по записи учётки: ${name}`)
  } catch (error) {
    console.error(`[ChatService] Заблокированный чат ${name} не стёрт:`, error)
  }
}

const failure =
  (words: string) =>
  (error: unknown): void =>
    console.error(words, error)
