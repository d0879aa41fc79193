/*
 * Wires the key services of one simulated user around a private database and key store. Seats in
 * that database and key proofs in `log` feed the sender key resolver, which serves both the
 * signature verifier and the envelope encryption. A person is obtained through the async factory,
 * since keys must be generated and stored before the avatar exists. Tests then add seats directly,
 * without processing any events.
 */
import { AvatarKeyCache } from '@/keys/identity/avatar-key-cache'
import { ChatKeyManager } from '@/keys/epochs/chat-key-manager'
import { EnvelopeEncryptionService } from '@/keys/envelopes/envelope-encryption'
import type { FollowSeatHotKeyDeps } from '@/keys/identity/hot-key-lifecycle'
import { HotKeyPending } from '@/keys/identity/hot-key-pending'
import { KeyStore } from '@/keys/sealed/key-store'
import { createLocalColdKeySigner } from '@/keys/identity/local-cold-key'
import { createLocalHotKeySigner } from '@/keys/identity/local-hot-key'
import type { AvatarRow, SeatRow } from '@/keys/rows'
import { opaqueId } from '@/protocol/encoding'
import { extractProvenKeys } from '@/protocol/events/genesis'
import { JournalSenderKeyResolver } from '@/protocol/trust/sender-keys'
import type { IntroductionView, ProtocolEvent, IntroductionProvider } from '@/protocol/types'
import { SignatureVerifier } from '@/protocol/trust/verifier'
import { ChatDatabase } from '@/storage/database'
import { seatIdOf } from '@/storage/user/identities'
import { makeIdentity } from './identity'

/** A test user with their own database, keys and key services. */
export class Person {
  /**
   * Field initializers run from top to bottom: `db` and `store` must stay above the signers that
   * take them, and `seats` above the resolver and the verifier.
   */
  readonly db = new ChatDatabase(`test-${opaqueId()}`)
  readonly store = new KeyStore()
  readonly cold = createLocalColdKeySigner(this.db, this.store)
  readonly hot = createLocalHotKeySigner(this.db, this.store)
  readonly publicKeys = new AvatarKeyCache()
  readonly pending = new HotKeyPending()
  readonly chatKeys = new ChatKeyManager(this.db)
  /** The chat events that this device has logged. */
  readonly log: { chatId: string; event: ProtocolEvent }[] = []

  /** Also returns inactive seats; `findByDid` prefers the active one. */
  readonly seats: IntroductionProvider = {
    getIntroductions: async (chatId) =>
      (await this.db.chatIntroductions.where({ chatId }).toArray()).map(seatView),
    findByDid: async (chatId, did) => {
      const seats = await this.db.chatIntroductions.where({ avatarDid: did }).toArray()
      // One DID can have seats in several chats, so the rows are narrowed to this chat. With only
      // inactive seats the first one is returned, with none `undefined`.
      const here = seats.filter((seat) => seat.chatId === chatId).map(seatView)
      return here.find(({ isActive }) => isActive) ?? here[0]
    },
  }
  readonly senderKeys = new JournalSenderKeyResolver(this.seats, async (chatId, did) => {
    // Only events of this chat whose `S` is the DID count. An event may prove several keys, hence
    // the `flat`; an empty log gives an empty list.
    const own = this.log.filter((each) => each.chatId === chatId && each.event.S === did)
    const proven = await Promise.all(own.map(({ event }) => extractProvenKeys(event)))
    return proven.flat().map(({ hotPublicKey }) => hotPublicKey)
  })
  readonly verifier = new SignatureVerifier(this.seats, this.senderKeys)
  readonly encryption = new EnvelopeEncryptionService(this.chatKeys, this.hot, {
    pending: this.pending,
    keysAt: (...sender) => this.senderKeys.keysAt(...sender),
  })

  private constructor(
    readonly name: string,
    public avatar: AvatarRow,
  ) {}

  static async named(name: string): Promise<Person> {
    // The avatar is filled in on the next line, because making it needs this person's own database
    // and store. Until then `did` and `reader` would throw.
    const person = new Person(name, undefined as never)
    person.avatar = await makeIdentity(person.db, name, person.store)
    await person.publicKeys.loadFromDB(person.db, [person.avatar.id])
    return person
  }

  get did(): string {
    return this.avatar.did
  }

  get keyDependencies(): FollowSeatHotKeyDeps {
    const { db, cold, store, pending } = this
    return { db, cold, store, pending }
  }

  async hotPublicKey(): Promise<string> {
    return (await this.hot.publicKey(this.avatar.id))!
  }

  /** This identity as the `reader` argument for decrypting envelopes. */
  get reader() {
    // Both values are read when the getter runs, so a reader kept across a change of `avatar`
    // still opens content as the old one.
    const { id, did } = this.avatar
    return {
      did,
      open: (items: Parameters<typeof this.hot.openContent>[2]) =>
        this.hot.openContent(id, did, items),
    }
  }

  /** Stores a seat, as processing a join event would. */
  async seat(chatId: string, member: { did: string }, seat: Partial<SeatRow>): Promise<void> {
    // The fixed 0 gives a member one row per chat here, so a second call updates the first.
    // Defaults yield to the stored row, and that yields to `seat`: after `{ hotPublicKey: 'k' }`,
    // a call with `{ isActive: false }` keeps the key `k`.
    const id = seatIdOf(chatId, member.did, 0)
    const row: SeatRow = {
      id,
      chatId,
      avatarId: member.did,
      avatarDid: member.did,
      hotPublicKey: '',
      isActive: true,
      introducedAt: new Date(),
      ...(await this.db.chatIntroductions.get(id)),
      ...seat,
    }
    await this.db.chatIntroductions.put(row)
    // This follows the write, so that a lookup made afterwards does not rest on the row as it was
    // before.
    this.senderKeys.invalidate(chatId, member.did)
  }
}

/**
 * The spread comes last, so a seat that has `roles` of its own replaces the default.
 */
const seatView = (seat: SeatRow): IntroductionView => ({ roles: ['member'], ...seat })
