/*
 * Measures file transfer between two chat members over a relay, and the answer to one beacon, each
 * beside a plain counterpart that does the same basic work. The two members meet once, and later
 * measurements reuse their chat after emptying both chunk stores. Each fetch first sends a file
 * with new content, and takes its time only from the fetching half. The beacon measurement needs
 * no relay: it asks a single transfer object whose store is filled while the module loads.
 */
import { storedPool } from '@dev/relay/stored-pool'
import { sleep } from '@/base/sleep'
import { ChatService } from '@/chat/chat-service'
import { createChatState } from '@/chat/chat-state'
import { chunkSizeFor } from '@/files/chunks/layout'
import { BlobTransfer } from '@/files/transfer/blob-transfer'
import { BLOB_MIN_GAP_MS } from '@/files/transfer/pace'
import { KeyStore } from '@/keys/sealed/key-store'
import { ECDSA_SHA256 } from '@/protocol/crypto/ecdsa'
import { sha256Hex, utf8 } from '@/protocol/encoding'
import { WebSocketAdapter } from '@/relay/adapter'
import { PoolRouter } from '@/relay/router'
import { ChatDatabase } from '@/storage/database'
import { Outbox } from '@/storage/outbox'
import { invite, join } from '@test/support/chat/joining'
import { createClientKeys } from '@test/support/client-keys'
import { testPorts } from '@test/support/fakes/chat-ports'
import { makeIdentity } from '@test/support/identity'
import { bench } from '../bench'
import { bareFetch, bareSend } from '../support/bare-files'
import { timed } from '../support/timed'

const FILM_BYTES = 256 * 2 ** 20
const PHOTO_BYTES = 200_000
const BEACON_CHUNKS = 500

/** Returns a file with new content, since content that was sent before is not encrypted again. */
function randomFile(size: number): File {
  // Large blocks, because reading a Blob is slow if it has many small parts.
  const bytes = new Uint8Array(2 ** 21)
  // One getRandomValues call accepts at most 65,536 bytes, so the first 64 KiB of the 2 MiB block
  // are random and the rest stays zero. That is enough to make the content new.
  crypto.getRandomValues(bytes.subarray(0, 65_536))
  const block = new Blob([bytes])
  // The same block is repeated and the surplus cut off: 256 MiB takes 128 blocks exactly, while
  // 200,000 bytes take one block that is sliced down.
  const blocks = Array<Blob>(Math.ceil(size / block.size)).fill(block)
  return new File([new Blob(blocks).slice(0, size)], 'data.bin')
}

/**
 * Builds a whole client with its own database, so two members in one browser share no stored
 * state. The pool is added to the router before the connection that names it, and the file service
 * is awaited last, once the avatar is ready.
 */
async function member(name: string, relay: string) {
  const db = new ChatDatabase(`bench-${name}`)
  const store = new KeyStore()
  const avatar = await makeIdentity(db, name, store)
  const pool = await storedPool(relay)
  const router = new PoolRouter({}, { db })
  await router.initialize()
  await router.addPool(pool)
  // The callback is registered before connecting, otherwise the pool could become ready before
  // anyone listens and the wait below would never end.
  const isReady = new Promise((resolve) => router.onPoolReady(resolve))
  await router.connectToServer(relay, [pool.id])
  await isReady
  const service = new ChatService({
    db,
    adapter: new WebSocketAdapter(router),
    state: createChatState(),
    keys: createClientKeys(db, store),
    ports: testPorts(avatar),
    outbox: new Outbox(() => sessionStorage),
  })
  await service.keys.avatarKeys.loadFromDB(db, [avatar.id])
  await service.ensureReady(avatar.id)
  return { db, service, avatar, files: await service.whenFileService() }
}

/**
 * Anna creates the chat and Boris joins through her invitation. The members are created one after
 * the other, since each await in the array finishes before the next begins.
 */
async function meet(relay: string) {
  const [anna, boris] = [await member('anna', relay), await member('boris', relay)]
  const { chatId } = await anna.service.createChatWithGenesis({
    chatName: 'Films',
    chatType: 'group',
    encryptionMode: 'basic',
    inviteMode: 'open',
    poolSlug: 'dev',
    creatorAvatarId: anna.avatar.id,
  })
  await join(boris.service, boris.avatar, await invite(anna.service, anna.avatar, chatId))
  // Joining can return before Anna's database holds both introductions, so it is polled every 10
  // ms. There is no time limit here.
  while ((await anna.db.getActiveIntroductions(chatId)).length < 2) await sleep(10)
  return { anna, boris, chatId }
}

/**
 * Holds the promise and not its result, so calls that overlap share one meeting. A meeting that
 * fails stays here as well, and each later call then fails with the same error.
 */
let meeting: ReturnType<typeof meet> | undefined

/** Returns two members of one chat, with empty chunk stores. */
async function emptyChat(relay: string) {
  const chat = await (meeting ??= meet(relay))
  // A chunk left from an earlier measurement would not have to be fetched again. The chat and its
  // other records stay.
  for (const { db } of [chat.anna, chat.boris]) await db.fileBlobs.clear()
  return chat
}

