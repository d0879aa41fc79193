/*
 * Sends events between two people through one running relay and checks what the recipient, the
 * relay and a third party can read of them. Each test opens its own chat connections and puts them
 * in a shared list, which is emptied and closed after the test, while the relay lives until the
 * end. An event goes out through one connection, and what sending returns is handed to the other
 * connection to receive. The frames kept by the relay are then searched for the secret text.
 */
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import * as build from '@/protocol/events/builders'
import { EPHEMERAL_TYPES, PERSISTENT_TYPES, STATE_TYPES } from '@/protocol/codes'
import { base64ToUint8Array, decodeUtf8 } from '@/protocol/encoding'
import type { ChatType, EncryptionMode, ProtocolEvent } from '@/protocol/types'
import { Person } from '../support/person'
import {
  ChatConnection,
  createJoinedChat,
  shareChatKeys,
  toTimelineRow,
} from './support/chat-connection'
import { startRelay } from './support/relay'

let relay: Awaited<ReturnType<typeof startRelay>>
beforeAll(async () => {
  relay = await startRelay()
})
afterAll(() => relay.stop())

const lines: ChatConnection[] = []
// Taking the items out with splice leaves the list empty for the next test, so no connection is
// closed twice.
afterEach(() => Promise.all(lines.splice(0).map((line) => line.close())))

async function chatOfTwo(chatType: ChatType, mode: EncryptionMode) {
  const two = await createJoinedChat(relay.url, chatType, mode, ['Анна', 'Boris'])
  // Registered before any check runs, so the connections are closed even when the test fails.
  lines.push(...two)
  return two as [ChatConnection, ChatConnection]
}

const SECRET = 'Секрет 🦊'

/**
 * Builds one event of each type that a member can send, with the secret in every free-text field.
 */
async function everyKind(
  { avatar, did, hot, cold }: Person,
  peer: string,
): Promise<ProtocolEvent[]> {
  const key = (await hot.publicKey(avatar.id))!
  // Both the join and the key rotation below carry this proof, which ties the DID to the avatar's
  // public key.
  const didProof = await cold.proveOwnership(avatar.id, did, key)
  const file = { id: 'file', name: `${SECRET}.pdf`, mime: 'application/pdf', size: 5 }
  const rest = { chunks: ['hash'], chunkSize: 5, ek: 'key', iv: 'iv', hash: 'root' }
  const text = { replyTo: 'first', quote: `${SECRET}?`, format: 'md', fileRefs: ['file'] } as const
  // The message text also holds a NUL, quotes and a backslash, which JSON must escape, so
  // comparing it after delivery covers escaping too.
  const built: ProtocolEvent[] = [
    build.buildMessageEnvelope(did, `${SECRET} \u0000 "\\"`, text),
    build.buildEditEnvelope(did, 'first', SECRET, 'html'),
    build.buildDeleteEnvelope(did, 'first'),
    build.buildReactionEnvelope(did, 'first', '🦊'),
    build.buildReactionRemoveEnvelope(did, 'first', '🦊'),
    { ...build.buildReadReceiptEnvelope(did), rids: ['first'], rat: 5 },
    build.buildReadPositionEnvelope(did, 5),
    build.buildTypingIndicatorEnvelope(did, 'typing', true),
    build.buildPresenceAnswerEnvelope(did, 'query', 'device', true, { platform: SECRET }),
    build.buildJoinEnvelope(did, key, SECRET, { didProof }),
    build.buildLeaveEnvelope(did),
    build.buildKeyRotationEnvelope(did, key, 'next', 'proof', didProof.coldPublicKey),
    build.buildChatKeyRotationEnvelope(did, 2, SECRET),
    build.buildInviteEnvelope(did, peer, { name: SECRET, role: 'member' }),
    build.buildRemoveEnvelope(did, peer),
    build.buildChatMetadataEnvelope(did, { name: SECRET }),
    build.buildAccessChangeEnvelope(did, 'open'),
    build.buildFileAddedEnvelope(did, { ...file, ...rest }),
    build.buildFileInfoEnvelope(did, 'file', [{ t: 'sender', v: { title: SECRET } }]),
    build.buildFileDeletedEnvelope(did, 'file'),
    build.buildStickerPackEnvelope(did, { title: SECRET }),
    build.buildCallOfferEnvelope(did, 'call', 'video', 'phone', 5),
    build.buildCallEnterEnvelope(did, 'call', 'phone'),
    build.buildCallExitEnvelope(did, 'call', 'phone'),
    build.buildCallRejectEnvelope(did, 'call'),
    build.buildCallEndEnvelope(did, 'call', 5, 60, [did, peer]),
    build.buildCallJoinEnvelope(did, 'call', 5, { device: 'phone', mute: true }),
    build.buildCallQueryEnvelope(did, 'phone'),
    build.buildCallLeaveEnvelope(did, 'call', 'phone'),
    build.buildCallDeclineEnvelope(did, 'call', SECRET),
    build.buildCallSignalEnvelope(did, 'call', peer, { sdp: SECRET }, 'phone'),
  ]
  // Listed codes that no builder above produced still get a bare event with the secret in a field,
  // so a code newly added to the lists is tested without touching this function. Only G is left
  // out.
  const codes = new Set(built.map(({ T }) => T))
  const others = [...PERSISTENT_TYPES, ...EPHEMERAL_TYPES, ...STATE_TYPES].filter(
    (code) => !codes.has(code) && code !== 'G',
  )
  return [...built, ...others.map((T) => ({ T, S: did, x: SECRET }))]
}

