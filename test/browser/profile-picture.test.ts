/*
 * Draws test photos on a canvas, passes them through profilePictureFromFile and decodes the
 * returned base64 again, so the checks look at real pixels and real JPEG bytes. The cropped
 * picture then goes through a LocalClient whose profile dependency is a one-method stub, which
 * ties the output of the converter to what the command accepts. The last test calls
 * checkProfileImage directly with strings on both sides of its limits.
 */
import { expect, test } from 'vitest'
import { LocalClient } from '@/client/local/local-client'
import type { LocalClientDeps } from '@/client/local/local-client-deps'
import {
  checkProfileImage,
  PROFILE_PICTURE_MAX_CHARS,
  profilePictureFromFile,
} from '@/client/local/profile-picture'

/** Builds a red PNG with a blue centre square, or one filled with noise. */
async function photo(width: number, height: number, isNoisy = false): Promise<Blob> {
  const canvas = new OffscreenCanvas(width, height)
  const context = canvas.getContext('2d')!
  // Half of the surplus width: 3000 by 2000 gives 500, so blue covers x from 500 to 2500. A square
  // or portrait photo is clamped to 0 and becomes entirely blue.
  const beside = Math.max(0, (width - height) / 2)
  context.fillStyle = 'red'
  context.fillRect(0, 0, width, height)
  context.fillStyle = 'blue'
  context.fillRect(beside, 0, width - 2 * beside, height)
  if (isNoisy) {
    const image = context.getImageData(0, 0, width, height)
    // Multiplying and keeping the top byte scatters neighbouring values but repeats exactly on
    // each run; at = 4 gives 120, for example. Such noise compresses badly, which makes the JPEG
    // large. Blue and alpha keep their filled values.
    for (let at = 0; at < image.data.length; at += 4)
      image.data[at] = image.data[at + 1] = (at * 2654435761) >>> 24
    context.putImageData(image, 0, 0)
  }
  return canvas.convertToBlob({ type: 'image/png' })
}

async function pixels(base64: string) {
  const response = await fetch(`data:image/jpeg;base64,${base64}`)
  const bitmap = await createImageBitmap(await response.blob())
  const context = new OffscreenCanvas(bitmap.width, bitmap.height).getContext('2d')!
  context.drawImage(bitmap, 0, 0)
  const at = (x: number, y: number) => context.getImageData(x, y, 1, 1).data
  return { width: bitmap.width, height: bitmap.height, at }
}

test('crops a photo to its centre square, which the profile.image command accepts', async () => {
  const picture = await profilePictureFromFile(await photo(3000, 2000))
  const { width, height, at } = await pixels(picture)
  expect([width, height]).toEqual([512, 512])
  // Two opposite corners and the centre must be blue. Squeezing the whole photo into the square
  // would leave about 85 red pixels at either side. JPEG is lossy, hence thresholds instead of
  // exact colours.
  for (const [x, y] of [
    [2, 2],
    [256, 256],
    [509, 509],
  ] as const) {
    const [red, , blue] = at(x, y)
    expect(red).toBeLessThan(40)
    expect(blue).toBeGreaterThan(200)
  }

  const self = { id: 'did:anna', name: 'Anna', image: picture }
  const profile = { setImage: async () => self } as Partial<LocalClientDeps['profile']>
  const client = new LocalClient({ profile } as LocalClientDeps)
  expect(await client.command('profile.image', { image: picture })).toEqual({
    ok: true,
    value: { self },
  })
  // The stub would accept any image, so this refusal comes from the client before the result of
  // setImage counts.
  expect(
    await client.command('profile.image', { image: `data:image/jpeg;base64,${picture}` }),
  ).toEqual({ ok: false, code: 'bad-image', message: 'Ждали base64 без приставки data:' })
})

test('lowers the JPEG quality of a picture that is too large, and rejects a non-image', async () => {
  const noisy = await photo(512, 512, true)
  const picture = await profilePictureFromFile(noisy)
  // Encodes the same pixels independently as a reference. Quality 0.8 exceeds the limit, so the
  // picture has to equal the 0.6 encoding, without its data URL prefix.
  const canvas = document.createElement('canvas')
  canvas.width = canvas.height = 512
  canvas.getContext('2d')!.drawImage(await createImageBitmap(noisy), 0, 0)
  expect(canvas.toDataURL('image/jpeg', 0.8).length).toBeGreaterThan(PROFILE_PICTURE_MAX_CHARS)
  expect(picture).toBe(canvas.toDataURL('image/jpeg', 0.6).split(',')[1])
  await expect(profilePictureFromFile(new Blob(['tea']))).rejects.toThrow('Failed to load image')
})

test('checkProfileImage rejects empty, oversized and non-base64 strings', () => {
  // Exactly 100000 characters still pass. The added space is also no base64, yet the error names
  // the size, so the length is checked before the alphabet.
  const longest = 'A'.repeat(PROFILE_PICTURE_MAX_CHARS)
  const cases: [string | undefined, string | null][] = [
    [undefined, 'Картинка пуста'],
    ['', 'Картинка пуста'],
    ['data:x', 'Ждали base64 без приставки data:'],
    [longest, null],
    [`${longest} `, 'Картинка больше предела: 100001 байт при пределе 100000'],
    ['/9j/ 4AA=', 'Ждали base64 сжатого JPEG, строка им не является'],
    ['_9j-', 'Ждали base64 сжатого JPEG, строка им не является'],
  ]
  for (const [text, error] of cases)
    expect(checkProfileImage(text)).toEqual(error ? { valid: false, error } : { valid: true })
})
