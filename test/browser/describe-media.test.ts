/*
 * Runs describeMedia on real media files and on generated pictures, and compares whole
 * descriptions. Each test splits the JPEGs off and passes them to look, which reduces a picture to
 * a string such as "320x180 r". The remaining fields are then compared with toEqual, so a field
 * that should not be there fails the test as surely as a wrong one.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { describeMedia } from '@/files/describe/describe-media'
import { infoTagsOf } from '@/protocol/events/info-tags'

const urlOf = (name: string) => `/test/fixtures/media/${name}`
const fixture = async (name: string, type = '') =>
  new File([await (await fetch(urlOf(name))).arrayBuffer()], name, { type })

async function transparentPng(width: number, height: number): Promise<File> {
  const canvas = new OffscreenCanvas(width, height)
  // Some browsers refuse to convert a canvas that has no context; asking for one draws nothing, so
  // the picture stays fully transparent.
  canvas.getContext('2d')
  return new File([await canvas.convertToBlob()], 'picture.png', { type: 'image/png' })
}

/** Returns a JPEG's size, and which of red, green and blue are bright in its first pixel. */
async function look(jpeg: string | Blob | undefined): Promise<string> {
  const blob =
    jpeg instanceof Blob ? jpeg : await (await fetch(`data:image/jpeg;base64,${jpeg}`)).blob()
  const bitmap = await createImageBitmap(blob)
  // The canvas is one pixel large and the bitmap is drawn unscaled, so just its top left pixel
  // lands here. White gives "rgb", red gives "r" and black gives an empty string.
  const context = new OffscreenCanvas(1, 1).getContext('2d')!
  context.drawImage(bitmap, 0, 0)
  const { data } = context.getImageData(0, 0, 1, 1)
  const bright = ['r', 'g', 'b'].filter((_, channel) => data[channel]! > 200).join('')
  return `${bitmap.width}x${bitmap.height} ${bright}`
}

// The longer side is limited to 320: 1080 x 1920 is divided by 6. A smaller picture is not
// enlarged, and 4000 x 2 would give a height of 0.16, which must become 1.
test.each([
  [200, 100, 200, 100],
  [1080, 1920, 180, 320],
  [4000, 2, 320, 1],
])('fits a picture of %i x %i into %i x %i, on white', async (w, h, width, height) => {
  const { thumb, ...rest } = await describeMedia(await transparentPng(w, h))
  expect(rest).toEqual({ width, height })
  expect(await look(thumb)).toBe(`${width}x${height} rgb`)
})

test('gives a video its poster, cover, size, duration and tags, and a note no cover', async () => {
  const clip = await fixture('clip.webm')
  const { thumb, cover, info, ...rest } = await describeMedia(clip, { edits: { artist: ' Anna ' } })
  expect(rest).toEqual({
    width: 1920,
    height: 1080,
    duration: 3,
    coverWidth: 1280,
    coverHeight: 720,
  })
  expect([await look(thumb), await look(cover)]).toEqual(['320x180 r', '1280x720 r'])
  expect(cover!.name).toBe('clip.jpg')
  expect(infoTagsOf(info)).toEqual({ title: 'Clip', artist: 'Anna' })
  // The key itself must be missing here; a cover that is undefined would still count as a
  // property.
  expect(await describeMedia(clip, { note: true })).not.toHaveProperty('cover')
})

test.each([
  ['black.webm', {}],
  ['recording.webm', { thumb: expect.any(String) }],
])('finds the size and duration of %s behind a URL', async (name, more) => {
  const description = await describeMedia({ url: urlOf(name), type: 'video/webm' })
  expect(description).toEqual({ width: 64, height: 48, duration: expect.any(Number), ...more })
})

// The two answers are used up in order. The first has 400 ms, which must become a duration of 1
// and not 0; the second has no frame, so size and duration come from the clip itself.
test("prefers the shell's frame, and captures one itself if the shell has none", async () => {
  const jpeg = new Uint8Array(await (await fixture('cover.jpg')).arrayBuffer())
  const poster = vi
    .fn<() => Promise<object>>()
    .mockResolvedValueOnce({ ok: true, jpeg, width: 48, height: 32, durationMs: 400 })
    .mockResolvedValueOnce({ ok: false, why: 'codec' })
  vi.stubGlobal('kivVideo', { available: true, poster })
  onTestFinished(() => void vi.unstubAllGlobals())
  const clip = await fixture('clip.webm')
  expect(await describeMedia(clip)).toMatchObject({ width: 48, height: 32, duration: 1 })
  expect(await describeMedia(clip)).toMatchObject({ width: 1920, duration: 3 })
})

test('gives a song a thumbnail of its artwork, and a cover only if that is large', async () => {
  const song = await fixture('v23.mp3')
  const { thumb, info, ...rest } = await describeMedia(song)
  expect(rest).toEqual({ width: 24, height: 16, duration: 1 })
  expect(await look(thumb)).toBe('24x16 r')
  expect(infoTagsOf(info).title).toBe('Песня о ветре')

  const artwork = await transparentPng(600, 300)
  const chosen = await describeMedia(song, { artwork })
  expect(chosen).toMatchObject({ width: 320, height: 160, coverWidth: 600, coverHeight: 300 })
  // The cover must be the very File that was passed in, not a re-encoded copy.
  expect(chosen.cover).toBe(artwork)
  for (const options of [{ voice: true }, { part: true }])
    expect(await describeMedia(song, options)).toEqual({})
})

test.each([
  ['text/plain', { info: [{ t: 'probe', v: { charset: 'utf-8', sure: 1 } }] }],
  ['text/plain; charset=utf-8', {}],
  ['image/png', {}],
  ['audio/mpeg', {}],
  ['video/mp4', {}],
])('describes text that is declared as %s', async (type, description) => {
  expect(await describeMedia(new File(['чай'], 'tea', { type }))).toEqual(description)
})
