/*
 * Feeds hand-built JPEG headers and fixture files to the thumbnail reader, to check the sizes it
 * reads and the input it refuses.
 */
import { readFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import { readThumbnail } from './read-thumbnail'

const fixture = (name: string) => readFileSync(`test/fixtures/media/${name}`)
const jpeg = (hex: string) => Buffer.from(`ffd8${hex}`, 'hex').toString('base64')
/**
 * Holds a height of 0010 (16) and then the width, both in hex.
 */
const frame = (width: string) => `ffc0000b080010${width}01011100`

test('reads the size of a JPEG, skipping a frame header inside its metadata', () => {
  // The metadata length 000f (15) covers its own 2 bytes and the 13 of the decoy frame, so the
  // reader lands on the second frame, whose 0500 is 1280, just within the limit.
  const thumb = jpeg(`ffe1000f${frame('0001')}${frame('0500')}`)
  expect(readThumbnail(thumb)).toEqual({
    width: 1280,
    height: 16,
    url: `data:image/jpeg;base64,${thumb}`,
  })
})

test('accepts a small PNG and refuses one that declares 16,000 pixels', () => {
  const png = fixture('transparent.png')
  expect(readThumbnail(png.toString('base64'))).toMatchObject({ width: 64, height: 48 })
  // Byte 16 is where a PNG header stores its width.
  png.writeUInt32BE(16_000, 16)
  expect(readThumbnail(png.toString('base64'))).toBeUndefined()
})

test.each([
  ['text that breaks out of a CSS url()', 'AAAA), url(http://example.org/'],
  ['a JPEG wider than 1,280 pixels', jpeg(frame('0501'))],
  ['a JPEG with a marker that has no length', jpeg(`ff010002${frame('0010')}`)],
  ['a truncated JPEG', jpeg('ffc0000b08')],
  ['a GIF', fixture('moving.gif').toString('base64')],
])('refuses %s', (_, thumb) => {
  expect(readThumbnail(thumb)).toBeUndefined()
})
