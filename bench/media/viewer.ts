/*
 * Measures the media viewer in a chat of 5,000 photos and one film: opening a photo, starting the
 * film, stepping to a neighbour and dragging a zoomed picture. The setup fills the database and
 * the ports before it opens the chat, then mounts a viewer host that follows `shownViewer.state`.
 * Each `bare` shows the same media in a plain overlay. Both sides draw on one screen and one blob
 * cache, so the measures begin by clearing what the last one left.
 */
import { IonicVue } from '@ionic/vue'
import { createApp, h } from 'vue'
import { sleep } from '@/base/sleep'
import { getMediaBlobCache } from '@/files/cache/get-media-blob-cache'
import { filePorts } from '@/files/ports'
import { i18n } from '@/locales'
import { loadImage } from '@/platform/canvas'
import { db } from '@/storage/database'
import { newChatRow } from '@/storage/new-chat-row'
import { fileStorePorts } from '@/stores/files/ports'
import { ChatPanes, visibleChats } from '@/stores/panes'
import { shownViewer } from '@/views/chat/screen/viewer/shown-viewer'
import { showInViewer } from '@/views/chat/screen/viewer/show-in-viewer'
import ViewerHost from '@/views/chat/screen/viewer/ViewerHost.vue'
import filmUrl from '@test/fixtures/media/film.mp4?url'
import { openTimelines } from '@test/support/chat/timelines'
import { fileRow } from '@test/support/files/file-row'
import { makeIdentity } from '@test/support/identity'
import { bench } from '../bench'
import { nextFrame, untilDrawn } from '../support/frame-timing'
import { offlineService } from '../support/offline-member'

const COUNT = 5000
const CHAT = 'dev:photos:2NEpo7TZRRrL'
/**
 * Lies 16 hours and 40 minutes back. Photos follow at steps of 1 ms and the film comes last, at
 * START + 5000, so every row is in the past.
 */
const START = Date.now() - 60_000_000
const MOVES = 120
const FILM = 'film'
const FILM_BYTES = 100 * 1024 * 1024
const LIST_LIMIT_MS = 60_000

const me = await makeIdentity(db, 'Anna')
await db.chats.put(newChatRow(CHAT, { name: 'Photos', createdAt: new Date(START) }))
const idOf = (at: number) => `photo ${at}`
await db.fileMetadata.bulkPut(
  Array.from({ length: COUNT }, (_, at) =>
    fileRow({
      id: idOf(at),
      chatId: CHAT,
      senderDid: 'did:boris',
      name: `${at}.jpg`,
      mime: 'image/jpeg',
      announcedAtMs: START + at,
      downloadStatus: 'complete',
    }),
  ),
)
await db.fileMetadata.put(
  fileRow({
    id: FILM,
    chatId: CHAT,
    senderDid: 'did:boris',
    name: 'film.mp4',
    mime: 'video/mp4',
    announcedAtMs: START + COUNT,
    downloadStatus: 'complete',
  }),
)

const { service } = offlineService(db, me)
await service.keys.avatarKeys.loadFromDB(db, [me.id])
await service.ensureReady(me.id)
const { whenFileService, whenMediaPreloader } = service
fileStorePorts.fill({ whenFileService, whenMediaPreloader })
const photo = await drawPhoto()
const film = await padFilm()
filePorts.fill({
  nodeMedia: () => ({
    async load(fileId) {
      // Every photo id gets the same picture, so 5,000 rows need only one image in memory. Each
      // load returns a new Blob, and the type has to be passed on or `slice` would drop it.
      const held = fileId === FILM ? film : photo
      return held.slice(0, held.size, held.type)
    },
  }),
})

