/*
 * Fills the database with sticker packs and three chats, then times the app's picker and timeline
 * against plainer ways of drawing. The setup runs once, at import, and its order matters: services
 * and ports first, then encrypted pictures, then the rows that point at them, and last the
 * timelines and the picker's mount point. The two opening measures compare with rows read through
 * a second Dexie handle, decrypted and shown as ordinary images. The animation measure compares
 * how long the main thread is busy instead of how soon something is drawn.
 */
import { Dexie } from 'dexie'
import lottie from 'lottie-web/build/player/lottie_light'
import { createApp, h, shallowRef } from 'vue'
import { sleep } from '@/base/sleep'
import { decryptChunk, encryptFileChunks, exportFileKey } from '@/files/chunks/cipher'
import { filePorts } from '@/files/ports'
import { createCanvas } from '@/platform/canvas'
import { base64ToUint8Array, uint8ArrayToBase64 } from '@/protocol/encoding'
import type { StickerDefinition } from '@/protocol/events/sticker-packs'
import { writePackInvite } from '@/protocol/events/sticker-packs'
import type { MessageView } from '@/protocol/types'
import { initStickerPackService } from '@/stickers/current-service'
import { db } from '@/storage/database'
import { newChatRow } from '@/storage/new-chat-row'
import type { CollectionValue, FileMetadataRow, StickerPackRow } from '@/storage/schema'
import { fileStorePorts } from '@/stores/files/ports'
import StickerPicker from '@/views/stickers/picker/StickerPicker.vue'
import { openTimelines } from '@test/support/chat/timelines'
import { fileRow } from '@test/support/files/file-row'
import { makeIdentity } from '@test/support/identity'
import { bench } from '../bench'
import { nextFrame, untilDrawn } from '../support/frame-timing'
import { offlineService } from '../support/offline-member'

const PACKS = 50
const PACK_SIZE = 50
/**
 * Sets both how many files the baseline draws and how many pictures the picker must show before
 * its clock stops, so the two sides stay comparable.
 */
const TILES_IN_VIEW = 16
const ANIMATED = 200
/**
 * This lies 60,000 seconds in the past. Messages are spaced one second apart, so even the last of
 * 200 is still older than the present.
 */
const START = Date.now() - 60_000_000
const chatNamed = (slug: string) => `dev:${slug}:2NEpo7TZRRrL`
const [STICKERS, MOVING, EMPTY] = ['stickers', 'moving', 'empty'].map(chatNamed)
const range = (count: number) => Array.from({ length: count }, (_, at) => at)

const me = await makeIdentity(db, 'Anna')
const { service } = offlineService(db, me)
await service.keys.avatarKeys.loadFromDB(db, [me.id])
await service.ensureReady(me.id)
const { whenFileService, whenMediaPreloader } = service
// The timelines and the picker are created further down, after these ports and the sticker service
// are filled in.
fileStorePorts.fill({ whenFileService, whenMediaPreloader })
filePorts.fill({ fileService: () => service.fileService })
initStickerPackService(await service.stickersReady.when())

// ── Content ──

interface Stored {
  body: Pick<FileMetadataRow, 'chunks' | 'chunkSize' | 'ek' | 'iv' | 'hash' | 'size'>
  thumb: string
}

/**
 * Encrypts the content, writes each chunk to `fileChunks` under its hash, and returns the fields
 * with which a metadata row can find and decrypt it. Many rows can share one result, because
 * nothing in it names a chat or a file.
 */
async function store(content: Blob, thumb: string): Promise<Stored> {
  // Chunks are 1,048,576 bytes. Contents must fit in one of them, because `fileOf` reports a
  // single downloaded chunk and `drawBare` decrypts only the first.
  const chunkSize = 2 ** 20
  const { key, baseIv, chunkHashes, rootHash } = await encryptFileChunks(
    content,
    chunkSize,
    (hash, bytes) => db.fileChunks.put(hash, bytes.slice(), 'bench'),
  )
  // Both values are base64 text, which `drawBare` turns back into bytes before it imports the key.
  const secrets = { ek: await exportFileKey(key), iv: uint8ArrayToBase64(baseIv) }
  const body = { chunks: chunkHashes, hash: rootHash, size: content.size, chunkSize, ...secrets }
  return { body, thumb }
}

