/*
 * Lets a test act as one user of the sending code, with real keys and a real chat service, while
 * envelopes end up in an array instead of on a network. `Writer.named` wires the database, key
 * store, outbox and recording adapter into one service. A test then calls `chat` to create keys, a
 * row and a seat, runs the code that sends, and reads the result back through `sent`, `opened` or
 * `isSignedBy`, which decrypt with the user's own keys.
 */
import { onTestFinished } from 'vitest'
import { ChatService } from '@/chat/chat-service'
import { createChatState } from '@/chat/chat-state'
import { KeyStore } from '@/keys/sealed/key-store'
import type { AvatarRow, SeatRow } from '@/keys/rows'
import type { EncryptionMode, ProtocolEvent, TransportEnvelope } from '@/protocol/types'
import { envelopeSigner } from '@/protocol/crypto/signatures'
import { WebSocketAdapter } from '@/relay/adapter'
import { newChatRow } from '@/storage/new-chat-row'
import type { ChatRow } from '@/storage/schema'
import { Outbox } from '@/storage/outbox'
import { seatIdOf } from '@/storage/user/identities'
import { createClientKeys } from '../client-keys'
import { type TestPorts, testPorts } from '../fakes/chat-ports'
import { makeIdentity } from '../identity'
import { testClient } from '../relay/relay-client'

/** A relay adapter that records envelopes instead of sending them. */
class RecordingAdapter extends WebSocketAdapter {
  readonly sent: TransportEnvelope[] = []
  /**
   * Tests may switch this. Only ephemeral envelopes are dropped while it is false; the other two
   * ways of sending still record theirs.
   */
  online = true

  /**
   * These overrides are instance fields, which are set after the base constructor has run. A call
   * made inside that constructor would still reach the base versions.
   */
  override isConnected = () => this.online
  override subscribe = () => {}
  override waitForDrain = async () => {}
  override sendTransportEnvelope = async (envelope: TransportEnvelope) =>
    this.sendTransportEnvelopeNoAck(envelope)
  /**
   * `void` discards the new array length that `push` returns.
   */
  override sendTransportEnvelopeNoAck = (envelope: TransportEnvelope) =>
    void this.sent.push(envelope)
  override sendTransportEnvelopeEphemeral = (envelope: TransportEnvelope) => {
    if (this.online) this.sent.push(envelope)
    return this.online
  }
}

/**
 * Another `Writer` fits as it stands. A pair of this writer's service and a second identity works
 * too.
 */
type Reader = Pick<Writer, 'avatar' | 'service'>

/**
 * A test user for the sending code. The chat service is not started; tests set up the chat state
 * they need.
 */
export class Writer {
  /**
   * Creating an identity is asynchronous, which a constructor can't be, so instances come from
   * `named`. `avatar` can be reassigned, and later calls then use the new identity by default.
   */
  private constructor(
    readonly service: ChatService,
    readonly relay: RecordingAdapter,
    public avatar: AvatarRow,
  ) {}

  static async named(name: string, { password = '', ports = {} as TestPorts } = {}) {
    const { db, router } = testClient()
    const store = new KeyStore()
    // Must come before `makeIdentity`, which receives this store. With the default empty password,
    // the store is left as it was created.
    if (password) await store.unlockKeyStore(password)
    const avatar = await makeIdentity(db, name, store)
    const outbox = new Outbox()
    // Vitest accepts this hook only while a test runs, so `named` can't be called at the top level
    // of a test file.
    onTestFinished(() => outbox.stop())
    const relay = new RecordingAdapter(router)
    const state = createChatState()
    const keys = createClientKeys(db, store)
    const service = new ChatService({
      db,
      adapter: relay,
      state,
      keys,
      ports: testPorts(avatar, ports),
      outbox,
    })
    return new Writer(service, relay, avatar)
  }

  get db() {
    return this.service.db
  }

  /** Creates another identity for the same user. */
  addIdentity = (name: string): Promise<AvatarRow> =>
    makeIdentity(this.db, name, this.service.keys.keyStore)

  /** Creates a chat with its keys and a seat for this user. */
  async chat(encryptionMode: EncryptionMode, facts: Partial<ChatRow> = {}): Promise<string> {
    // The id depends only on the mode: `basic` gives `dev:tea:basic`. A second chat of the same
    // mode would take the place of the first, so use one per mode.
    const id = `dev:tea:${encryptionMode}`
    await this.service.keys.chatKeys.generateDualKeys(id)
    // `facts` comes last and can replace any of these defaults, even the identity that takes part.
    const row = { name: 'Tea', participantAvatarId: this.avatar.id, encryptionMode, ...facts }
    await this.db.chats.put(newChatRow(id, row))
    await this.seat(id, this)
    return id
  }

  /**
   * Writes to this writer's database, but takes the DID and hot key from the given reader. Passing
   * another `Writer` therefore makes that person a member in this user's eyes. `rest` overrides
   * single fields, such as `isActive: false` for someone who left.
   */
  async seat(chatId: string, { avatar, service }: Reader, rest: Partial<SeatRow> = {}) {
    const seat: SeatRow = {
      id: seatIdOf(chatId, avatar.did, 0),
      chatId,
      avatarId: avatar.did,
      avatarDid: avatar.did,
      hotPublicKey: (await service.keys.hotKeys.publicKey(avatar.id))!,
      isActive: true,
      introducedAt: new Date(0),
      roles: ['member'],
      ...rest,
    }
    await this.db.chatIntroductions.put(seat)
  }

  /** Decrypts an envelope sent by this user, as the given reader. */
  async opened(transport: TransportEnvelope, { avatar, service }: Reader = this) {
    const { id, did } = avatar
    const { hotKeys } = service.keys
    // Two sets of keys meet here: this writer's service decrypts the envelope, while `open` uses
    // the reader's hot keys for the content addressed to that reader.
    const { metadata, content } = await this.service.keys.envelopes.decryptEnvelope(
      transport,
      transport.c,
      { did, open: (items) => hotKeys.openContent(id, did, items) },
    )
    // If both parts have a field of the same name, the one in the content wins.
    return { ...metadata, ...content } as ProtocolEvent
  }

  /** Whether the envelope was signed by the given identity of this user. */
  async isSignedBy({ id, did }: AvatarRow, transport: TransportEnvelope): Promise<boolean> {
    const { envelopes, hotKeys } = this.service.keys
    const { metadata } = await envelopes.decryptEnvelope(transport, transport.c)
    const { valid } = await envelopeSigner.verify(metadata, (await hotKeys.publicKey(id))!)
    // A valid signature is not enough: the event also has to name this identity as its sender.
    return valid && metadata.S === did
  }

  /** Returns the event type and text of every sent envelope, in order. */
  sent = () =>
    Promise.all(
      this.relay.sent.map(async (envelope) => {
        const { T, m } = await this.opened(envelope)
        // An event of type `X` with the text `hi` reads `X hi`. Without a text it is just `X`,
        // while an empty text leaves a trailing space.
        return m === undefined ? T : `${T} ${m as string}`
      }),
    )
}
