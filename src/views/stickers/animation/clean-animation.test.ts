/*
 * Passes small hand-built animations through `cleanAnimation` as JSON text and compares what comes
 * back, or expects a refusal. The builders below produce shapes, layers and compositions, and
 * `clean` wraps them in a valid header. Between them, the tests cover removed fields, the weight
 * limit, simplified strokes and real files that must still pass.
 */
import { readFileSync } from 'node:fs'
import { expect, it } from 'vitest'
import { cleanAnimation } from './clean-animation'

/**
 * Two points cost 2 / 100 = 0.02. The closed path measures about 25.5, which the weighing doubles
 * to a length of about 51.
 */
const shape = {
  ty: 'sh',
  ks: {
    k: {
      v: [
        [0, 0],
        [9, 9],
      ],
      i: [],
      o: [],
      c: true,
    },
  },
}
const group = (...it: object[]) => ({ ty: 'gr', it })
const layer = (...shapes: object[]) => ({ ty: 4, shapes })
const comp = (id: string, refId: string, count: number) => ({
  id,
  layers: Array.from({ length: count }, () => ({ ty: 0, refId })),
})
/**
 * `more` is spread last, so a case can also replace a header field.
 */
const animation = (more: object) => ({ v: '5.7.0', fr: 60, ip: 0, op: 60, w: 512, h: 512, ...more })
const clean = async (more: object): Promise<unknown> =>
  JSON.parse(await cleanAnimation(JSON.stringify(animation(more))))

it('removes what would fetch something or touch the page', async () => {
  const text = { ty: 5, t: { d: { k: [{ s: { t: 'Hi' } }] } } }
  const outside = 'https://example.org/picture.png'
  // The embedded picture is an SVG, which the pattern for embedded images does not accept, so it
  // is dropped before any image is loaded.
  const cleaned = await clean({
    segments: [{ path: 'more' }],
    slots: { picture: { p: { p: outside } } },
    fonts: { list: [{ fName: 'F', fFamily: 'x;}*{color:red', fPath: outside }] },
    assets: [
      { id: 'picture', p: outside, w: 9, h: 9 },
      { id: 'embedded', p: 'data:image/svg+xml;base64,AAAA', e: 1 },
      { id: 'comp', layers: [{ ty: 2, refId: 'picture' }] },
    ],
    layers: [
      { ...layer(shape), ln: 'app', cl: 'overlay', ks: { o: { k: 100, x: 'alert(1)', sid: 'a' } } },
      { ty: 1, sw: 9, sh: 9, sc: 'url(https://example.org/#a)' },
      { ty: 1, sw: 9, sh: 9, sc: '#ff0000' },
      { ty: 2, refId: 'embedded' },
      { ty: 0, refId: 'comp' },
      { ty: 15, refId: 'picture' },
      text,
    ],
  })
  // Layers whose asset is gone become empty ones (type 3) instead of disappearing, because other
  // layers may refer to their place.
  expect(cleaned).toEqual(
    animation({
      assets: [{ id: 'comp', layers: [{ ty: 3, refId: 'picture' }] }],
      layers: [
        { ...layer(shape), ks: { o: { k: 100 } } },
        { ty: 1, sw: 9, sh: 9 },
        { ty: 1, sw: 9, sh: 9, sc: '#ff0000' },
        { ty: 3, refId: 'embedded' },
        { ty: 0, refId: 'comp' },
        { ty: 3, refId: 'picture' },
        { ...text, ty: 3 },
      ],
    }),
  )
})