/** Whether the secret is readable in the relay's frames, as plain text or base64. */
async function relaySawSecret(chat: string): Promise<boolean> {
  const decoder = (part: unknown) =>
    typeof part === 'string' ? decodeUtf8(base64ToUint8Array(part)) : ''
  // The relay is shared by all the tests, so frames of other chats must be filtered out.
  const envelopes = (await relay.frames()).filter(
    (frame) => frame.chat === chat && frame.type === 'envelope',
  )
  // Without this, an empty list would make the search return false, and the encrypted cases would
  // pass with nothing examined.
  expect(envelopes.length).toBeGreaterThan(0)
  return envelopes.some(({ text }) => {
    const { e, p } = JSON.parse(text) as Record<string, unknown>
    // Any fragment counts as a leak, including Anna's name or the fox alone, which is also sent as
    // a reaction.
    return [text, decoder(e), decoder(p)].some((readable) => /Секрет|Анна|🦊/u.test(readable))
  })
}

// The relay can read an unencrypted channel, which proves that the search would find a leak.
test.each([
  ['group', 'basic', false],
  ['group', 'enhanced', false],
  ['direct', 'enhanced', false],
  ['channel', 'none', true],
] as const)(
  'delivers and verifies every event type in a %s with encryption "%s"',
  async (form, mode, isReadable) => {
    const [anna, boris] = await chatOfTwo(form, mode)
    for (const [from, to] of [
      [anna, boris],
      [boris, anna],
    ] as const)
      for (const event of await everyKind(from.person, to.person.did)) {
        const heard = await to.receive(await from.sendEvent(event))
        // An event's fields arrive split between metadata and content, so they are merged before
        // comparing. Extra fields on the received side are allowed.
        expect({ ...heard.metadata, ...heard.content }).toMatchObject(event)
        expect(heard.verdict, event.T).toMatchObject({ level: 'verified' })
        if (event.T === 'M')
          expect(toTimelineRow(heard)).toMatchObject({
            content: event.m,
            quote: event.q,
            senderAvatarId: from.person.did,
            encryptionLevel: mode,
          })
      }
    // Checked after both directions, so the search covers everything the two sent.
    expect(await relaySawSecret(anna.chatId)).toBe(isReadable)
  },
)

test("a third party with a direct chat's keys can read the metadata but not the content", async () => {
  const [anna, boris] = await chatOfTwo('direct', 'enhanced')
  const vera = await Person.named('vera')
  // Vera is handed the keys but is not one of the two people the chat was created with.
  await shareChatKeys(anna.person, vera, anna.chatId)
  const line = await ChatConnection.open(vera, anna.chatId, 'enhanced', relay.url)
  lines.push(line)

  const text = await anna.sendEvent(build.buildMessageEnvelope(anna.person.did, SECRET))
  // Boris reading the text shows that the message itself is sound, so Vera's null content below
  // comes from her position and not from a broken event.
  expect(toTimelineRow(await boris.receive(text))).toMatchObject({ content: SECRET })
  const heard = await line.receive(text)
  expect(heard.metadata).toMatchObject({ T: 'M', S: anna.person.did, tb: heard.transport.ts })
  expect(heard.content).toBeNull()
  // The message still gets a timeline row, marked as undecrypted, with no text.
  const message = { content: '', undecrypted: true, encryptionLevel: 'enhanced' }
  expect(toTimelineRow(heard)).toMatchObject(message)
})
