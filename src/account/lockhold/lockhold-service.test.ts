/*
 * Checks the adapter against plain window objects in place of the real extension: how it is found,
 * its protocol tag, and how `openContent` splits and checks its work. Just the first test uses
 * `getLockhold`, which keeps one adapter for the whole module; the others construct their own, so
 * that each gets its own window.
 */
import { expect, it, vi } from 'vitest'
import {
  getLockhold,
  isLockholdInstalled,
  LockholdIdentityAdapter,
  type LockholdWindow,
} from './lockhold-service'

const protocol = 'kiv-lockhold/1'
const itemOf = (index: number) => ({ messageId: `m${index}`, d: '', k: '', p: `p${index}` })

it('finds an extension that appears after the page has started, and keeps one adapter', async () => {
  const window: LockholdWindow = {}
  expect([isLockholdInstalled(window), getLockhold(window)]).toEqual([false, null])
  window.kiv = { protocol, status: async () => 'ready' }
  const adapter = getLockhold(window)
  expect(getLockhold(window)).toBe(adapter)
  expect(await adapter?.status()).toBe('ready')

  // The adapter holds the window and not the provider, so it notices the removal on its next call.
  window.kiv = undefined
  await expect(adapter?.status()).rejects.toThrow('расширение-хранилище не установлено')
})

it('refuses every call to an extension of another version', async () => {
  const status = vi.fn<() => void>()
  const adapter = new LockholdIdentityAdapter({ kiv: { protocol: 'kiv-lockhold/2', status } })
  await expect(adapter.status()).rejects.toMatchObject({
    name: 'LockholdUnavailableError',
    message: 'несовместимая версия хранилища: kiv-lockhold/2, нужна kiv-lockhold/1',
  })
  // The tag is compared before the operation is reached.
  expect(status).not.toHaveBeenCalled()
})

it('opens content in batches of 500, in order', async () => {
  const openContent = vi.fn<(items: { p: string }[]) => Promise<string[]>>(async (items) =>
    items.map(({ p }) => p),
  )
  const adapter = new LockholdIdentityAdapter({ kiv: { protocol, openContent } })
  const items = Array.from({ length: 1201 }, (_, index) => itemOf(index))
  expect(await adapter.openContent(items)).toEqual(items.map(({ p }) => p))
  // 1201 items make two full batches and a rest of 201.
  expect(openContent.mock.calls.map(([batch]) => batch.length)).toEqual([500, 500, 201])
  expect(await adapter.openContent([])).toEqual([])
  // The empty list caused no call, so the count is still three.
  expect(openContent).toHaveBeenCalledTimes(3)
})

it('refuses answers that cannot be told apart', async () => {
  // Answers two items with `p1` alone, which by position would land under `m0`.
  const openContent = async (items: { p: string }[]) => items.slice(1).map(({ p }) => p)
  const adapter = new LockholdIdentityAdapter({ kiv: { protocol, openContent } })
  await expect(adapter.openContent([itemOf(0), itemOf(1)])).rejects.toThrow('Not one answer')
})
