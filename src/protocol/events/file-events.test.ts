/*
 * Checks how a file descriptor is read: an unsound id rejects all of it, an unsound download field
 * removes the body, and other faults cost only their own field. The cases spread their faults over
 * `FILE`, so it must stay valid itself.
 */
import { expect, test } from 'vitest'
import { NO_FILE_BODY, readFileDescriptor } from './file-events'

const hash = (digit: string) => digit.repeat(64)

/**
 * Size 11 in chunks of 10 needs ceil(11 / 10) = 2 hashes, and they must differ.
 */
const FILE = {
  id: 'f-1_',
  name: 'a.ogg',
  mime: 'audio/ogg',
  size: 11,
  chunks: [hash('a'), hash('b')],
  chunkSize: 10,
  ek: `${'A'.repeat(43)}=`,
  iv: 'A'.repeat(16),
  hash: hash('c'),
}

test('keeps a sound descriptor as it is', () => {
  const file = {
    ...FILE,
    thumb: 'AA==',
    w: 1,
    h: 2,
    dur: 0.5,
    wf: [0, 255],
    cov: 'c',
    role: 'part',
    of: 'o',
  }
  expect(readFileDescriptor(file)).toEqual(file)
})

// The first 768 characters and the last 256 (252 letters and `.exe`) remain, hence 1,020 letters.
test('cuts a long name, but keeps its ending', () => {
  const name = readFileDescriptor({ ...FILE, name: `${'a'.repeat(1e6)}.exe` })?.name
  expect(name).toBe(`${'a'.repeat(1020)}.exe`)
})

test('writes the type in lower case, but not its parameters', () => {
  const file = readFileDescriptor({ ...FILE, mime: 'Image/PNG;Name=A' })
  expect(file?.mime).toBe('image/png;Name=A')
})

test.each(['', '../f', 'a.b', 'f\n', 'f'.repeat(65), 5])('rejects the id %j', (id) => {
  expect(readFileDescriptor({ ...FILE, id })).toBeUndefined()
})

// `size: 1` fails because it needs one chunk, but two are listed.
test.each([
  { chunks: 5 },
  { chunks: [hash('a'), '../x'] },
  { chunks: [hash('a'), hash('a')] },
  { size: 1 },
  { size: 10.5 },
  { chunkSize: 0 },
  { ek: 'AAAA' },
  { iv: 'A'.repeat(24) },
  { hash: hash('C') },
])('drops the body if it has %j', (fault) => {
  expect(readFileDescriptor({ ...FILE, ...fault })).toMatchObject(NO_FILE_BODY)
})

// `cov` is a well-formed id here, but it may not name the file itself.
test('drops other unsound fields one by one', () => {
  const faults = {
    thumb: '"><',
    w: -1,
    h: '2',
    dur: 1e12,
    wf: [256],
    info: [5],
    cov: FILE.id,
    role: 1,
    of: '/',
  }
  expect(readFileDescriptor({ ...FILE, ...faults, name: {} })).toEqual({ ...FILE, name: '' })
})
