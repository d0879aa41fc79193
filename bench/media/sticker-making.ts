/*
 * Compares the app's conversion of 50 large photos into stickers with a minimal canvas version.
 * One random JPEG is drawn when the module loads, and both sides get new Blob objects of it in
 * every run.
 */
import { stickerFromImage } from '@/stickers/squeeze/squeeze-sticker'
import { bench } from '../bench'

const PHOTOS = 50
const AT_ONCE = 3

const photo = await drawPhoto()
/**
 * The type is passed on because `slice` without it returns a Blob with no type.
 */
const photos = () => Array.from({ length: PHOTOS }, () => photo.slice(0, photo.size, photo.type))

export default bench({
  in: 'chromium',
  measures: [
    {
      name: `turning ${PHOTOS} photos of 12 megapixels into stickers`,
      atMost: 1.3,
      async bare() {
        // The three workers share this one iterator, so each photo goes to whichever worker is
        // free next, and none is converted twice.
        const waiting = photos().values()
        const work = async () => {
          for (const file of waiting) await convertBare(file)
        }
        await Promise.all(Array.from({ length: AT_ONCE }, work))
      },
      async ours() {
        await Promise.all(photos().map(stickerFromImage))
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

async function convertBare(file: Blob): Promise<void> {
  // Decodes once for both sizes, which keep the 4:3 shape of 4000 by 3000.
  const bitmap = await createImageBitmap(file)
  for (const [width, height, quality] of [
    [512, 384, 0.85],
    [64, 48, 0.8],
  ] as const) {
    const canvas = Object.assign(document.createElement('canvas'), { width, height })
    canvas.getContext('2d')!.drawImage(bitmap, 0, 0, width, height)
    await new Promise((done) => canvas.toBlob(done, 'image/webp', quality))
  }
  bitmap.close()
}
