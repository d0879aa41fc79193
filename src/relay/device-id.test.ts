/*
 * Checks that a device id outlives a page through localStorage, and lasts within one page when
 * storage throws.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'

/**
 * Clears the module cache, so the new import starts without an id in memory, as after a reload;
 * `stored` survives it.
 */
const loadPage = async () => {
  vi.resetModules()
  return import('./device-id')
}

const stored = new Map<string, string>()

beforeEach(() => {
  stored.clear()
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => void stored.set(key, value),
  })
})

afterEach(() => vi.unstubAllGlobals())

it('keeps the device id across a reload', async () => {
  const id = (await loadPage()).getDeviceId()
  expect(id).toMatch(/^device-\d{13}-[0-9a-z]{9}$/)
  expect((await loadPage()).getDeviceId()).toBe(id)
})

it('adopts a previous device id, or keeps the current one when given none', async () => {
  const { adoptDeviceId, getDeviceId } = await loadPage()
  const own = adoptDeviceId()
  expect(getDeviceId()).toBe(own)
  expect(adoptDeviceId('device-before')).toBe('device-before')
  // A fresh module can know this id only from storage, so this proves that adopting wrote it.
  expect((await loadPage()).getDeviceId()).toBe('device-before')
})

it('keeps the device id in memory when localStorage throws', async () => {
  const refuse = () => {
    throw new Error('refused')
  }
  // Replaces the working stub before the import; equal ids must then come from memory.
  vi.stubGlobal('localStorage', { getItem: refuse, setItem: refuse })
  const { getDeviceId } = await loadPage()
  expect(getDeviceId()).toBe(getDeviceId())
})
