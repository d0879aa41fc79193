/*
 * Runs lateClient against a fake client that notes each watched view in `watched` and hands out
 * one shared `stop` mock. Both are reset before each test, so exact lists and call counts can be
 * compared.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import type { ContractClient } from './contract/types'
import { lateClient } from './late'
import { localAbilities } from './local/abilities'

let watched: string[]
const stop = vi.fn()
const client = {
  command: async (name: string) => ({ ok: true, value: name }),
  watch(view: string) {
    watched.push(view)
    return stop
  },
} as unknown as ContractClient // as much of it as is asked

beforeEach(() => {
  watched = []
  stop.mockClear()
})

it('asks the client once it is there, for all who still want to know', async () => {
  const load = vi.fn(async () => client)
  const late = lateClient(load, localAbilities)
  const stopPools = late.watch('pools', {}, () => {})
  // The trailing call stops this watch while the client is still loading, so 'space' must be
  // absent from `watched` below.
  late.watch('space', {}, () => {})()
  expect(await late.command('buddy.request', {})).toEqual({ ok: true, value: 'buddy.request' })
  expect(watched).toEqual(['pools'])
  stopPools()
  expect(stop).toHaveBeenCalledOnce()
  // With the client present, watch hands back the client's own stop function, not a wrapper.
  expect(late.watch('knocks', {}, () => {})).toBe(stop)
  expect(load).toHaveBeenCalledOnce()
})

it('refuses while the client does not load, and tries again', async () => {
  vi.spyOn(console, 'error').mockReturnValue()
  // The first load rejects and later ones succeed, so the second command passes only if the failed
  // promise was dropped.
  const load = vi.fn(async () => client).mockRejectedValueOnce(new Error('Offline'))
  const late = lateClient(load, localAbilities)
  expect(await late.command('buddy.request', {})).toMatchObject({ ok: false, code: 'internal' })
  expect(await late.command('buddy.request', {})).toMatchObject({ ok: true })
})
