/*
 * Translates between the node's contract and the figures of a space view. Reads take one state of
 * the `space` and `members` views, while changes go out as commands whose refusal is thrown as an
 * error. Nothing is cached, so the budget and the node are asked anew on each call.
 */
import { CHAT_CLASS_GROUP, classOfMembership } from '@/files/space/eviction'
import type { SpaceViewSource } from '@/files/space/types'
import { once } from '../contract/once'
import type { ContractClient } from '../contract/types'

/** Measures and frees space through the local node. The budget is this device's own setting. */
export const nodeSpaceSource = (
  node: Pick<ContractClient, 'watch' | 'command'>,
  getBudget: () => number | null,
): SpaceViewSource => ({
  async view() {
    const space = await once(node, 'space', {})
    const { usedBytes: usage, freeBytes: free = null } = space
    const budget = getBudget()
    // A budget wins as the quota, even one of 0. Without it, 10 used and 90 free give 100, and
    // unknown free space gives null.
    return {
      usage,
      quota: budget ?? (free === null ? null : usage + free),
      budget,
      free,
      recoverable: space.recoverableBytes ?? null,
      onlyHere: space.onlyHereBytes ?? null,
      chunks: { bytes: usage, count: space.chunks ?? 0 },
      copies: { bytes: 0, count: 0 },
      heldForever: [],
    }
  },

  async onlyHereByChat() {
    const { chats = [] } = await once(node, 'space', {})
    const withFiles = chats.filter(({ bytes }) => bytes > 0)
    // What a group holds, its other members have too.
    const isGroup = await Promise.all(
      withFiles.map(async ({ chat }) => {
        // If the members cannot be read, the chat counts as having none, so that one failure does
        // not reject the whole list.
        const { active } = await once(node, 'members', { chat }).catch(() => ({ active: [] }))
        return classOfMembership(active.length) === CHAT_CLASS_GROUP
      }),
    )
    // `Promise.all` keeps the order of `withFiles`, so the index finds the matching answer.
    return withFiles
      .filter((_, at) => !isGroup[at])
      .map(({ chat, bytes }) => ({ chat, bytes, count: 0 }))
  },

  async dropOnlyHere(chat) {
    const answer = await node.command('space.clear', { chat })
    if (!answer.ok) throw new Error(answer.message)
    return answer.value.freedBytes
  },

  async reclaim(bytes, { includeOnlyHere } = {}) {
    const params = { bytes, ...(includeOnlyHere && { includeOnlyHere }) }
    const answer = await node.command('space.reclaim', params)
    if (!answer.ok) throw new Error(answer.message)
    return { bytes: answer.value.freedBytes, short: answer.value.shortBytes }
  },
})