/**
 * Random places and hues make the pictures differ from each other, so each one is stored as a
 * chunk of its own. The thumbnail is scaled down from the same canvas and therefore matches its
 * picture.
 */
async function drawSticker(): Promise<Stored> {
  const context = createCanvas(512, 512)
  for (let patch = 0; patch < 200; patch++) {
    context.fillStyle = `hsl(${Math.random() * 360} 50% 50%)`
    context.fillRect(Math.random() * 512, Math.random() * 512, 60, 60)
  }
  const small = createCanvas(64, 64)
  small.drawImage(context.canvas, 0, 0, 64, 64)
  // `toBlob` answers through a callback, so it is wrapped in a promise. It can hand over null when
  // encoding fails, which the `!` below rules out for the type checker only.
  const content = await new Promise<Blob | null>((done) =>
    context.canvas.toBlob(done, 'image/webp', 0.85),
  )
  // A data URL has its base64 after the comma, and `thumb` holds just that part, without the
  // prefix.
  return store(content!, small.canvas.toDataURL('image/webp', 0.8).split(',')[1]!)
}

/**
 * Lottie wraps each property in an object, where `a: 0` marks a constant value and `a: 1`, as in
 * `turn`, marks a list of keyframes.
 */
const still = (k: unknown) => ({ a: 0, k })
/**
 * Turns a layer once around in 180 frames. A start of 24 ends at 384 degrees, which is the same
 * angle, so the animation loops without a jump.
 */
const turn = (from: number) => {
  // These handles flatten the curve at both ends, so the turn starts and stops slowly. The last
  // keyframe needs none, because nothing follows it.
  const ease = { i: { x: [0.5], y: [1] }, o: { x: [0.5], y: [0] } }
  return {
    a: 1,
    k: [
      { t: 0, s: [from], ...ease },
      { t: 180, s: [from + 360] },
    ],
  }
}
/**
 * At 60 frames per second, 180 frames last three seconds, which is also the period that `busyTime`
 * observes. A measurement thus covers about one full turn, with its slow and fast parts.
 */
const time = { ip: 0, op: 180 }
const place = { o: still(100), p: still([256, 256, 0]), s: still([100, 100, 100]) }
/**
 * Rotation and opacity are absent here and are added where the group is built.
 */
const origin = { ty: 'tr', p: still([0, 0]), a: still([0, 0]), s: still([100, 100]) }

/** An animation of thirty shapes that turn, which is usual for a sticker. */
const animation = {
  ...time,
  v: '5.7.0',
  fr: 60,
  w: 512,
  h: 512,
  layers: range(30).map((ind) => {
    const square = { ty: 'rc', p: still([0, 0]), s: still([40, 40]), r: still(8) }
    const fill = { ty: 'fl', c: still([ind / 30, 0.5, 0.8, 1]), o: still(100) }
    // The transform stands last in the group, after the shape and the fill that it applies to.
    const it = [square, fill, { ...origin, r: still(0), o: still(100) }]
    // The anchor pushes each square away from the centre and the rotation makes it circle there.
    // Layer 29 has an anchor of 232 and starts at 348 degrees; its corners reach about 253 pixels
    // out, just inside the 256 that the canvas allows.
    const ks = { ...place, a: still([ind * 8, 0, 0]), r: turn(ind * 12) }
    return { ...time, ty: 4, ind, st: 0, ks, shapes: [{ ty: 'gr', it }] }
  }),
}

/**
 * The packs share these fifty pictures. That gives 2,500 file rows but only fifty encrypted
 * contents, which keeps the setup short.
 */
const pictures = await Promise.all(range(PACK_SIZE).map(drawSticker))
const moving = await store(
  new Blob([JSON.stringify(animation)], { type: 'application/json' }),
  pictures[0]!.thumb,
)

