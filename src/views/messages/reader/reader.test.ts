/*
 * Checks the reader's logic without a real frame: the script hash, the validation of posted
 * messages, the mapping between scroll offsets and anchors, and the throttling of saved spots. The
 * hash cases read relative paths, so the working directory must contain `deploy` and `docs`.
 */
import { readFileSync } from 'node:fs'
import { expect, it, vi } from 'vitest'
import { anchorAtScroll, anchorPosition } from './anchor-map'
import { readerMeasureScript, readerScriptHash, readReaderMessage } from './frame-messages'
import { createReadingSpotWriter } from './reading-spot-writer'

it.each(['deploy/nginx.conf', 'docs/hosting.md'])(
  "%s names the hash of the reader's script",
  async (file) => {
    expect(readFileSync(file, 'utf8')).toContain(`'${await readerScriptHash(readerMeasureScript)}'`)
  },
)

it.each([
  [
    { height: 50, anchors: [[100, 20]] },
    { height: 50, anchors: new Map([[100, 20]]) },
  ],
  [
    {
      height: 50,
      anchors: [
        [100, 20],
        [300, 30],
      ],
    },
    undefined,
  ],
  [{ height: 50, anchors: [[100, -1]] }, undefined],
  [{ height: 2_000_001, anchors: [] }, undefined],
  [{ link: 'mailto:anna@a.example' }, { link: 'mailto:anna@a.example' }],
  [{ link: 'javascript:alert(1)' }, undefined],
  [{ link: 'data:image/png;base64,' }, undefined],
])('validates the frame message %j', (data, read) => {
  // With 200 as the last anchor, the pair for 300 rejects its whole message, although the pair for
  // 100 is valid.
  expect(readReaderMessage({ kiv: 'kiv-reader', ...data }, 200)).toEqual(read)
})

it('maps scroll offsets to reading anchors and back', () => {
  const anchors = new Map([
    [100, 20],
    [200, 20],
    [400, 60],
  ])
  // At offset 20, anchors 100 and 200 share a line, so the larger wins.
  expect([0, 20, 70].map((top) => anchorAtScroll(anchors, top))).toEqual([undefined, 200, 400])
  // Spot 300 has no anchor of its own and falls back to 200, whose top is 20.
  expect([0, 300, 700].map((spot) => anchorPosition(anchors, spot))).toEqual([undefined, 20, 60])
})

it('writes a reading spot at most every five seconds, unless forced', async () => {
  const now = vi.spyOn(Date, 'now').mockReturnValue(0)
  const written: object[] = []
  const writer = createReadingSpotWriter({
    where: async () => ({ chat: 'storage', owner: 'anna' }),
    value: async () => undefined,
    write: async (_, { body }) => written.push(body),
    nowMicros: () => 0,
  })
  const message = { kind: 'message', id: 'm' } as const
  await writer.note(message, 100, 1000)
  await writer.note(message, 200, 1000)
  await writer.note(message, 300, 1000, true)
  // The forced write at 0 restarted the interval; 5000 ms later the difference is no longer below
  // the limit, so 400 is written.
  now.mockReturnValue(5000)
  await writer.note(message, 400, 1000)
  now.mockRestore()
  expect(written).toMatchObject([100, 300, 400].map((c) => ({ s: { c } })))
})
