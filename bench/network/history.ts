/*
 * Measures how fast 10,000 messages of a group chat go from sync responses into stored rows. The
 * setup writes and seals all messages with a real service, turns them into log rows and packs
 * these into responses as another member would send them. Each run first deletes the rows, then
 * feeds the responses to the service. The baseline takes the same log rows and does the matching
 * writes, decryptions, hashes and signature checks with bare browser calls.
 */
import { toReceivedEventRow } from '@/chat/receive/event-log'
import { splitIntoBatches, SYNC_SLICE_SIZE } from '@/chat/receive/slices'
import { ChatService } from '@/chat/chat-service'
import { createChatState } from '@/chat/chat-state'
import { KeyStore } from '@/keys/sealed/key-store'
import { buildMessageEnvelope } from '@/protocol/events/builders'
import { ECDSA_SHA256, getCachedVerifyKey } from '@/protocol/crypto/ecdsa'
import { base64ToUint8Array, opaqueId, utf8 } from '@/protocol/encoding'
import { nowMicroseconds } from '@/protocol/time'
import { WebSocketAdapter } from '@/relay/adapter'
import { PoolRouter } from '@/relay/router'
import { ChatDatabase } from '@/storage/database'
import { Outbox } from '@/storage/outbox'
import { getUTCDateString } from '@/sync/chunks/chunks'
import { withChunkHashes, toSyncEvent } from '@/sync/wire/wire-chunks'
import { createClientKeys } from '@test/support/client-keys'
import { makeIdentity } from '@test/support/identity'
import { testPorts } from '@test/support/fakes/chat-ports'
import { bench } from '../bench'

const MESSAGES = 10_000
/** Number of events in one sync response. */
const ANSWER = 3000
const { subtle } = crypto

const db = new ChatDatabase('bench-history')
const store = new KeyStore()
const avatar = await makeIdentity(db, 'anna', store)
const service = new ChatService({
  db,
  adapter: new WebSocketAdapter(new PoolRouter({}, { db })),
  state: createChatState(),
  keys: createClientKeys(db, store),
  ports: testPorts(avatar),
  outbox: new Outbox(() => sessionStorage),
})
await service.keys.avatarKeys.loadFromDB(db, [avatar.id])
await service.ensureReady(avatar.id)
const { chatId } = await service.createChatWithGenesis({
  chatName: 'Tea',
  chatType: 'group',
  encryptionMode: 'basic',
  inviteMode: 'open',
  creatorAvatarId: avatar.id,
})

const events = Array.from({ length: MESSAGES }, (_, at) => ({
  event: buildMessageEnvelope(avatar.did, `Чай в пять? ${at}`),
  id: opaqueId(),
  ts: nowMicroseconds(),
}))
const log = await Promise.all(
  events.map(async ({ event, id, ts }) =>
    toReceivedEventRow(await service.sealOwnTransport(event, chatId, id, ts), event),
  ),
)
const ids = log.map(({ id }) => id)

/** The sync responses that another member's device would send. */
const answers = await Promise.all(
  splitIntoBatches(log, ANSWER).map(async (rows) => {
    // The first row gives the chunk its id, stream and date. Its sequence is 0 and it has no
    // previous hash, so each response stands alone: three of 3,000 events and one of 1,000.
    const { streamType, wallClockTime, chunkId: id } = rows[0]!
    const place = { id, streamType, date: getUTCDateString(wallClockTime), seq: 0 }
    const events = rows.map(toSyncEvent)
    const chunk = await withChunkHashes({ ...place, events, previousChunkHash: null })
    return { T: 'CRS', S: 'did:boris', D: 'phone', chunks: [chunk] }
  }),
)

/**
 * Removes the messages from the log, the view and the chunk cache, so that the next sync meets
 * them as new. The time is read last, which keeps the deleting out of the measurement.
 */
async function forgotten(): Promise<number> {
  await db.rawEvents.bulkDelete(ids)
  await db.messagesView.bulkDelete(ids)
  await db.chunkCache.clear()
  return performance.now()
}

const key = await getCachedVerifyKey((await service.keys.hotKeys.publicKey(avatar.id))!)
const signature = new Uint8Array(64)
const signedText = utf8('x'.repeat(500))
const usages = ['encrypt', 'decrypt'] as const
const aes = await subtle.generateKey({ name: 'AES-GCM', length: 256 }, false, usages)
const sealing = { name: 'AES-GCM', iv: new Uint8Array(12) }
/**
 * Takes the two encoded parts of a real message, so that the baseline decrypts boxes of a
 * realistic size. They are encrypted once more under a key of its own.
 */
const { e, p } = JSON.parse(log[0]!.envelope) as { e: string; p: string }
const boxes = await Promise.all(
  [e, p].map((part) => subtle.encrypt(sealing, aes, base64ToUint8Array(part))),
)

/** Baseline write: stores rows in one raw IndexedDB transaction. */
const write = (table: 'rawEvents' | 'messagesView', rows: readonly object[]) =>
  new Promise<void>((resolve, reject) => {
    const transaction = db.backendDB().transaction(table, 'readwrite')
    for (const row of rows) transaction.objectStore(table).put(row)
    // Waits for the whole transaction and not for single puts, so the time includes the commit.
    transaction.oncomplete = () => resolve()
    transaction.onerror = () => reject(transaction.error)
  })

async function checkOne(): Promise<void> {
  const [, content] = await Promise.all(boxes.map((box) => subtle.decrypt(sealing, aes, box)))
  await subtle.digest('SHA-256', content!)
  // The outcome is not read. Only the cost of checking counts here, so the signature need not fit
  // the text.
  await subtle.verify(ECDSA_SHA256, key, signature, signedText)
}

export default bench({
  in: 'chromium',
  measures: [
    {
      name: `syncing ${MESSAGES} messages of a basic chat, from the responses to the stored rows`,
      atMost: 2,
      async bare() {
        // Built once, before the clock starts. Each stored row is a copy that differs only in `id`
        // and `pos`.
        const shown = db.messageToView({
          id: '',
          chatId,
          senderAvatarId: avatar.did,
          type: 'text',
          content: 'Чай в пять? 1234',
          createdAt: new Date(),
          ts: nowMicroseconds(),
          status: 'sent',
        })
        const start = await forgotten()
        // Each slice takes three transactions: the log rows marked as pending, the view rows after
        // the checks, and the log rows again without the mark, which replace the first ones under
        // the same keys.
        for (const rows of splitIntoBatches(log, SYNC_SLICE_SIZE)) {
          await write(
            'rawEvents',
            rows.map((row) => ({ ...row, pending: 1 })),
          )
          await Promise.all(rows.map(checkOne))
          await write(
            'messagesView',
            rows.map(({ id, timestamp: pos }) => ({ ...shown, id, pos })),
          )
          await write('rawEvents', rows)
        }
        return performance.now() - start
      },
      async ours() {
        const start = await forgotten()
        for (const answer of answers) await service.sync!.handleSyncEnvelope(chatId, answer)
        // Read before the check below, so that looking up 10,000 rows is not counted.
        const taken = performance.now() - start
        const stored = await db.messagesView.bulkGet(ids)
        // `bulkGet` returns undefined for a missing key, so this catches lost rows as well as rows
        // without content.
        if (stored.some((row) => !row?.content)) throw new Error('A message is missing')
        return taken
      },
    },
  ],
})
