/*
 * Checks the cache against fake sources, using real blob URLs so that revocation can be observed.
 * The tests cover sharing and eviction, invalidation, retry after failure, the closing of streams,
 * and the type under which a file is served.
 */
import { expect, test, vi } from 'vitest'
import { MediaBlobCache } from './media-blob-cache'

/** Creates a cache in which each file is as large as its id says. */
function setUp() {
  const sources = {
    load: vi.fn<(id: string) => Promise<Blob>>(async (id) => new Blob([new Uint8Array(+id)])),
    openStreamUrl: async (id: string) => `stream:${id}`,
    closeStream: vi.fn<(id: string) => void>(),
  }
  // The second argument caps the idle bytes at 128; files that are held do not count towards it.
  return { ...sources, cache: new MediaBlobCache(sources, 128) }
}

/**
 * Fetching a revoked blob URL rejects, which gives false here.
 */
const works = (url: string) => fetch(url).then(Boolean, () => false)

test('shares one load, and drops the least recently used files that nobody holds', async () => {
  const { cache, load } = setUp()
  const [, first, second] = await Promise.all([
    cache.prefetch('200'),
    cache.acquire('200'),
    cache.acquire('200'),
  ])
  expect(load).toHaveBeenCalledOnce()
  first!.release()
  // A repeated release must not count, or it would take away the lease that `second` still has.
  first!.release()
  // Prefetching 60 again makes 50 the oldest. Adding 40 brings the idle bytes to 150, so 50 is
  // dropped and 100 remain; the held 200 is passed over.
  for (const id of ['60', '50', '60', '40']) expect(await cache.prefetch(id)).toBe(true)
  expect(cache.peekUrl('50')).toBeUndefined()
  expect(cache.stats()).toEqual({ entries: 3, bytes: 300, idleBytes: 100, held: 1 })
  expect(await works(second!.url)).toBe(true)
  // Now 300 bytes are idle, and 200 goes too, since dropping 60 and 40 still leaves 200 bytes,
  // more than 128.
  second!.release()
  expect(await works(second!.url)).toBe(false)
})

test.each(['held', 'loading'])('invalidates a file that is %s', async (state) => {
  const { cache } = setUp()
  const acquiring = cache.acquire('1')
  // In the other case the load is still pending when the file is invalidated.
  if (state === 'held') await acquiring
  cache.invalidate('1')
  const { url, release } = (await acquiring)!
  expect(cache.peekUrl('1')).toBeUndefined()
  const fresh = await cache.acquire('1')
  expect(await works(url)).toBe(true)
  release()
  // The old lease revokes its own URL and leaves the newly loaded one alone.
  expect([await works(url), await works(fresh!.url)]).toEqual([false, true])
})

test('loads again after a failure', async () => {
  const { cache, load } = setUp()
  // Fails just once, so the prefetch succeeds only if the failed entry was removed.
  load.mockRejectedValueOnce(new Error('nobody answers'))
  await expect(cache.acquire('1')).rejects.toThrow('nobody answers')
  expect(await cache.prefetch('1')).toBe(true)
})

test('closes a stream with its last lease, or when the file is invalidated', async () => {
  const { cache, closeStream } = setUp()
  const play = () => cache.acquireForViewer('1', 'video')
  const [first, second] = await Promise.all([play(), play()])
  expect(first!.url).toBe('stream:1')
  expect((await cache.acquireForViewer('1', 'image'))!.url).toMatch(/^blob:/)
  first!.release()
  first!.release()
  expect(closeStream).not.toHaveBeenCalled()
  cache.invalidate('1')
  const third = await play()
  // This lease belongs to the stream that `invalidate` closed, so it must not close the third
  // one's stream.
  second!.release()
  expect(closeStream).toHaveBeenCalledTimes(1)
  third!.release()
  expect(closeStream).toHaveBeenCalledTimes(2)
})

test.each([
  ['audio/webm; codecs=opus', 'blob:', 'audio/webm'],
  ['application/pdf;,text/html', 'blob:', 'application/pdf'],
  ['image/png,text/html', 'blob:', 'application/octet-stream'],
  ['text/html', 'blob:', 'application/octet-stream'],
  ['video/x+xml', 'blob:', 'application/octet-stream'],
  ['', 'blob:', 'application/octet-stream'],
  ['image/svg+xml; charset=koi8-r', 'data:', 'image/svg+xml;charset=utf-8'],
])('serves a file declared as "%s" at a %s URL as %s', async (type, scheme, served) => {
  const cache = new MediaBlobCache({ load: async () => new Blob(['<svg/>'], { type }) })
  const { url } = (await cache.acquire('file'))!
  const response = await fetch(url)
  // Both `blob:` and `data:` are five characters long.
  expect([url.slice(0, 5), response.headers.get('content-type')]).toEqual([scheme, served])
  expect(await response.text()).toBe('<svg/>')
})
