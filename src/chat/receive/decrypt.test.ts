/*
 * Checks how a received envelope is opened, for encrypted chats through openSealed and for
 * unencrypted ones through decodePlainEnvelope. The setup gives Anna and Boris the same chat keys
 * and builds a context around the stores of Boris. In the encrypted cases Anna seals an event for
 * chosen readers and Boris opens the result, so the assertions show what his side gets: content, a
 * wait flag, a block flag or an error. The plain cases take envelopes from an Author and need none
 * of those keys.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { Author } from '@test/support/chat/chat'
import { makeIdentity } from '@test/support/identity'
import { Person } from '@test/support/person'
import { DEFAULT_PASSWORD } from '@/keys/sealed/sealing'
import * as build from '@/protocol/events/builders'
import { decodePayload, encodePayload } from '@/protocol/events/envelope'
import { ProtocolV3Adapter } from '@/protocol/events/protocol-adapter'
import type { EncryptionMode, ProtocolEvent, TransportEnvelope } from '@/protocol/types'
import { testContext } from '@test/support/chat/test-context'
import type { ChatContext } from '../chat-context'
import { decodePlainEnvelope, openSealed } from './decrypt'

// The rules for channel events have their own tests.
vi.mock('../membership/channels', async (importOriginal) => ({
  ...(await importOriginal<object>()),
  // Without this acceptance decodePlainEnvelope could return undefined before it compares the
  // content with its hash, and the tampered join below would not get that far.
  acceptOpenChannelEnvelope: async () => true,
}))

const CHAT = 'dev:tea:2NEpo7TZRRrL'

/**
 * All three are rebuilt before each test, because tests lock keys, empty the avatar table and fill
 * the block list. openSealed also remembers a chat's reader per context, so a fresh context starts
 * with no remembered reader.
 */
let anna: Person
let boris: Person
let context: ChatContext
beforeEach(async () => {
  for (const level of ['log', 'warn', 'error'] as const) vi.spyOn(console, level).mockReturnValue()
  ;[anna, boris] = await Promise.all([Person.named('anna'), Person.named('boris')])
  const { metaKey, contentKey } = await anna.chatKeys.generateDualKeys(CHAT)
  const keys = await Promise.all(
    [metaKey, contentKey].map((key) => anna.chatKeys.serializeKey(key)),
  )
  // Boris has to hold the same chat keys as Anna, as the metadata is encrypted under them. Only
  // the content depends on the hot keys of the readers.
  await boris.chatKeys.importDualKeys(CHAT, keys[0]!, keys[1])
  await boris.seat(CHAT, anna, { hotPublicKey: await anna.hotPublicKey() })
  context = testContext(
    {
      db: boris.db,
    },
    { envelopes: boris.encryption, hotKeys: boris.hot },
  )
  // isFromBlocked compares the sender with this identity, so messages from Anna count as somebody
  // else's.
  context.ports.identity.current = () => boris.avatar
})

/** Encrypts an event from Anna for the given readers. */
async function sealed(
  event: ProtocolEvent,
  readers: { did: string; key: string | null }[],
  mode: EncryptionMode = 'enhanced',
): Promise<TransportEnvelope> {
  // The same id and time go into the encryption and into the transport. openSealed derives the
  // blinded reader id from the transport's id, so with another id no wrapped key would match. The
  // time is in microseconds, the unit in which openSealed judges whether a message is recent.
  const binding = { id: crypto.randomUUID(), ts: Date.now() * 1000 }
  const seats = readers.map(({ did, key }) => ({ avatarDid: did, hotPublicKey: key! }))
  const recipients = await anna.encryption.registerKeysFromIntroductions(seats, CHAT)
  const options = { recipients, avatarId: anna.avatar.id, binding }
  const packed = await anna.encryption.encryptEnvelope(event, CHAT, mode, options, binding.id)
  return ProtocolV3Adapter.createTransport(binding.id, CHAT, packed.encryptedPayload, {
    ts: binding.ts,
    contentPayload: packed.contentPayload,
  })
}
const say = (text: string) => build.buildMessageEnvelope(anna.did, text)
const reader = async ({ avatar, did, hot }: Person) => ({
  did,
  key: await hot.publicKey(avatar.id),
})

