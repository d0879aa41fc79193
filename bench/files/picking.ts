/*
 * Times the file dialog from picking 30 photos until the tiles in view are drawn, against bare
 * images of the same size in the same places. One drawn photo is wrapped in new files for each
 * run. The dialog also runs once before the measures, since each of its runs records in
 * `tilesInView` the rectangles that the bare run fills. Both ways stop the clock after
 * `untilDecoded` and then remove their tiles.
 */
import '@ionic/vue/css/core.css'
import '@/styles/base.css'
import '@/styles/colours.css'
import { IonApp, IonicVue } from '@ionic/vue'
import { createApp, h } from 'vue'
import { pickedFromFile } from '@/files/describe/picked-file'
import { i18n } from '@/locales'
import FilePreviewModal from '@/views/chat/files/send/FilePreviewModal.vue'
import { useFileSending } from '@/views/chat/files/send/use-file-sending'
import { bench } from '../bench'
import { nextFrame, untilDrawn } from '../support/frame-timing'

const PHOTO_COUNT = 30
const photo = await drawPhoto(4000, 3000)
/** New files for each run, so that no decoded picture is reused. */
const pickPhotos = () =>
  Array.from({ length: PHOTO_COUNT }, (_, at) => new File([photo], `${at}.jpg`, photo))

const sending = useFileSending(() => undefined)
/**
 * Reading the refs while rendering makes the dialog follow `sending`: adding files opens it, and
 * clearing them empties it.
 */
const dialog = () =>
  h(FilePreviewModal, { isOpen: sending.isOpen.value, files: sending.pending.value.files })
createApp(() => h(IonApp, dialog))
  .use(IonicVue, { mode: 'ios' })
  .use(i18n)
  .mount(document.body.appendChild(document.createElement('main')))

/** The places of the tiles that the dialog shows without scrolling. */
let tilesInView: DOMRect[] = []
// Has to finish before the first bare run, which would otherwise find no rectangles and draw
// nothing.
await pickIntoDialog()

export default bench({
  in: 'chromium',
  measures: [
    {
      name: 'picking 30 photos of 12 megapixels until the tiles in view are drawn',
      atMost: 1.3,
      bare: drawBareTiles,
      ours: pickIntoDialog,
    },
  ],
})

async function pickIntoDialog(): Promise<number> {
  const photos = pickPhotos()
  const start = performance.now()
  // The promise is not awaited, because the loop below follows what the screen shows.
  void sending.add(photos.map(pickedFromFile), 'tea')
  // The length is checked first because `some` is false for an empty list, which would end the
  // wait before any tile exists.
  while (!itemsInView().length || itemsInView().some((item) => !item.querySelector('img')))
    await nextFrame()
  const shown = itemsInView().map((item) => item.querySelector('img')!)
  await untilDecoded(shown)
  const elapsed = performance.now() - start

  // The rectangles are read before clearing, as an element that has left the page has no box.
  tilesInView = shown.map((tile) => tile.getBoundingClientRect())
  // Waits until the old tiles are gone, so that the next run cannot take them for its own.
  await untilDrawn(sending.clear, () => !document.querySelector('ion-modal li'))
  return elapsed
}

/**
 * Returns the items whose top edge lies above the lower edge of the dialog's body. If the body
 * ends at 600, an item starting at 590 counts and one starting at 600 does not. Without a dialog
 * there are no items, and the result is empty.
 */
function itemsInView(): Element[] {
  const bottom = document.querySelector('ion-modal .body')?.getBoundingClientRect().bottom ?? 0
  const items = [...document.querySelectorAll('ion-modal li')]
  return items.filter((item) => item.getBoundingClientRect().top < bottom)
}

async function drawBareTiles(): Promise<number> {
  const photos = pickPhotos()
  const start = performance.now()
  const tiles = tilesInView.map(({ x, y, width, height }, at) => {
    const tile = Object.assign(new Image(width, height), { src: URL.createObjectURL(photos[at]!) })
    tile.decoding = 'async'
    tile.style.cssText = `position: fixed; left: ${x}px; top: ${y}px; object-fit: cover`
    return document.body.appendChild(tile)
  })
  await untilDecoded(tiles)
  const elapsed = performance.now() - start

  for (const tile of tiles) {
    // An object URL keeps its file alive until it is revoked, so the photos of each run would pile
    // up.
    URL.revokeObjectURL(tile.src)
    tile.remove()
  }
  return elapsed
}

async function untilDecoded(tiles: readonly HTMLImageElement[]): Promise<void> {
  // `decode` rejects a picture that does not fit into the decoded image cache. It is drawn anyway.
  await Promise.allSettled(tiles.map((tile) => tile.decode()))
  await untilDrawn(() => {})
}

/** Returns a JPEG with enough detail to be about as large as a camera's. */
function drawPhoto(width: number, height: number): Promise<Blob> {
  const canvas = new OffscreenCanvas(width, height)
  const drawing = canvas.getContext('2d')!
  // The hues repeat every 360 dots. The scattered, half-transparent squares leave many edges,
  // which JPEG cannot shrink as it would a flat colour.
  for (let dot = 0; dot < 100_000; dot++) {
    drawing.fillStyle = `hsl(${dot % 360} 60% 50% / 0.6)`
    drawing.fillRect(Math.random() * width, Math.random() * height, 24, 24)
  }
  return canvas.convertToBlob({ type: 'image/jpeg', quality: 0.9 })
}
