/*
 * Runs the space source against two fake nodes. A `LocalClient` with fixed figures serves the test
 * of the view and of `reclaim`. A bare `watch`, which delivers before it returns, feeds the choice
 * of chats in `onlyHereByChat`.
 */
import { expect, it, vi } from 'vitest'
import type { ContractClient } from '../contract/types'
import { LocalClient } from '../local/local-client'
import { nodeSpaceSource } from './node-space-source'

it("reports a node's disk usage against this device's budget, and rethrows errors", async () => {
  const node = new LocalClient({
    space: {
      usage: async () => ({ usedBytes: 10, freeBytes: 90, budgetBytes: 7, onlyHereBytes: 4 }),
      clear: async () => 0,
      reclaim: async (bytes, all) => ({ freedBytes: all ? bytes : 0, shortBytes: 0 }),
    },
  })
  const source = nodeSpaceSource(node, () => null)
  expect(await source.view()).toMatchObject({ usage: 10, quota: 100, budget: null, onlyHere: 4 })
  // The node has not told this figure.
  expect(await source.view()).toMatchObject({ recoverable: null })
  // With a budget of 50 the quota is 50 too, not 10 + 90 = 100. The node's own `budgetBytes` of 7
  // shows up in neither.
  expect(await nodeSpaceSource(node, () => 50).view()).toMatchObject({ quota: 50, budget: 50 })
  expect(await source.reclaim(5, { includeOnlyHere: true })).toEqual({ bytes: 5, short: 0 })
  await expect(source.reclaim(0)).rejects.toThrow('Не названо, сколько освободить')
})

it('lists neither groups nor empty chats among those whose files exist only on this device', async () => {
  const sizes: Record<string, number> = { family: 3, friend: 2 }
  const chats = ['family', 'friend', 'empty'].map((chat) => ({
    chat,
    bytes: sizes[chat] ? 7 : 0,
    sharedBytes: 0,
  }))
  const node = {
    watch: (view: string, { chat = '' }, deliver: (value: object) => void) => {
      // Only the length of `active` matters, so empty slots will do: 3 for family, 2 for friend.
      deliver(view === 'space' ? { chats } : { active: Array(sizes[chat]) })
      return () => {}
    },
    command: vi.fn(),
  } as unknown as ContractClient // Only these two views are asked for.
  const listed = await nodeSpaceSource(node, () => null).onlyHereByChat()
  // Family drops out as a group of 3, and empty because it holds 0 bytes.
  expect(listed).toEqual([{ chat: 'friend', bytes: 7, count: 0 }])
})
