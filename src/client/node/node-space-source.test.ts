import { expect, it } from 'vitest'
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
  expect(await nodeSpaceSource(node, () => 50).view()).toMatchObject({ quota: 50, budget: 50 })
  expect(await source.reclaim(5, { includeOnlyHere: true })).toEqual({ bytes: 5, short: 0 })
  await expect(source.reclaim(0)).rejects.toThrow('Не названо, сколько освободить')
})