const timelines = await openTimelines({ db, me, width: 800, height: 700 })
await timelines.open(CHAT)
ChatPanes.assign(CHAT)
visibleChats.set([CHAT])
createApp(() => {
  const { opening } = shownViewer.state
  // The key makes Vue build a new host when the opening's number changes, instead of patching the
  // one on screen.
  return opening && h(ViewerHost, { key: opening.number, opening })
})
  .use(IonicVue, { mode: 'ios' })
  .use(i18n)
  .mount(document.body.appendChild(document.createElement('div')))

/**
 * Each opening moves on by 3: 2503, 2506, 2509. The neighbours of 2503 are 2502 and 2504, so a
 * photo preloaded beside one opening is never the photo of a later one. Starting in the middle
 * leaves room for 833 openings before the ids run out.
 */
let next = COUNT / 2

export default bench({
  in: 'chromium',
  measures: [
    {
      name: 'press on a held photo of 12 megapixels until drawn, in a chat of 5,000',
      atMost: 1.3,
      async bare() {
        await closeAll()
        const id = idOf((next += 3))
        return untilShown(async () => {
          const { url } = (await getMediaBlobCache().acquire(id))!
          const image = await loadImage(url)
          // Decodes before the image enters the page, so that it can be painted as soon as it is
          // shown.
          await image.decode()
          showBare(image)
        }, '.bare img')
      },
      async ours() {
        await closeAll()
        return untilShown(() => openPhoto((next += 3)), '.lightbox-image')
      },
    },
    {
      name: 'press on a held MP4 of 100 MiB until its first frame, in the same chat',
      atMost: 1.3,
      async bare() {
        await closeAll()
        // Done on both sides and before the clock starts, so that neither reuses what the cache
        // held for the film from an earlier run.
        getMediaBlobCache().invalidate(FILM)
        return untilPlaying(async () => {
          const src = (await getMediaBlobCache().acquire(FILM))!.url
          const video = Object.assign(document.createElement('video'), { src })
          showBare(video)
          await video.play()
        })
      },
      async ours() {
        await closeAll()
        getMediaBlobCache().invalidate(FILM)
        return untilPlaying(async () => showInViewer((await db.fileMetadata.get(FILM))!))
      },
    },
    {
      name: 'arrow key until the preloaded neighbour is drawn, in the same chat',
      atMost: 2,
      async bare() {
        // Both pictures are decoded ahead, as the counterpart of the viewer's preloaded neighbour.
        // Only the swap is timed.
        const images = await Promise.all([0, 1].map(decodeBare))
        showBare(images[0]!)
        await sleep(500)
        return untilShown(() => showBare(images[1]!), '.bare img')
      },
      async ours() {
        await openList()
        const before = shownPhoto()
        return untilDrawn(
          () => press('ArrowRight'),
          () => shownPhoto() !== before && isShown('.lightbox-image'),
        )
      },
    },
    {
      name: `script, style and layout of ${MOVES} moves of a zoomed photo`,
      atMost: 3,
      async bare() {
        const image = await decodeBare(0)
        showBare(image)
        // Kept in a constant because removing the listener needs the same function. If it stayed,
        // it would add to the cost of later moves.
        const follow = ({ clientX, clientY }: MouseEvent) =>
          (image.style.transform = `translate(${clientX}px, ${clientY}px) scale(3)`)
        document.addEventListener('mousemove', follow)
        const taken = await timeMoves(image)
        document.removeEventListener('mousemove', follow)
        return taken
      },
      async ours() {
        await openList()
        for (let step = 0; step < 8; step++) press('+')
        const image = document.querySelector<HTMLElement>('.lightbox-image')!
        // The press starts on the picture and bubbles up, while the moves and the release are sent
        // to the document.
        image.dispatchEvent(new MouseEvent('mousedown', { bubbles: true, cancelable: true }))
        const taken = await timeMoves(image)
        document.dispatchEvent(new MouseEvent('mouseup'))
        return taken
      },
    },
  ],
})

