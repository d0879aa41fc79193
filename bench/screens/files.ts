/*
 * Measures how soon thumbnails appear when a chat of 5,000 photos is opened, and when the drawer
 * with its files is opened. The top level stores a photo chat, a text chat of the same length and
 * an empty one, fills the file ports, and then mounts the timeline and a closed drawer that all
 * runs share. The baselines read the same file rows through a second connection and draw them as
 * plain images. For the chat, the time to open the text chat is added, so that the comparison
 * shows what the photos cost.
 */
import { Dexie } from 'dexie'
import { createApp, h, shallowRef } from 'vue'
import { sleep } from '@/base/sleep'
import { createCanvas } from '@/platform/canvas'
import type { MessageView } from '@/protocol/types'
import { db } from '@/storage/database'
import { newChatRow } from '@/storage/new-chat-row'
import type { FileMetadataRow } from '@/storage/schema'
import { fileStorePorts } from '@/stores/files/ports'
import ChatMediaDrawer from '@/views/chat/files/drawer/ChatMediaDrawer.vue'
import { openTimelines } from '@test/support/chat/timelines'
import { fileRow } from '@test/support/files/file-row'
import { makeIdentity } from '@test/support/identity'
import { bench } from '../bench'
import { untilDrawn } from '../support/frame-timing'
import { offlineService } from '../support/offline-member'

/** Reading 5,000 rows with their thumbnails takes many seconds. */
const LIMIT_MS = 180_000
const COUNT = 5000
const START = Date.now() - 60_000_000
const chatNamed = (slug: string) => `dev:${slug}:2NEpo7TZRRrL`
const [PHOTOS, TEXTS, EMPTY] = [chatNamed('photos'), chatNamed('texts'), chatNamed('empty')]
/**
 * Message numbers run from 1 to 5,000, so the newest message of a filled chat has the number
 * `COUNT`.
 */
const indices = Array.from({ length: COUNT }, (_, at) => at + 1)

/** Returns a JPEG of about 15 KB in base64, which is usual for a photo's thumbnail. */
function drawThumbnail(): string {
  const context = createCanvas(320, 240)
  // Many overlapping patches in random colours keep the JPEG from compressing to almost nothing,
  // as a plain area would.
  for (let patch = 0; patch < 400; patch++) {
    context.fillStyle = `hsl(${Math.random() * 360} 30% 50%)`
    context.fillRect(Math.random() * 320, Math.random() * 240, 30, 30)
  }
  // Only the part after the comma is base64 data. `drawBare` puts the prefix back when it builds
  // an image.
  return context.canvas.toDataURL('image/jpeg', 0.8).split(',')[1]!
}

const message = (chatId: string, at: number): MessageView => ({
  id: `${chatId} ${at}`,
  chatId,
  senderAvatarId: 'did:boris',
  senderName: 'Boris',
  type: 'text',
  ...(chatId === PHOTOS
    ? { content: '', fileRefs: [`photo ${at}`] }
    : { content: 'Tea is ready.' }),
  createdAt: new Date(START + at * 1000),
  ts: (START + at * 1000) * 1000,
  status: 'sent',
})

const me = await makeIdentity(db, 'Anna')
/**
 * Drawing 5,000 pictures would be slow, so 60 are reused in turn: photo 61 gets the same one as
 * photo 1. Any 60 successive photos still differ.
 */
const thumbs = Array.from({ length: 60 }, drawThumbnail)
for (const id of [PHOTOS, TEXTS, EMPTY])
  await db.chats.put(newChatRow(id, { name: id, createdAt: new Date(START) }))
for (const chatId of [PHOTOS, TEXTS]) {
  await db.messagesView.bulkPut(indices.map((at) => message(chatId, at)))
  await db.advanceReadCursor(chatId, me.did!, message(chatId, COUNT).ts, `${chatId} ${COUNT}`)
}
const photo = {
  chatId: PHOTOS,
  senderDid: 'did:boris',
  mime: 'image/jpeg',
  width: 320,
  height: 240,
}
await db.fileMetadata.bulkPut(
  indices.map((at) =>
    fileRow({ ...photo, id: `photo ${at}`, name: `${at}.jpg`, thumb: thumbs[at % thumbs.length]! }),
  ),
)

