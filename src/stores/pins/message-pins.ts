import type {
  CollectionRecord,
  CommandParams,
  ContractClient,
  StopWatch,
} from '@/client/contract/types'
import { valueOrThrow } from '@/client/contract/value-or-throw'
import { isTooFarAhead } from '@/collections/rules/records'
import { isRecord } from '@/protocol/encoding'
import { orderKeyNow } from '@/storage/messages/relay-clock'
import { commandUntilDone } from '../chat/unfinished-commands'
import { waitForMember } from '../member-waits'

export interface Pin {
  messageId: string
  /** When the message was pinned, in microseconds on the relay's clock. */
  at: number
}

const PINS_COLLECTION_NAME = 'pins'
const PIN_KEY_PREFIX = 'msg:'

const pinKey = (messageId: string): string => PIN_KEY_PREFIX + messageId

/** Returns the DID of a chat's creator, who owns the collections that all its members share. */
export const collectionOwnerDid = async (
  client: Pick<ContractClient, 'watch'>,
  chatId: string,
): Promise<string | undefined> =>
  (await waitForMember(client, chatId, (members) => members.find((each) => each.isCreator)))?.did

/** Reads the pins from a collection's records, newest first. Malformed records are skipped. */
export const listPins = (records: readonly Pick<CollectionRecord, 'key' | 'state'>[]): Pin[] =>
  records
    .flatMap(({ key, state }) => {
      const at = isRecord(state) ? state.t : undefined
      const isPin = key.startsWith(PIN_KEY_PREFIX) && typeof at === 'number' && Number.isFinite(at)
      if (!isPin) return []
      // The time is a member's claim. One in the future would keep the pin above all later ones.
      const isLie = isTooFarAhead(at, Date.now() * 1000)
      return [{ messageId: key.slice(PIN_KEY_PREFIX.length), at: isLie ? 0 : at }]
    })
    // Not `localeCompare`: members with different locales must see the same pin on top.
    .sort((a, b) => b.at - a.at || (a.messageId < b.messageId ? -1 : 1))

/** Reads and writes the pinned messages of chats, which are kept in each chat's own collection. */
export class MessagePins {
  /** By chat. Known owners are kept, so that a pin can wait for a local node that is away. */
  readonly #owners = new Map<string, string>()

  constructor(private readonly client: Pick<ContractClient, 'watch' | 'command'>) {}

  /** Follows a chat's pins. Resolves with undefined if the chat's creator is not known yet. */
  async watch(chat: string, onPins: (pins: Pin[]) => void): Promise<StopWatch | undefined> {
    const owner = await this.#ownerOf(chat)
    if (!owner) return undefined
    const place = { chat, owner, name: PINS_COLLECTION_NAME }
    return this.client.watch('collection', place, ({ values }) => onPins(listPins(values)), {
      origin: 'auto',
    })
  }

  pin = (chatId: string, messageId: string): Promise<void> =>
    this.#write(chatId, messageId, {
      pointer: { y: 'message', i: messageId },
      // On the relay's clock, or the pins of a member with a slow clock would stay below the others.
      state: { t: orderKeyNow(chatId) },
    })

  unpin = (chatId: string, messageId: string): Promise<void> => this.#write(chatId, messageId, {})

  async #ownerOf(chat: string): Promise<string | undefined> {
    const owner = this.#owners.get(chat) ?? (await collectionOwnerDid(this.client, chat))
    if (owner) this.#owners.set(chat, owner)
    return owner
  }

  async #write(
    chat: string,
    messageId: string,
    value: Pick<CommandParams['collection.write'], 'pointer' | 'state'>,
  ): Promise<void> {
    const owner = await this.#ownerOf(chat)
    if (!owner) throw new Error('no_collection')
    const key = pinKey(messageId)
    // The members are looking at the chat, so the record must not wait for others to be sent with it.
    const record = { chat, owner, name: PINS_COLLECTION_NAME, key, ...value, now: true }
    valueOrThrow(await commandUntilDone(this.client, 'collection.write', record, `${chat} ${key}`))
  }
}