/**
 * Builds the metadata row for a stored content. The row is marked as fully downloaded, since
 * `store` has already put the chunk in the database.
 */
const fileOf = (chatId: string, id: string, { body, thumb }: Stored, mime: string) =>
  fileRow({
    id,
    chatId,
    senderDid: 'did:boris',
    name: id,
    mime,
    ...body,
    thumb,
    width: 512,
    height: 512,
    downloadStatus: 'complete',
    downloadedChunks: 1,
  })
const packs = range(PACKS).map((at): StickerPackRow => {
  const packChatId = chatNamed(`pack-${at}`)
  const stickers = pictures.map(({ body, thumb }, index): StickerDefinition => {
    // Sticker ids such as `stk-3` recur in each pack, so the file id also contains the pack's chat
    // to stay unique among all packs.
    const [id, fileId] = [`stk-${index}`, `${packChatId} ${index}`]
    return { id, fileId, thumb, w: 512, h: 512, format: 'webp', ...body }
  })
  // Packs are installed one millisecond apart, so no two share a time and sorting by it gives a
  // definite order.
  const [installedAt, icon] = [new Date(START + at), pictures[0]!.thumb]
  const about = { packChatId, name: `Pack ${at}`, icon, creatorDid: 'did:boris' }
  return { ...about, stickers, installedAt, updatedAt: installedAt }
})
// Each sticker gets a file row and a collection value under the same id. The picker's baseline
// depends on this link: it finds the values of a pack and uses their keys to fetch the files.
for (const { packChatId, stickers } of packs) {
  await db.fileMetadata.bulkPut(
    stickers.map(({ fileId }, at) => fileOf(packChatId, fileId, pictures[at]!, 'image/webp')),
  )
  await db.collectionValues.bulkPut(
    stickers.map(({ fileId }, at): CollectionValue => {
      // These three fields form the compound key `[chatId+owner+name]` that the baseline queries.
      // Inside this callback, `place` and `origin` hide the animation constants of the same names.
      const place = { chatId: packChatId, owner: 'did:boris', name: 'stickers' }
      const record = { pointer: { y: 'file', i: fileId }, state: { or: at } }
      const origin = { ts: START, author: 'did:boris', recordId: fileId }
      return { id: fileId, ...place, key: fileId, ...record, ...origin }
    }),
  )
}
await db.stickerPacks.bulkPut(packs)

/** A message carries its whole pack, which makes it about as large as a photo's thumbnail. */
const pi = writePackInvite({
  chatId: packs[0]!.packChatId,
  key: 'key',
  pool: 'dev',
  poolKey: 'key',
  content: packs[0]!,
})
/**
 * `createdAt` counts milliseconds and `ts` microseconds, hence the second factor of a thousand.
 * Message 5 is 5,000 milliseconds after START in the one and 5,000,000 microseconds in the other.
 * The single file reference becomes the id of the file row written below.
 */
const stickerMessage = (chatId: string, at: number, format: string): MessageView => ({
  id: `${chatId} ${at}`,
  chatId,
  senderAvatarId: 'did:boris',
  senderName: 'Boris',
  type: 'sticker',
  content: '',
  fileRefs: [`${chatId} file ${at}`],
  status: 'sent',
  createdAt: new Date(START + at * 1e3),
  ts: (START + at * 1e3) * 1e3,
  stickerMeta: {
    pk: packs[0]!.packChatId,
    sk: `stk-${at}`,
    format,
    pi,
  },
})
// The picture chat must not have more messages than PACK_SIZE, because message `at` takes picture
// `at`. The chat without messages is where the timeline rests between runs.
for (const [chatId, count, format] of [
  [STICKERS!, 20, 'webp'],
  [MOVING!, ANIMATED, 'lottie'],
  [EMPTY!, 0, ''],
] as const) {
  await db.chats.put(newChatRow(chatId, { name: chatId, createdAt: new Date(START) }))
  const messages = range(count).map((at) => stickerMessage(chatId, at, format))
  await db.messagesView.bulkPut(messages)
  // The 200 moving stickers have a file row each, but all of these rows refer to the one stored
  // animation.
  await db.fileMetadata.bulkPut(
    messages.map(({ fileRefs }, at) => {
      const isMoving = format === 'lottie'
      const mime = isMoving ? 'application/json' : 'image/webp'
      return fileOf(chatId, fileRefs![0]!, isMoving ? moving : pictures[at]!, mime)
    }),
  )
  // The chat without messages has no last one, so its cursor is left alone.
  const last = messages.at(-1)
  if (last) await db.advanceReadCursor(chatId, me.did!, last.ts!, last.id)
}

