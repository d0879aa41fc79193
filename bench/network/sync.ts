/*
 * Measures the sync of one chat with 50,000 messages in a real IndexedDB: announcing it in full,
 * after a new message and for recent days only, the size of an announce, and the answer to a
 * request. Loading fills the database and prepares two coordinators that live through the runs:
 * `seen`, which has announced once and so has its caches filled, and `serving`, which encrypts
 * what it sends. The other measures open a new coordinator with empty caches. The bare sides read
 * the same database directly.
 */
import { computeChunkId } from '@/protocol/time'
import { ChatDatabase } from '@/storage/database'
import type { ChatRow, RawEventRow } from '@/storage/schema'
import { SyncCoordinator } from '@/sync/coordinator'
import { firstRecentDay } from '@/sync/exchange/announcing'
import type { ChunkRequest, SyncFrame } from '@/sync/wire/frames'
import { computeMerkleRoot } from '@/sync/chunks/chunks'
import { createSyncStorageAdapter } from '@/sync/storage/storage-adapter'
import { spanOfDays } from '@/sync/storage/sync-storage'
import { bench } from '../bench'
import { timed } from '../support/timed'

const CHAT = 'dev:tea:2NEpo7TZRRrL'
const DAYS = 500
const A_DAY = 100
const DAY_MS = 24 * 3600 * 1000
/**
 * Days are 24-hour steps from the time of loading, not from midnight.
 */
const START = Date.now() - DAYS * DAY_MS

const db = new ChatDatabase('bench-sync')
const storage = createSyncStorageAdapter(db)

let made = 0
function message(at: number): RawEventRow {
  // The counter is padded to 15 digits, so ids have equal length and sort in the order they were
  // made: `message000000000000001` is the first.
  const id = `message${String(++made).padStart(15, '0')}`
  const wallClockTime = new Date(at)
  return {
    id,
    chatId: CHAT,
    streamType: 'messages',
    envelopeType: 'M',
    timestamp: at * 1000,
    wallClockTime,
    envelope: JSON.stringify({ v: 3, id, c: CHAT, ts: at * 1000, e: 'x'.repeat(600) }),
    chunkId: computeChunkId(CHAT, 'messages', wallClockTime),
    materialized: true,
    syncedAt: wallClockTime,
  }
}

// The chat row is written after the messages, so its presence means that the filling was finished.
// A broken-off one is done again.
if (!(await db.chats.get(CHAT))) {
  for (let day = 0; day < DAYS; day++) {
    const start = START + day * DAY_MS
    // Messages are a minute apart, so the 100 of a day span 99 minutes.
    await db.saveRawEventsTracked(
      Array.from({ length: A_DAY }, (_, at) => message(start + at * 60_000)),
    )
  }
  const classFields = { type: 'group', encryptionMode: 'none', inviteMode: 'open' } as const
  await db.chats.put({ id: CHAT, ...classFields } as Partial<ChatRow> as ChatRow)
}

const seal = async (text: string): Promise<void> => {
  const { subtle } = crypto
  // A new key for each call makes the constant IV below permissible, as AES-GCM must not see an IV
  // twice with one key. The result is dropped; only the work matters.
  const key = await subtle.generateKey({ name: 'AES-GCM', length: 256 }, false, ['encrypt'])
  await subtle.encrypt(
    { name: 'AES-GCM', iv: new Uint8Array(12) },
    key,
    new TextEncoder().encode(text),
  )
}

/** Creates a sync coordinator with empty caches, as after a page load. */
const opened = (send: (frame: string) => Promise<void> = async () => {}) =>
  new SyncCoordinator({
    storage,
    currentDid: () => 'did:anna',
    instanceId: 'phone',
    // The frame is serialized even if `send` ignores it, so announcing includes that cost.
    sendEnvelope: (frame: SyncFrame) => send(JSON.stringify(frame)),
  })

/** Baseline read: fetches the chat's event ids from a raw IndexedDB index. */
const idsInIndex = () =>
  new Promise<IDBValidKey[]>((resolve, reject) => {
    const log = db.backendDB().transaction('rawEvents').objectStore('rawEvents')
    const first = [CHAT, 'messages', new Date(0)]
    // Fixing the first two parts of the compound key limits the range to this chat's messages. The
    // upper end is the current time, so messages added by earlier runs are included.
    const range = IDBKeyRange.bound(first, [CHAT, 'messages', new Date()])
    const request = log.index('[chatId+streamType+wallClockTime]').getAllKeys(range)
    request.onsuccess = () => resolve(request.result)
    request.onerror = () => reject(request.error)
  })

/**
 * Takes day 10 to day 39 of the history: 30 days of 100 messages make the 3,000 events.
 */
const asked = Array.from({ length: 30 }, (_, day) => new Date(START + (day + 10) * DAY_MS))
const need = asked.map((day) => `messages:${day.toISOString().slice(0, 10)}:0`)
let askers = 0
/** Builds a request from a new DID each time, because repeated requests are rate-limited. */
const request = (): ChunkRequest => ({
  T: 'CRQ',
  S: `did:${++askers}`,
  D: 'phone',
  rid: 'r',
  need,
  mt: 'tag',
})

const seen = opened()
// Fills the caches before any run. Without this, the first announce after a new message would pay
// for the whole chat.
await seen.broadcastAnnounce(CHAT)
const serving = opened(seal)

export default bench({
  in: 'chromium',
  measures: [
    {
      name: 'announcing a chat of 50,000 messages on 500 days',
      atMost: 2,
      bare: () => timed(idsInIndex),
      ours: () => timed(() => opened().broadcastAnnounce(CHAT)),
    },
    {
      name: 'announcing it again after one new message',
      atMost: 0.5,
      bare: () => timed(idsInIndex),
      async ours() {
        // Saved before the clock starts. The chat grows by one message per run.
        await db.saveRawEvent(message(Date.now()))
        return timed(() => seen.broadcastAnnounce(CHAT))
      },
    },
    {
      name: 'announcing its recent days, as to a member who comes back',
      atMost: 50,
      ours: () => timed(() => opened().broadcastAnnounce(CHAT, firstRecentDay())),
    },
    {
      name: 'the length of that announce',
      atMost: 64,
      unit: 'KB',
      async ours() {
        // Adds up the characters of all frames sent; the division by 1000 below turns them into
        // the unit of the limit.
        let length = 0
        const told = opened(async (frame) => void (length += frame.length))
        await told.broadcastAnnounce(CHAT, firstRecentDay())
        return length / 1000
      },
    },
    {
      name: 'answering a request for 3,000 events',
      atMost: 1.5,
      async bare() {
        const chunks = []
        for (const day of asked) {
          const { from, to } = spanOfDays(day.toISOString().slice(0, 10))
          const rows = await db.rawEvents
            .where('[chatId+streamType+wallClockTime]')
            .between([CHAT, 'messages', from], [CHAT, 'messages', to], true, true)
            .toArray()
          // Also computes a Merkle root per day, so that the baseline does more than read rows.
          chunks.push({ rows, root: await computeMerkleRoot(rows) })
        }
        await seal(JSON.stringify(chunks))
      },
      // The request is made inside the timed function, but its cost is small beside reading 3,000
      // events.
      ours: () => timed(() => serving.handleSyncEnvelope(CHAT, request())),
    },
  ],
})
