/*
 * Checks readMediaTags against sample media files and against small files built in memory. Each
 * sample is compared with a stored JSON dump of what ffprobe reports and with a separate cover
 * image, then damaged at each offset to show that reading still ends. The later tests bound the
 * work spent on endless empty chunks and elements, and fix how ID3 tags are read when the header
 * is unusual or the text is UTF-16.
 */
import { describe, expect, it, vi } from 'vitest'
import { infoTagsOf } from '@/protocol/events/info-tags'
import { mediaFixture } from '@test/support/files/media-fixtures'
import { readMediaTags } from './read-media-tags'

interface Probe {
  format: { tags?: Record<string, string> }
  streams: { tags?: Record<string, string> }[]
  chapters: { start_time: string; tags: { title: string } }[]
}

/**
 * A row without a third entry expects no cover. The first row has a type that no reader lists, so
 * its reader has to be found through the file name.
 */
const SONGS: [name: string, type: string, cover?: string][] = [
  ['v23.mp3', 'application/octet-stream', 'cover.jpg'],
  ['v24.mp3', 'audio/mpeg', 'cover.png'],
  ['song.m4a', 'audio/mp4', 'cover.jpg'],
  ['song.flac', 'audio/flac', 'cover.png'],
  ['song.ogg', 'audio/ogg'],
  ['song.opus', 'audio/opus'],
  ['song.wav', 'audio/wav'],
  ['song.aiff', 'audio/aiff', 'cover.jpg'],
  ['song.mka', 'audio/x-matroska', 'cover.png'],
]

const probeOf = (name: string): Probe =>
  JSON.parse(new TextDecoder().decode(mediaFixture(`${name}.json`)))

describe.each(SONGS)('reading the tags of %s', (name, type, coverName) => {
  const song = mediaFixture(name)
  const read = (bytes: BlobPart) => readMediaTags(new Blob([bytes]), type, name)

  it('has the tags and chapters that ffprobe reads, and its cover', async () => {
    const { format, streams, chapters } = probeOf(name)
    // Format tags are spread last, so they win over a stream tag with the same key. Both places
    // are needed because ffprobe reports the tags of Ogg files on the stream.
    const probed = Object.entries({ ...streams[0]?.tags, ...format.tags })
    const { title, artist, album, date, track, genre } = Object.fromEntries(
      probed.map(([key, value]) => [key.toLowerCase(), value]),
    )
    const { info, cover } = await read(song)

    expect(title).toBe('Песня о ветре')
    expect(infoTagsOf(info)).toEqual({ title, artist, album, year: date, track, genre })
    // Chapter keys are start times in milliseconds, so a `start_time` of "1.500000" has to appear
    // as "1500".
    expect(Object.entries(info?.find(({ t }) => t === 'chapters')?.v ?? {})).toEqual(
      chapters.map(({ start_time, tags }) => [`${Number(start_time) * 1000}`, tags.title]),
    )
    expect(cover && new Uint8Array(await cover.arrayBuffer())).toEqual(
      coverName && mediaFixture(coverName),
    )
    expect(cover?.type).toBe(coverName && (coverName === 'cover.png' ? 'image/png' : 'image/jpeg'))
  })

  it('yields no empty block, and ends, when cut short or given extreme sizes', async () => {
    for (let offset = 0; offset < song.length; offset++) {
      // Four bytes of 0 or 0xff turn a 32-bit size field into zero or its maximum, the values most
      // likely to stall a loop or overshoot the file. `slice` copies the song first, so the damage
      // does not add up over the offsets.
      const overwritten = [0, 0xff].map((byte) => song.slice().fill(byte, offset, offset + 4))
      for (const damaged of [song.slice(0, offset), ...overwritten]) {
        const { info = [] } = await read(damaged)
        if (info.some(({ v }) => !Object.keys(v).length)) expect.fail(`empty block at ${offset}`)
      }
    }
  })
})

it('gives up early on a WAV whose silence reads as empty chunks', async () => {
  // After the headers, every 8 zero bytes read as a chunk with an empty name and size 0. That
  // makes over 4 million chunks in 32 MiB, so following them all would take far more than 20
  // slices.
  const file = new Blob(['RIFF\0\0\0\0WAVEdata\0\0\0\0', new Uint8Array(32 * 1024 * 1024)])
  const slice = vi.spyOn(file, 'slice')
  expect(await readMediaTags(file, 'audio/wav', 'silence.wav')).toEqual({})
  expect(slice.mock.calls.length).toBeLessThan(20)
})

it('gives up early on a Matroska section that is full of empty elements', async () => {
  const element = (hex: string) => Buffer.from(hex, 'hex')
  // In EBML a size byte of 0x80 means no content, 0x81 means one byte, and 0xff means an unknown
  // size. The section therefore runs on through the empty elements up to the title.
  const header = element('1a45dfa380')
  const infoOfUnknownSize = element('1549a966ff')
  const title = element('7ba98141')
  const readAfter = (count: number) => {
    const file = new Blob([header, infoOfUnknownSize, element('ec80'.repeat(count)), title])
    return readMediaTags(file, 'video/webm', 'clip.webm')
  }
  // Ten empty elements are still skipped, which shows that the empty result below comes from their
  // number and not from a malformed file.
  expect(infoTagsOf((await readAfter(10)).info)).toEqual({ title: 'A' })
  expect(await readAfter(1_000_000)).toEqual({})
})

// Byte 3 of an ID3v2 header is the major version and byte 5 holds the flags, where 0x40 announces
// an extended header.
it.each([
  ['version 2.2', 3, 2],
  ['an extended header', 5, 0x40],
])('reads only the ID3v1 block of a tag with %s', async (_, offset, value) => {
  const song = mediaFixture('v24.mp3').fill(value, offset, offset + 1)
  const { info } = await readMediaTags(new Blob([song]), 'audio/mpeg', 'song.mp3')
  expect(info?.map(({ t }) => t)).toEqual(['id3v1'])
  expect(infoTagsOf(info)).toMatchObject({ album: 'Album', track: '3', genre: 'Rock' })
})

it('reads UTF-16 lyrics after their description', async () => {
  const utf16 = (text: string) => Buffer.from(`\ufeff${text}`, 'utf16le')
  // The description is chosen to mislead a search for its terminator. After the byte order mark it
  // reads 00 01 78 00 00 00, so a single zero byte occurs at once, and a pair of zeros starts one
  // byte before the real, aligned one.
  const frame = Buffer.concat([Buffer.from('\x01rus'), utf16('Āx\0'), utf16('Ветер')])
  // The frame body is 24 bytes, and the tag adds 10 for the frame header, giving 34. Both stay
  // below 128, so they fit in the last byte even where a size byte carries only seven bits.
  const size = (extra: number) => Uint8Array.of(0, 0, 0, frame.length + extra)
  const file = new Blob(['ID3\x03\0\0', size(10), 'USLT', size(0), '\0\0', frame])
  const { info } = await readMediaTags(file, 'audio/mpeg', 'song.mp3')
  expect(infoTagsOf(info)).toEqual({ lyrics: 'Ветер' })
})
