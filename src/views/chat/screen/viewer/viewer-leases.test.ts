/*
 * Checks how `ViewerLeases` counts borrowers, forgets failed requests and behaves once it is
 * closed. A fake cache stands in for the real one, and all its leases share one `release` mock, so
 * its call count covers every lease of a test.
 */
import { expect, it, vi } from 'vitest'
import { ViewerLeases } from './viewer-leases'

function setUp() {
  const release = vi.fn()
  const acquireForViewer = vi.fn(async (fileId: string) =>
    fileId === 'lost' ? undefined : { url: `blob:${fileId}`, release },
  )
  const acquireForPlayback = vi.fn(async () => ({ url: 'http://stream', release }))
  const cache = { acquireForViewer, acquireForPlayback }
  return { ...cache, release, leases: new ViewerLeases('chat', () => 'video', cache) }
}

it('shares one lease between requests for a file, until each has released it', async () => {
  const { leases, release, acquireForViewer } = setUp()
  // The first call stores its pending lease before it awaits, so the second finds it and the
  // holders go from 1 to 2.
  const urls = await Promise.all([leases.borrow('film'), leases.borrow('film')])
  expect(urls).toEqual(['blob:film', 'blob:film'])
  expect(acquireForViewer).toHaveBeenCalledExactlyOnceWith('film', 'video', 'chat')
  leases.release('film')
  // Lets a release that came through a promise show up before the check.
  await Promise.resolve()
  expect(release).not.toHaveBeenCalled()
  leases.release('film')
  await Promise.resolve()
  expect(release).toHaveBeenCalledOnce()
  // The last release removed the entry, so this call acquires anew, by the playback route.
  expect(await leases.borrow('film', 'address')).toBe('http://stream')
})

it('asks again for a file that could not be had', async () => {
  const { leases, acquireForViewer } = setUp()
  expect(await leases.borrow('lost')).toBeUndefined()
  expect(await leases.borrow('lost')).toBeUndefined()
  expect(acquireForViewer).toHaveBeenCalledTimes(2)
  acquireForViewer.mockRejectedValueOnce(new Error('Nobody has it'))
  await expect(leases.borrow('film')).rejects.toThrow('Nobody has it')
  expect(await leases.borrow('film')).toBe('blob:film')
})

it('releases what arrives after the viewer has closed, and lends nothing more', async () => {
  const { leases, release, acquireForViewer } = setUp()
  // Not awaited, so the lease is still pending when `releaseAll` runs and can be given back only
  // on arrival.
  const late = leases.borrow('film')
  leases.releaseAll()
  expect(await late).toBeUndefined()
  expect(release).toHaveBeenCalledOnce()
  expect(await leases.borrow('film')).toBeUndefined()
  // The second `borrow` returned before it reached the cache.
  expect(acquireForViewer).toHaveBeenCalledOnce()
})