async function drawPhoto(): Promise<Blob> {
  const canvas = new OffscreenCanvas(4000, 3000)
  const context = canvas.getContext('2d')!
  for (let patch = 0; patch < 4000; patch++) {
    context.fillStyle = `hsl(${Math.random() * 360} 40% 50%)`
    context.fillRect(Math.random() * 4000, Math.random() * 3000, 200, 200)
  }
  return canvas.convertToBlob({ type: 'image/jpeg', quality: 0.9 })
}

/** Returns a film that is followed by as much data as a player can skip. */
async function padFilm(): Promise<Blob> {
  const bytes = await (await fetch(filmUrl)).arrayBuffer()
  // Fills the film up to exactly 104,857,600 bytes. The fixture must be smaller than that, since a
  // negative length throws.
  const padding = new Uint8Array(FILM_BYTES - bytes.byteLength)
  // An MP4 box starts with its length as a big-endian 32-bit number, which counts the 8 header
  // bytes too, followed by a type of four letters. Players skip a box of type `free`.
  new DataView(padding.buffer).setUint32(0, padding.length)
  padding.set(new TextEncoder().encode('free'), 4)
  return new Blob([bytes, padding], { type: 'video/mp4' })
}

const untilPlaying = (work: () => unknown) =>
  untilDrawn(work, () => (document.querySelector('video')?.readyState ?? 0) >= 2)

const openPhoto = async (at: number) => showInViewer((await db.fileMetadata.get(idOf(at)))!)

/** Opens a photo and waits until its neighbours are there. */
async function openList(): Promise<void> {
  await closeAll()
  const areThere = () =>
    document.querySelectorAll('.lightbox-peek:not(.lightbox-image-loading)').length === 2
  // The returned time is dropped, because opening is only preparation here. The pause after it
  // lets remaining work settle before the caller starts its own clock.
  await untilDrawn(() => openPhoto((next += 3)), areThere, LIST_LIMIT_MS)
  await sleep(500)
}

async function closeAll(): Promise<void> {
  // Clears both kinds of display, since the measure before may have been of either side.
  document.querySelector('.bare')?.remove()
  shownViewer.clear()
  await sleep(300)
}

const press = (key: string) => document.dispatchEvent(new KeyboardEvent('keydown', { key }))
const shownPhoto = () => document.querySelector<HTMLImageElement>('.lightbox-image')?.src

function isShown(selector: string): boolean {
  const image = document.querySelector<HTMLImageElement>(selector)
  // A missing element gives false, and so does one that is hidden through the CSS `visibility`
  // property.
  return image?.complete === true && image.checkVisibility({ visibilityProperty: true })
}

const untilShown = (work: () => unknown, selector: string) =>
  untilDrawn(work, () => isShown(selector))

async function decodeBare(at: number): Promise<HTMLImageElement> {
  const image = await loadImage((await getMediaBlobCache().acquire(idOf(at)))!.url)
  await image.decode()
  return image
}

/** Replaces whatever is on the screen with one picture. */
function showBare(image: HTMLElement): void {
  shownViewer.clear()
  document.querySelector('.bare')?.remove()
  const room = document.body.appendChild(document.createElement('aside'))
  room.className = 'bare'
  room.style.cssText = 'position: fixed; inset: 0; z-index: 12000; overflow: hidden'
  image.style.cssText = 'width: 100%; height: 100%; object-fit: contain'
  room.append(image)
}

/** Moves the mouse once a frame, and adds up the time of the listeners and of the layout. */
async function timeMoves(image: HTMLElement): Promise<number> {
  let taken = 0
  for (let move = 1; move <= MOVES; move++) {
    await nextFrame()
    const start = performance.now()
    document.dispatchEvent(new MouseEvent('mousemove', { clientX: move, clientY: move / 2 }))
    // Reading the box forces the pending style and layout work to happen now. Otherwise the
    // browser would put it off until after the clock is read.
    image.getBoundingClientRect()
    taken += performance.now() - start
  }
  return taken
}
