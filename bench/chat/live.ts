/*
 * Measures two costs of the chat service: receiving encrypted live messages, and initializing with
 * many chats. For the first, Anna's service sends real messages to groups that Boris has joined,
 * and the envelopes caught at her socket are later fed to his service. `forgotten` removes the
 * results of an earlier run from Boris's side before each side starts its clock. The second uses a
 * separate database filled directly with rows.
 */
import { ECDSA_SHA256, getCachedVerifyKey } from '@/protocol/crypto/ecdsa'
import { base64ToUint8Array, utf8 } from '@/protocol/encoding'
import { ChatDatabase } from '@/storage/database'
import { newChatRow } from '@/storage/new-chat-row'
import { seatIdOf } from '@/storage/user/identities'
import { makeIdentity } from '@test/support/identity'
import { invite, join } from '@test/support/chat/joining'
import { bench } from '../bench'
import { createGroup, offlineMember, offlineService } from '../support/offline-member'

const MESSAGES = 1000
const GROUPS = 50
const { subtle } = crypto

const [anna, boris] = [await offlineMember('anna'), await offlineMember('boris')]
const groups: string[] = []
for (let at = 0; at < GROUPS; at++) {
  const chatId = await createGroup(anna, `Group ${at}`)
  await join(boris.service, boris.avatar, await invite(anna.service, anna.avatar, chatId))
  groups.push(chatId)
}
// Drops what was sent while creating groups and inviting, so that `envelopes` holds only what the
// message loop below sends.
anna.socket.sent = []
// Messages go round the groups in turn, so neighbours belong to different groups and each group
// gets 20.
for (let at = 0; at < MESSAGES; at++)
  await anna.service.sendMessage(`Чай в пять? ${at}`, groups[at % GROUPS]!)
const envelopes = anna.socket.sent
const ids = envelopes.map(({ id }) => id)

/**
 * Clears the log rows, the timeline rows and the lists in memory together. If one of them
 * remained, a repeated run would not start from the same state as the first. The returned time is
 * taken after the deletions.
 */
async function forgotten(): Promise<number> {
  const { db, service } = boris
  await db.rawEvents.bulkDelete(ids)
  await db.messagesView.bulkDelete(ids)
  service.state.messageListRegistry.clear()
  return performance.now()
}

const annasKey = await getCachedVerifyKey(
  (await anna.service.keys.hotKeys.publicKey(anna.avatar.id))!,
)
/**
 * The baseline ignores the outcome of the check, so the signature only needs the right length: two
 * halves of 32 bytes for P-256.
 */
const signature = new Uint8Array(64)
const aes = await subtle.generateKey({ name: 'AES-GCM', length: 256 }, false, [
  'encrypt',
  'decrypt',
])
const iv = new Uint8Array(12)
/**
 * Encrypting both parts of a real envelope again gives the baseline ciphertexts of realistic size
 * under a key that it holds.
 */
const boxes = await Promise.all(
  [envelopes[0]!.e, envelopes[0]!.p!].map((part) =>
    subtle.encrypt({ name: 'AES-GCM', iv }, aes, base64ToUint8Array(part)),
  ),
)

// Fixture: a user who is a member of a thousand chats.
const CHATS = 1000
const crowded = new ChatDatabase('bench-crowded')
const vera = await makeIdentity(crowded, 'vera')
const chatIds = Array.from({ length: CHATS }, (_, at) => `dev:chat:${at}`)
await crowded.chats.bulkPut(
  chatIds.map((id) => newChatRow(id, { name: id, participantAvatarId: vera.id })),
)
// Makes 4,000 seats, of which 1,000 are Vera's and match the baseline's query.
await crowded.chatIntroductions.bulkPut(
  chatIds.flatMap((chatId) =>
    [vera.did, 'did:1', 'did:2', 'did:3'].map((did) => ({
      id: seatIdOf(chatId, did, 0),
      chatId,
      avatarId: did,
      avatarDid: did,
      hotPublicKey: 'key',
      isActive: true,
      introducedAt: new Date(),
    })),
  ),
)

/** Baseline write: stores a message's log row and timeline row with raw IndexedDB. */
const write = (raw: object, row: object) =>
  new Promise<void>((resolve, reject) => {
    const transaction = boris.db.backendDB().transaction(['rawEvents', 'messagesView'], 'readwrite')
    transaction.objectStore('rawEvents').put(raw)
    transaction.objectStore('messagesView').put(row)
    // Resolves when the transaction completes, not when a single `put` succeeds, so both rows are
    // stored before the baseline moves on.
    transaction.oncomplete = () => resolve()
    transaction.onerror = () => reject(transaction.error)
  })

export default bench({
  in: 'chromium',
  measures: [
    {
      name: `${MESSAGES} live messages in ${GROUPS} encrypted groups`,
      atMost: 4,
      async bare() {
        // One stored message from Anna's database serves as a template; each write below replaces
        // its id, so 1,000 separate rows are made.
        const [raw, row] = await Promise.all([
          anna.db.rawEvents.get(ids[0]!),
          anna.db.messagesView.get(ids[0]!),
        ])
        const start = await forgotten()
        for (const id of ids) {
          for (const box of boxes) await subtle.decrypt({ name: 'AES-GCM', iv }, aes, box)
          await subtle.verify(ECDSA_SHA256, annasKey, signature, utf8('x'.repeat(500)))
          await write({ ...raw, id }, { ...row, id })
        }
        return performance.now() - start
      },
      async ours() {
        const start = await forgotten()
        // All envelopes are handed over at once, without waiting for one to finish before giving
        // the next.
        await Promise.all(envelopes.map((each) => boris.service.ingestTransport(each, 'live')))
        const taken = performance.now() - start
        const stored = await boris.db.messagesView.bulkGet(ids)
        // `bulkGet` returns undefined for an id that isn't stored, so this catches both a missing
        // row and one without text. It runs after the clock has stopped.
        if (stored.some((row) => !row?.content)) throw new Error('A message is missing')
        return taken
      },
    },
    {
      name: `initialize with ${CHATS} chats`,
      atMost: 3,
      async bare() {
        await Promise.all([
          crowded.chats.toArray(),
          crowded.chatIntroductions.where({ avatarDid: vera.did }).toArray(),
        ])
      },
      async ours() {
        // A new service for each run, built before the clock starts, so that only `initialize` is
        // timed.
        const { service } = offlineService(crowded, vera)
        const start = performance.now()
        await service.initialize()
        return performance.now() - start
      },
    },
  ],
})
