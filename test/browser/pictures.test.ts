/*
 * Checks pictures from raw bytes to the screen: which avatars may move, how a picked photo is
 * cropped and squeezed, and what becomes of an SVG that carries code. Bubbles are mounted with
 * base64 data and judged by the element they contain: a canvas for a frozen picture, an `img` or
 * `video` for a moving one, and text for a broken one. The animation settings are shared between
 * tests, so they are reset after each.
 */
import { createApp, h } from 'vue'
import { afterEach, expect, it, onTestFinished } from 'vitest'
import { safeMediaUrl } from '@/files/cache/safe-media-url'
import { syncAnimationSettings } from '@/media/pictures/animation-settings'
import { dataUrlBytes, squeezeJpeg } from '@/media/pictures/squeeze-jpeg'
import { useImagePicker } from '@/media/pictures/use-image-picker'
import { createCanvas, cropSquare, loadImage } from '@/platform/canvas'
import { uint8ArrayToBase64 } from '@/protocol/encoding'
import AvatarBubble from '@/views/people/AvatarBubble.vue'
import { until } from '../support/until'

afterEach(() => syncAnimationSettings({}))

const fixture = async (name: string) =>
  new Uint8Array(await (await fetch(`/test/fixtures/media/${name}`)).arrayBuffer())

function showBubble(image: string, place?: string): HTMLElement {
  const root = document.body.appendChild(document.createElement('div'))
  const app = createApp(() => h(AvatarBubble, { image, place, name: 'anna', did: 'did:anna' }))
  app.mount(root)
  onTestFinished(() => {
    app.unmount()
    root.remove()
  })
  return root
}

/**
 * Rounds each channel to 0 or 1, so lossy compression does not upset the comparison: 250 / 255
 * becomes 1 and 10 / 255 becomes 0. Opaque red is [1, 0, 0, 1].
 */
const pixel = (canvas: HTMLCanvasElement, x: number, y: number) =>
  [...canvas.getContext('2d')!.getImageData(x, y, 1, 1).data].map((part) => Math.round(part / 255))

it.each(['gif', 'webp'])('freezes a %s in a list, at the size shown', async (type) => {
  const image = uint8ArrayToBase64(await fixture(`moving.${type}`))
  const frozen = showBubble(image).querySelector('canvas')!
  await until(() => expect(pixel(frozen, 5, 5)).toEqual([1, 0, 0, 1]))
  // The canvas holds device pixels for a 40-pixel bubble: at a ratio of 1.5 it is 60 wide.
  expect(frozen.width).toBe(Math.ceil(40 * devicePixelRatio))
  expect(frozen.dataset['stillReason']).toBe('quiet-place')

  const card = showBubble(image, 'card')
  // The bubble gets bare base64 without a type, so the type in the address has to come from the
  // bytes.
  expect(card.querySelector('img')?.src).toContain(`image/${type}`)
  syncAnimationSettings({ messageAnimations: 'off' })
  await until(() =>
    expect(card.querySelector('canvas')?.dataset['stillReason']).toBe('animations-off'),
  )
})

it('plays a video on a card until animations are switched off, and never in a list', async () => {
  const image = uint8ArrayToBase64(await fixture('moving.webm'))
  const [list, card] = [showBubble(image), showBubble(image, 'card')]
  await until(() => expect(card.querySelector('video')?.paused).toBe(false))
  expect(list.querySelector('video')?.paused).toBe(true)
  syncAnimationSettings({ messageAnimations: 'off' })
  await until(() => expect(card.querySelector('video')?.paused).toBe(true))
})

// The second case begins with a real GIF signature, so it passes for a GIF until decoding fails.
// The fallback is the capital of 'anna'.
it.each(['junk', 'GIF89a junk'])('shows the initial for the broken picture "%s"', async (bytes) => {
  const bubble = showBubble(btoa(bytes))
  await until(() => expect(bubble.textContent.trim()).toBe('A'))
})