// ── Measuring ──

document.hasFocus = () => true
const timelines = await openTimelines({ db, me, width: 800, height: 700 })
const isPickerOpen = shallowRef(false)
const pickerRoom = document.body.appendChild(document.createElement('div'))
// This size decides how many tiles are visible, so a change here means that TILES_IN_VIEW must be
// counted again.
pickerRoom.style.cssText = 'position: fixed; inset: 0 auto auto 0; width: 400px; height: 480px'
// The app stays mounted and the flag alone adds or removes the picker, so creating the app is not
// part of the measured time.
createApp(() => isPickerOpen.value && h(StickerPicker)).mount(pickerRoom)

/** The same tables opened with plain Dexie, for the baselines. */
const plain = await new Dexie(db.name, { cache: 'disabled' }).open()

export default bench({
  in: 'chromium',
  measures: [
    {
      name: `opening the picker with ${PACKS} packs of ${PACK_SIZE} until the tiles in view are drawn`,
      atMost: 1.5,
      // Follows the links from packs to collection values to file rows. It reads the rows of all
      // 2,500 files, although `drawBare` decrypts only the first sixteen.
      bare: () =>
        drawBare(TILES_IN_VIEW, async () => {
          const rows: StickerPackRow[] = await plain.table('stickerPacks').toArray()
          const places = rows.map(({ packChatId }) => [packChatId, 'did:boris', 'stickers'])
          const values: CollectionValue[] = await plain
            .table('collectionValues')
            .where('[chatId+owner+name]')
            .anyOf(places)
            .toArray()
          const ids = values.map(({ key }) => key)
          return plain.table<FileMetadataRow>('fileMetadata').bulkGet(ids)
        }),
      ours: openPicker,
    },
    {
      name: `opening a chat with 20 stickers of a pack of ${PACK_SIZE}`,
      atMost: 2,
      bare: () =>
        drawBare(20, async () => {
          const rows: MessageView[] = await plain
            .table('messagesView')
            .where({ chatId: STICKERS })
            .toArray()
          const ids = rows.map(({ fileRefs }) => fileRefs![0]!)
          return plain.table<FileMetadataRow>('fileMetadata').bulkGet(ids)
        }),
      ours: () => openChat(STICKERS!, '[data-testid=sticker-picture]'),
    },
    {
      name: `main thread in 3 s with ${ANIMATED} animated stickers in the timeline`,
      atMost: 1.5,
      async bare() {
        // Leaves any chat with stickers first, so that its animations do not run alongside the
        // four players below.
        await timelines.open(EMPTY!)
        const column = document.body.appendChild(document.createElement('aside'))
        column.style.cssText = 'position: fixed; inset: 0'
        // Four players run here while the chat holds 200, so the ratio stays low only if the whole
        // timeline costs about as much as a few animations.
        const players = range(4).map(() => {
          const container = column.appendChild(document.createElement('div'))
          container.style.cssText = 'width: 200px; height: 200px'
          // The player modifies the data that it is given, so each one gets its own copy.
          const animationData: unknown = structuredClone(animation)
          return lottie.loadAnimation({ container, renderer: 'svg', loop: true, animationData })
        })
        const taken = await busyTime()
        // A player that is not destroyed would go on working and add to whatever is measured next.
        for (const player of players) player.destroy()
        column.remove()
        return taken
      },
      async ours() {
        await openChat(MOVING!, '[data-testid=lottie-sticker]')
        // Lets the work of opening the chat die down, so that `busyTime` sees only the running
        // animations. The time that `openChat` returns is not used.
        await sleep(1000)
        return busyTime()
      },
    },
  ],
})

