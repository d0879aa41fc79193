/*
 * Runs lazyClient against a fake client that records watched views in `watched` and returns the
 * shared `stop` mock. The first test covers a load that succeeds, the second a load that fails
 * once.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import type { ContractClient } from './contract/types'
import { lazyClient } from './lazy-client'
import { localCapabilities } from './local/capabilities'

let watched: string[]
const stop = vi.fn()
const client = {
  command: async (name: string) => ({ ok: true, value: name }),
  watch(view: string) {
    watched.push(view)
    return stop
  },
} as unknown as ContractClient // only the methods that the tests call

beforeEach(() => {
  watched = []
  stop.mockClear()
})

it('loads the client once, then forwards commands and the watches that were not stopped', async () => {
  const load = vi.fn(async () => client)
  const late = lazyClient(load, localCapabilities)
  const stopPools = late.watch('pools', {}, () => {})
  late.watch('space', {}, () => {})()
  expect(await late.command('buddy.request', {})).toEqual({ ok: true, value: 'buddy.request' })
  // The watch and the command wait for the same load promise, and the watch asked first. So
  // 'pools' has been forwarded by the time the command answers.
  expect(watched).toEqual(['pools'])
  stopPools()
  expect(stop).toHaveBeenCalledOnce()
  expect(late.watch('knocks', {}, () => {})).toBe(stop)
  // Three watches and one command share a single load.
  expect(load).toHaveBeenCalledOnce()
})

it('refuses a command when loading fails, and retries loading on the next command', async () => {
  vi.spyOn(console, 'error').mockReturnValue()
  const load = vi.fn(async () => client).mockRejectedValueOnce(new Error('Offline'))
  const late = lazyClient(load, localCapabilities)
  expect(await late.command('buddy.request', {})).toMatchObject({ ok: false, code: 'internal' })
  // This succeeds because a failed load clears the stored promise, so the command calls `load`
  // again.
  expect(await late.command('buddy.request', {})).toMatchObject({ ok: true })
})