/**
 * Sends and fetches without the file service. The sending is awaited first, and the figure
 * returned is the one from bareFetch.
 */
async function fetchBare(relay: string, size: number): Promise<number> {
  const { anna, boris } = await emptyChat(relay)
  const hashes = await bareSend(anna.db, randomFile(size), chunkSizeFor(size))
  return bareFetch(relay, anna.db, boris.db, hashes)
}

async function fetchOurs(relay: string, size: number): Promise<number> {
  const { anna, boris, chatId } = await emptyChat(relay)
  // The listener is in place before the file is sent, so a quick announcement is not missed. It
  // removes itself after the first file, so repeated runs do not pile up listeners.
  const announced = new Promise<void>((resolve) => {
    const stop = boris.files.onFileAdded(() => {
      stop()
      resolve()
    })
  })
  const fileId = await anna.files.sendFile(chatId, randomFile(size))
  await announced
  // The clock starts once Boris knows of the file, so neither the sending nor the announcement
  // counts.
  return timed(() => boris.files.ensureFile(fileId, chatId))
}

const holder = new ChatDatabase('bench-holder')
const need = Array.from({ length: BEACON_CHUNKS }, (_, index) => sha256Hex(`${index}`))
// The keys are hashes of the numbers 0 to 499 and not of the stored bytes, which gives 500
// distinct entries of 256 KiB, 125 MiB together. This happens while the module loads, outside the
// measurements.
for (const hash of need) await holder.fileChunks.put(hash, new Uint8Array(256 * 1024))
const curve = { name: 'ECDSA', namedCurve: 'P-256' }
const { privateKey } = await crypto.subtle.generateKey(curve, false, ['sign'])
/**
 * Both sides of the beacon measurement sign one frame with this key, so the cost of a signature is
 * in both figures.
 */
const signFrame = (frame: object) =>
  crypto.subtle.sign(ECDSA_SHA256, privateKey, utf8(JSON.stringify(frame)))

/**
 * Resolves when the first frame that the transfer sends has been signed. Nothing leaves the page,
 * and frames after the first change nothing, because a promise settles once.
 */
function answerBeacon(): Promise<void> {
  return new Promise((answered) => {
    // Each run gets a new transfer with its own lock scope, apart from earlier ones that may still
    // wait on a waitForRoom promise that never settles.
    const transfer = new BlobTransfer({
      myDid: 'did:holder',
      chatId: 'chat',
      lockScope: crypto.randomUUID(),
      blobStore: holder.fileChunks,
      sendFn: (frame) => signFrame(frame).then(() => answered()),
      // Only the answer is measured, not the chunks that would follow it.
      waitForRoom: () => new Promise(() => {}),
    })
    // The holder's share is the first 16 of the 500 needed chunks, as many as the bare version
    // puts into its claim.
    const shares = [{ holder: { did: 'did:holder' }, first: 0, count: 16 }]
    const sender = { did: 'did:asker' }
    // Not awaited, because handling may hang in waitForRoom for good. The outcome arrives through
    // sendFn instead.
    void transfer.handleFrame({ kind: 'beacon', sender, fileId: 'film', need, shares })
  })
}

export default bench({
  in: 'chromium',
  measures: [
    {
      name: `answering a beacon that lists ${BEACON_CHUNKS} held chunks`,
      atMost: 2,
      async bare() {
        // Looks up all 500 keys in the primary index, and does not load the blobs behind them.
        const held = await holder.fileBlobs.where(':id').anyOf(need).primaryKeys()
        await signFrame({ claim: held.slice(0, 16) })
      },
      ours: answerBeacon,
    },
    {
      name: 'fetching 200 KB, from its announcement until it is checked',
      atMost: 1.5,
      // The minimum gap is added as a number and not waited for.
      bare: async (relay) => BLOB_MIN_GAP_MS + (await fetchBare(relay, PHOTO_BYTES)),
      ours: (relay) => fetchOurs(relay, PHOTO_BYTES),
    },
    {
      name: 'sending 256 MiB, until its announcement is logged',
      atMost: 1.3,
      async bare(relay) {
        const { anna } = await emptyChat(relay)
        // The file is made before the clock starts, so filling and joining its blocks is not
        // counted as sending.
        const file = randomFile(FILM_BYTES)
        return timed(() => bareSend(anna.db, file, chunkSizeFor(FILM_BYTES)))
      },
      async ours(relay) {
        const { anna, chatId } = await emptyChat(relay)
        const file = randomFile(FILM_BYTES)
        return timed(() => anna.files.sendFile(chatId, file))
      },
    },
    {
      name: 'fetching 256 MiB from one holder, until it is checked',
      atMost: 1.5,
      bare: (relay) => fetchBare(relay, FILM_BYTES),
      ours: (relay) => fetchOurs(relay, FILM_BYTES),
    },
  ],
})
