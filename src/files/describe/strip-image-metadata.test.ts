/*
 * Checks `stripImageMetadata` on JPEG, PNG and GIF input: what is cut, what stays, and when the
 * file comes back untouched. The two main tests find the rebuilt orientation data in the output,
 * take out the whole piece around it, and compare the rest byte for byte with a cover fixture.
 */
import { crc32 } from 'node:zlib'
import { expect, it } from 'vitest'
import { mediaFixture } from '@test/support/files/media-fixtures'
import { stripImageMetadata } from './strip-image-metadata'

/** EXIF data whose only entry is orientation 6. */
const ROTATED = Buffer.from('4d4d002a00000008000101120003000000010006000000000000', 'hex')

async function strip(bytes: BlobPart) {
  // The bytes decide the format, not the declared type.
  const original = new File([bytes], 'photo', { type: 'image/jpeg' })
  const { file, removed } = await stripImageMetadata(original)
  return { removed, bytes: Buffer.from(await file.arrayBuffer()) }
}

const without = (bytes: Buffer, start: number, end: number) =>
  new Uint8Array([...bytes.subarray(0, start), ...bytes.subarray(end)])

it('strips everything from a JPEG except the picture and its orientation', async () => {
  const { bytes, removed } = await strip(mediaFixture('photo.jpg'))
  const exif = bytes.indexOf(ROTATED)
  // Labels come in file order, one per removed piece. An EXIF segment that is replaced by a
  // smaller one still counts as removed.
  expect(removed).toEqual(['APP1 (EXIF/XMP)', 'APP1 (EXIF/XMP)', 'COM (комментарий)'])
  // Ten bytes precede the EXIF data: marker (2), length (2) and prefix (6). The length 0x22 is 34,
  // which is 2 for itself, 6 for the prefix and 26 for `ROTATED`.
  expect(bytes.toString('latin1', exif - 10, exif)).toBe('\xff\xe1\0\x22Exif\0\0')
  expect(without(bytes, exif - 10, exif + ROTATED.length)).toEqual(mediaFixture('cover.jpg'))
})

it('strips everything from a PNG except the picture and its orientation', async () => {
  const { bytes } = await strip(mediaFixture('photo.png'))
  const exif = bytes.indexOf(ROTATED)
  const end = exif + ROTATED.length
  // The checksum covers the four bytes of chunk type as well as the data, so its range starts at
  // `exif - 4`.
  expect(bytes.readUint32BE(end)).toBe(crc32(bytes.subarray(exif - 4, end)))
  expect(without(bytes, exif - 8, end + 4)).toEqual(mediaFixture('cover.png'))
})

it('strips JPEG segments that follow fill bytes', async () => {
  const photo = mediaFixture('photo.jpg')
  const { bytes } = await strip(new Blob([photo.slice(0, 2), Uint8Array.of(0xff), photo.slice(2)]))
  expect(bytes.includes('Secret')).toBe(false)
})

it.each([
  ['keeps', 'YCCK', 2],
  ['keeps', 'none', 0],
  ['removes', 'YCbCr', 1],
])('%s the APP14 segment whose colour transform is %s', async (verb, _, transform) => {
  const photo = Buffer.from(mediaFixture('cmyk.jpg'))
  // The transform is byte 11 of the segment's data, which begins with "Adobe".
  photo[photo.indexOf('Adobe') + 11] = transform
  expect((await strip(photo)).bytes.includes('Adobe')).toBe(verb === 'keeps')
})

it.each([
  ['a JPEG without metadata', mediaFixture('cover.jpg'), 'image/jpeg', false],
  ['a JPEG cut inside its metadata', mediaFixture('photo.jpg').slice(0, 40), 'image/jpeg', false],
  ['a file that is not declared an image', mediaFixture('photo.jpg'), 'application/zip', false],
  ['a GIF', 'GIF89a', 'image/gif', true],
])('returns %s unchanged', async (_, bytes, type, unknownFormat) => {
  const file = new File([bytes], 'file', { type })
  const result = await stripImageMetadata(file)
  // `toBe` compares identity, so an equal copy of the file would fail.
  expect(result.file).toBe(file)
  expect(result).toMatchObject({ removed: [], unknownFormat })
})