/** Runs a pick in which the user chooses this file, or cancels. */
function pick(file?: File) {
  // Not awaited here, since the promise settles after the event below. The input must already be
  // in the document when the call returns.
  const picked = useImagePicker().pickImage()
  const input = document.querySelector<HTMLInputElement>('input[type=file]')!
  // `input.files` accepts nothing but a FileList, and a DataTransfer is the way for a script to
  // build one.
  const choice = new DataTransfer()
  if (file) choice.items.add(file)
  input.files = choice.files
  input.dispatchEvent(new Event(file ? 'change' : 'cancel'))
  return picked
}

it('makes a picked photo upright and square, and refuses a file that is no picture', async () => {
  // Stored red above blue, and shown turned to the right.
  const picked = await pick(new File([await fixture('photo.jpg')], 'photo.jpg'))
  const image = await loadImage(picked!.base64)
  expect([image.width, image.height]).toEqual([16, 16])
  // Turned to the right, the red upper half becomes the right half. Without the turn this corner
  // would be blue.
  expect(pixel(cropSquare(image), 14, 14)).toEqual([1, 0, 0, 1])
  await expect(pick(new File(['text'], 'fake.jpg'))).rejects.toThrow('Failed to load image')
  expect(await pick()).toBeUndefined()
})

it('squeezes a 48-megapixel picture into 50 KiB, on white', async () => {
  const context = createCanvas(8000, 6000)
  // Scatters 5000 coloured squares to make the picture hard to compress. They start at y = 500, so
  // the top stays unpainted for the check on white: JPEG has no transparency, and a canvas would
  // encode transparent pixels as black.
  for (let at = 0; at < 5000; at++) {
    context.fillStyle = `hsl(${at * 47} 90% 50%)`
    context.fillRect((at * 7919) % 8000, 500 + ((at * at) % 5500), 60, 60)
  }
  const blob = await new Promise<Blob | null>((resolve) => context.canvas.toBlob(resolve))
  const { base64 } = (await pick(new File([blob!], 'large.png')))!
  const image = await loadImage(base64)
  expect(dataUrlBytes(base64)).toBeLessThanOrEqual(50 * 1024)
  expect(image.width).toBe(image.height)
  expect(pixel(cropSquare(image), 2, 2)).toEqual([1, 1, 1, 1])
})

it('returns the smallest attempt if nothing fits', async () => {
  // No JPEG fits into 0 bytes, so each attempt fails and the last one, 56 pixels wide, has to be
  // returned.
  expect((await loadImage(squeezeJpeg(createCanvas(1000, 1000).canvas, 0))).width).toBe(56)
})

it.each([
  ['a script', '', '<script>parent.postMessage(name, "*")</script>'],
  ['a handler', 'onload="parent.postMessage(name, \'*\')"', ''],
])('draws an SVG with %s, which cannot run in a tab either', async (_, attribute, content) => {
  const source = `<svg xmlns="http://www.w3.org/2000/svg" width="40" height="30" ${attribute}>${content}</svg>`
  // Collects the names of the frames whose code ran, as each SVG posts its own window's `name` to
  // the parent.
  const ran: string[] = []
  const onMessage = ({ data }: MessageEvent<string>) => void ran.push(data)
  addEventListener('message', onMessage)
  const openPage = async (name: string, src: string) => {
    const frame = Object.assign(document.createElement('iframe'), { name, src })
    const loaded = new Promise((resolve) => frame.addEventListener('load', resolve))
    document.body.append(frame)
    onTestFinished(() => frame.remove())
    await loaded
  }
  const url = await safeMediaUrl(new Blob([source], { type: 'image/svg+xml' }))
  const { naturalWidth, naturalHeight } = await loadImage(url)
  expect([naturalWidth, naturalHeight]).toEqual([40, 30])
  await openPage('ours', url)
  // The untouched source is the control: its message proves that the code does run when nothing
  // stops it. It is opened after 'ours' has loaded, so a message from 'ours' would not go
  // unnoticed.
  await openPage('original', `data:image/svg+xml,${encodeURIComponent(source)}`)
  await until(() => expect(ran).toEqual(['original']))
  removeEventListener('message', onMessage)
})