async function openPicker(): Promise<number> {
  const taken = await untilDrawn(
    () => (isPickerOpen.value = true),
    () => areDrawn(pickerRoom, '[data-testid=sticker-picture]', TILES_IN_VIEW),
  )
  // Closing happens after the clock has stopped, and the pause keeps the removal of the tiles out
  // of the next run.
  isPickerOpen.value = false
  await sleep(300)
  return taken
}

async function openChat(chatId: string, content: string): Promise<number> {
  // Starting from the chat without messages makes each run a real opening, even if the wanted chat
  // was already on screen.
  await timelines.open(EMPTY!)
  await sleep(300)
  return untilDrawn(
    () => timelines.open(chatId),
    () => {
      // The rows are counted anew at each check, because their number is known only once the
      // timeline has rendered. Without `rows > 0` an unrendered chat would pass at once, since
      // zero drawn elements satisfy a count of zero.
      const rows = document.querySelectorAll('main [data-testid=sticker-message]').length
      return rows > 0 && areDrawn(document.body, `main ${content}`, rows)
    },
  )
}

/** Whether at least `count` such elements are drawn. */
function areDrawn(room: HTMLElement, selector: string, count: number): boolean {
  // An image element counts only once it has finished loading. Other elements, such as a player's
  // container, count as soon as they are visible.
  const drawn = [...room.querySelectorAll(selector)].filter(
    (each) =>
      each.checkVisibility({ visibilityProperty: true }) &&
      !(each instanceof HTMLImageElement && !each.complete),
  )
  return drawn.length >= count
}

/** Measures reading some rows, decrypting the first files, and drawing them as plain pictures. */
async function drawBare(
  count: number,
  read: () => Promise<(FileMetadataRow | undefined)[]>,
): Promise<number> {
  const room = document.body.appendChild(document.createElement('aside'))
  room.style.cssText = 'position: fixed; inset: 0; overflow: auto'
  // Decrypts chunk 0 alone, which is enough because each content fits in one chunk. The key is
  // imported again for each row, so the baseline pays for that step too.
  const draw = async (row: FileMetadataRow | undefined) => {
    const { ek, iv, chunks } = row!
    const usages: KeyUsage[] = ['decrypt']
    const raw = base64ToUint8Array(ek)
    const key = await crypto.subtle.importKey('raw', raw, 'AES-GCM', false, usages)
    const encrypted = (await db.fileChunks.get(chunks[0]!))!
    const bytes = await decryptChunk(0, key, base64ToUint8Array(iv), encrypted)
    room.append(Object.assign(new Image(100), { src: URL.createObjectURL(new Blob([bytes])) }))
  }
  // The clock covers reading, decrypting and drawing. The rows are cut to `count` only after
  // `read` has fetched them all, so the full read is included.
  const taken = await untilDrawn(
    async () => Promise.all((await read()).slice(0, count).map(draw)),
    () => areDrawn(room, 'img', count),
  )
  room.remove()
  return taken
}

/** Returns for how long frames and timers kept the main thread busy within three seconds. */
async function busyTime(): Promise<number> {
  const end = performance.now() + 3000
  let busy = 0
  while (performance.now() < end) {
    // The wait for the next frame lies outside the measured span, so idle time is not counted.
    await nextFrame()
    const start = performance.now()
    // The next task runs after this frame's callbacks, style, layout and paint.
    await new Promise((done) => {
      // A message port queues a task without the minimum delay that browsers give to nested
      // timers, which would be counted as work.
      const { port1, port2 } = new MessageChannel()
      port1.onmessage = done
      port2.postMessage(0)
    })
    // If each of about 180 frames took 4 ms up to this point, the result would be about 720 ms of
    // the 3,000.
    busy += performance.now() - start
  }
  return busy
}