// Apart from the first case, which has no list of layers, each exceeds the weight limit of 10,000.
// For the nested repeaters, the shape and inner repeater weigh 2.02, times 200 is 404. The group
// and outer repeater add 2, and 406 times 200 is 81,200. For the fills, 200 outlines weigh 204,
// and the 199 fills after the first draw them again, which adds 40,596. Cycles weigh Infinity.
it.each([
  ['no animation', { layers: 'none' }],
  [
    'nested repeaters',
    { layers: [layer(group(shape, { ty: 'rp', c: { k: 200 } }), { ty: 'rp', c: { k: 200 } })] },
  ],
  [
    'a repeater that grows between keyframes',
    {
      layers: [
        layer(shape, {
          ty: 'rp',
          c: {
            k: [
              { t: 0, s: [1] },
              { t: 9, s: [99999] },
            ],
          },
        }),
      ],
    },
  ],
  ['a star with many points', { layers: [layer({ ty: 'sr', pt: { k: 1e6 } })] }],
  [
    'compositions within compositions',
    {
      assets: [comp('a', 'b', 50), comp('b', 'c', 50), comp('c', 'd', 50), comp('d', '', 50)],
      layers: [{ ty: 0, refId: 'a' }],
    },
  ],
  [
    'a composition that contains itself',
    { assets: [comp('a', 'b', 1), comp('b', 'a', 1)], layers: [{ ty: 0, refId: 'a' }] },
  ],
  [
    'many fills of many shapes',
    { layers: [layer(...Array(200).fill(shape), ...Array(200).fill({ ty: 'fl' }))] },
  ],
  [
    'layers that cut out each other',
    {
      layers: Array.from({ length: 300 }, (_, ind) => ({
        ...layer(shape),
        ind,
        tt: 1,
        tp: ind - 1,
      })),
    },
  ],
  [
    'corners that are rounded again and again',
    { layers: [layer(shape, ...Array(30).fill({ ty: 'rd', r: { k: 1e-9 } }))] },
  ],
  [
    'ends that are trimmed again and again',
    { layers: [layer(shape, ...Array(30).fill({ ty: 'tm', s: { k: 60 }, e: { k: 140 } }))] },
  ],
  [
    'an outline that is made jagged again and again',
    { layers: [layer(shape, ...Array(20).fill({ ty: 'zz', r: { k: 1 } }))] },
  ],
  [
    'countless movements of each letter',
    {
      chars: [{ data: {} }],
      layers: [{ ty: 5, t: { d: { k: [{ s: { t: 'a'.repeat(200) } }] }, a: Array(200).fill({}) } }],
    },
  ],
  [
    'an outline that is offset again and again',
    { layers: [layer(shape, ...Array(20).fill({ ty: 'op', a: { k: 3 } }))] },
  ],
  ['numbers as text', { layers: [layer(shape, { ty: 'rp', c: { k: [{ t: 0, s: ['1e6'] }] } })] }],
  [
    'a gradient of countless colours',
    {
      layers: [layer(shape, { ty: 'gf', g: { p: 1e6, k: { k: [{ t: 0, s: { length: 4e6 } }] } } })],
    },
  ],
  [
    'a heavy composition whose name a light one has too',
    {
      assets: [{ id: 'a', layers: Array(10_001).fill({ ty: 4 }) }, comp('a', '', 1)],
      layers: [{ ty: 0, refId: 'a' }],
    },
  ],
  [
    'layers with two parents each',
    {
      layers: Array.from({ length: 60 }, (_, index) => ({
        ...layer(shape),
        ind: index >> 1,
        parent: `${(index >> 1) + 1}`,
      })),
    },
  ],
])('refuses %s', async (_, hostile) => {
  // Only the two deliberate messages count, so a crash such as a stack overflow would fail the
  // test.
  await expect(clean(hostile)).rejects.toThrow(/Not an animation|Too complex/)
})

it('draws a stroke of countless dashes as a solid one', async () => {
  const stroke = (length: number) => ({ ty: 'st', d: [{ n: 'd', v: { k: length } }] })
  // Along a length of about 51, dashes of 3 make 17, which are kept. Dashes of 0.0001 make over
  // 500,000, beyond the limit of 2,000, so that stroke loses its `d`.
  const cleaned = await clean({ layers: [layer(shape, stroke(3), stroke(0.0001))] })
  expect(cleaned).toMatchObject({ layers: [{ shapes: [shape, stroke(3), { ty: 'st' }] }] })
  // `toMatchObject` ignores additional fields, so only this count proves that the second stroke
  // has no dashes left.
  expect(JSON.stringify(cleaned).match(/"d":/g)).toHaveLength(1)
})

it('leaves real animations as they are', async () => {
  for (const name of ['adrock', 'bm_ronda', 'navidad']) {
    // The path is relative to the working directory, so the tests must run from the folder that
    // holds `node_modules`.
    const source = readFileSync(`node_modules/lottie-web/test/animations/${name}.json`, 'utf8')
    const cleaned: unknown = JSON.parse(await cleanAnimation(source))
    const { layers }: { layers: object[] } = JSON.parse(source)
    // Cleaning may still drop fields such as expressions, so only the number of layers is
    // compared.
    expect(cleaned).toHaveProperty('layers.length', layers.length)
  }
})