it('decrypts content addressed to a local identity other than the chat’s participant', async () => {
  const vera = await makeIdentity(boris.db, 'vera', boris.store)
  const veraKey = await boris.hot.publicKey(vera.id)
  // The first pass reads as one identity and leaves content for others closed. openSealed then
  // tries the other local avatars, but only on envelopes with a wrapped key for them: Vera gets
  // the one at index 1, and its result goes back to index 1. The third is addressed to Anna, who
  // is not among the local avatars, so it stays closed and does not wait, although it is recent.
  const transports = [
    await sealed(say('for Boris'), [await reader(boris)]),
    await sealed(say('for Vera'), [{ did: vera.did, key: veraKey }]),
    await sealed(say('for nobody here'), [await reader(anna)]),
  ]
  const opened = await openSealed(context, CHAT, transports)
  expect(opened.map(({ content }) => content?.m)).toEqual(['for Boris', 'for Vera', undefined])
  expect(opened.some(({ contentWaits }) => contentWaits)).toBe(false)
})

it('marks content as waiting while our keys are locked and decrypts it after unlocking', async () => {
  const { id } = boris.avatar
  // The order matters: the password is changed first, the hot keys then adopt the salt under the
  // new one, and only then is the vault locked. The metadata stays readable, because it needs the
  // chat keys alone.
  await boris.cold.changePassword(id, DEFAULT_PASSWORD, 'tulip')
  await boris.hot.adoptVaultSalt(id, 'tulip')
  await boris.cold.lock()
  const message = await sealed(say('Tea?'), [await reader(boris)])
  expect(await openSealed(context, CHAT, [message])).toMatchObject([
    { metadata: { T: 'M', S: anna.did }, content: null, contentWaits: true },
  ])
  await boris.cold.unlock(id, 'tulip')
  // The very same envelope opens now, so a failed attempt leaves nothing behind that blocks a
  // retry.
  expect(await openSealed(context, CHAT, [message])).toMatchObject([{ content: { m: 'Tea?' } }])

  // Here identities are absent rather than locked. If openSealed ends up with no reader at all,
  // content that has wrapped keys waits, whatever its age and addressee.
  await boris.db.avatars.clear()
  context.ports.identity.current = () => null
  await context.identities.load()
  expect(await openSealed(context, CHAT, [message])).toMatchObject([{ contentWaits: true }])
})

it.each(['basic', 'enhanced'] as const)(
  'rejects a message with stripped content and flags one from a blocked sender (%s)',
  async (mode) => {
    // Without `p`, the signed metadata still says that there was content. A message is refused for
    // that, whereas a join may arrive without its content.
    const { p: _, ...stripped } = await sealed(say('Tea?'), [await reader(boris)], mode)
    expect(await openSealed(context, CHAT, [stripped])).toMatchObject([
      { error: 'Content was taken off on the way' },
    ])
    // Boris is on his own list too, which changes nothing here, since the sender is Anna.
    context.db.blockedPeople.add(anna.did).add(boris.did)
    const message = await sealed(say('Tea?'), [await reader(boris)], mode)
    expect(await openSealed(context, CHAT, [message])).toMatchObject([
      { senderBlocked: true, content: null },
    ])
  },
)

it('accepts an unencrypted join event but discards its tampered content', async () => {
  const author = await Author.named('Anna')
  const join = await author.join(CHAT, 1)
  expect(await decodePlainEnvelope(context, join)).toMatchObject({ content: { n: 'Anna' } })
  // The new picture no longer fits the hash in the signed metadata. Only the content is dropped:
  // the join itself still counts, hence `T: 'J'` with null content.
  const changed = { ...(decodePayload(join.p!) as object), img: 'another' }
  const forged = { ...join, p: encodePayload(changed) }
  expect(await decodePlainEnvelope(context, forged)).toMatchObject({
    metadata: { T: 'J' },
    content: null,
  })

  // A plain message stripped of its content throws, whereas openSealed reports the same problem in
  // the `error` of its result.
  const { p: _, ...stripped } = await author.say(CHAT, 2, 'Tea?')
  await expect(decodePlainEnvelope(context, stripped)).rejects.toThrow('taken off')
})