const { service } = offlineService(db, me)
await service.keys.avatarKeys.loadFromDB(db, [me.id])
await service.ensureReady(me.id)
fileStorePorts.fill({
  whenFileService: service.whenFileService,
  whenMediaPreloader: service.whenMediaPreloader,
})

// Code that asks for the focus gets the same answer whether or not the browser's window has it.
document.hasFocus = () => true
const page = await openTimelines({ db, me, width: 800, height: 700 })
/**
 * The drawer is mounted once and closed. A run only changes this ref, so the figure does not
 * include creating the app.
 */
const isDrawerOpen = shallowRef(false)
createApp(() => h(ChatMediaDrawer, { isOpen: isDrawerOpen.value, chatId: PHOTOS })).mount(
  document.body.appendChild(document.createElement('div')),
)

/** The same table opened with plain Dexie, for the baselines. */
const plainFiles = (await new Dexie(db.name, { cache: 'disabled' }).open()).table<FileMetadataRow>(
  'fileMetadata',
)

export default bench({
  in: 'chromium',
  measures: [
    {
      name: 'opening a chat of 5,000 photos until the thumbnails in view are drawn',
      atMost: 1.3,
      // The last 20 numbers are photos 4,981 to 5,000, the newest ones.
      bare: async () =>
        (await openChat(TEXTS, '[data-testid=msg-text]')) +
        (await drawBare(() => plainFiles.bulkGet(indices.slice(-20).map((at) => `photo ${at}`)))),
      ours: () => openChat(PHOTOS, 'img'),
    },
    {
      name: 'the drawer of 5,000 files until its first tiles',
      atMost: 1.3,
      // All 5,000 rows are read although only 60 are drawn, so the baseline pays for the complete
      // read too.
      bare: () =>
        drawBare(async () => (await plainFiles.where({ chatId: PHOTOS }).toArray()).slice(0, 60)),
      ours: openDrawer,
    },
  ],
})

/** Whether there are such elements, all visible and, if they are images, loaded. */
function areDrawn(selector: string): boolean {
  const all = [...document.querySelectorAll(selector)]
  const isDrawn = (each: Element) =>
    each.checkVisibility({ visibilityProperty: true }) &&
    !(each instanceof HTMLImageElement && !each.complete)
  // The length is checked because `every` holds for an empty list, and a wait would then end
  // before anything was drawn.
  return all.length > 0 && all.every(isDrawn)
}

async function openChat(chatId: string, content: string): Promise<number> {
  // Passing through the empty chat removes the rows of the previous run, even when the same chat
  // is opened twice in a row.
  await page.open(EMPTY)
  await sleep(200)
  // The newest row must be there, and the content of all rows in the page must be drawn. The
  // second condition alone could hold before the newest row has arrived.
  return untilDrawn(
    () => page.open(chatId),
    () =>
      areDrawn(`[data-slot="${chatId} ${COUNT}"] ${content}`) && areDrawn(`[data-slot] ${content}`),
  )
}

async function openDrawer(): Promise<number> {
  const taken = await untilDrawn(
    () => (isDrawerOpen.value = true),
    () => areDrawn('[data-testid=media-tile] img'),
    LIMIT_MS,
  )
  // The next run needs a closed drawer without tiles, since tiles still in the page would satisfy
  // its condition at once.
  isDrawerOpen.value = false
  await sleep(500)
  return taken
}

/** Measures reading some rows and drawing their thumbnails as plain image elements. */
async function drawBare(read: () => Promise<(FileMetadataRow | undefined)[]>): Promise<number> {
  const room = document.body.appendChild(document.createElement('aside'))
  room.style.cssText = 'position: fixed; inset: 0; overflow: auto'
  const imageOf = (row?: FileMetadataRow) =>
    Object.assign(new Image(120), { src: `data:image/jpeg;base64,${row?.thumb}` })
  const taken = await untilDrawn(
    async () => room.append(...(await read()).map(imageOf)),
    () => areDrawn('aside img'),
    LIMIT_MS,
  )
  // `areDrawn` searches the whole document, so images left here would end the next wait too early.
  room.remove()
  return taken
}
