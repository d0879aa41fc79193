/*
 * Checks both directions of the search contract: how a hit is converted for the wire and back, and
 * how `searchMessages` passes a query through the facade. The facade is module state that stays
 * set once assigned, so the order of steps in the second test matters. Its fake command runs the
 * real `searchDepsOf` over a mocked engine, which takes each result through both conversions.
 */
import { expect, test, vi } from 'vitest'
import {
  fromWireHit,
  searchDepsOf,
  searchMessages,
  setSearchFacade,
  toWireHit,
  type SearchFacade,
} from './contract'
import type { SearchHit } from './engine'
import { parseQuery } from './query'

/**
 * Chosen to survive the round trip: `createdAt` is `ts` divided by 1000 and rounded, and `score`
 * is 0 because the wire format does not carry it. Each emoji takes two UTF-16 units but one code
 * point, so the second match starts at offset 12 but at code point 9.
 */
const hit: SearchHit = {
  messageId: 'm',
  chatId: 'dev:tea:1',
  ts: 1_700_000_000_123_456,
  createdAt: new Date(1_700_000_000_123),
  senderAvatarId: 'anna',
  snippet: {
    text: '😀 tea 😀😀 tea',
    ranges: [
      { start: 3, end: 6 },
      { start: 12, end: 15 },
    ],
    clippedStart: false,
    clippedEnd: true,
  },
  score: 0,
}

test("converts match ranges between UTF-16 offsets and the wire format's code points", () => {
  const wire = toWireHit(hit)
  expect(wire).toEqual({
    chat: 'dev:tea:1',
    message: 'm',
    author: { id: 'anna' },
    ts: hit.ts,
    snippet: hit.snippet.text,
    hits: [
      [2, 3],
      [9, 3],
    ],
    clippedEnd: true,
  })
  expect(fromWireHit(wire)).toEqual(hit)
  const named = { ...wire, author: { id: 'anna', name: 'Anna' } }
  expect(fromWireHit(named)).toEqual({ ...hit, senderName: 'Anna' })

  // Both ends fall inside an emoji and are rounded down to its start: offset 1 becomes code point
  // 0, and offset 8 becomes code point 6.
  const half = { ...hit.snippet, ranges: [{ start: 1, end: 8 }] }
  expect(toWireHit({ ...hit, senderAvatarId: '', snippet: half })).toMatchObject({ hits: [[0, 6]] })
  // Code point 108 lies past the end, so the range stops at the text's length, 15.
  expect(fromWireHit({ ...wire, hits: [[9, 99]] }).snippet.ranges).toEqual([{ start: 12, end: 15 }])
})

test('searchMessages round-trips options and results through the "search.messages" command', async () => {
  // Has to run before `setSearchFacade`, while no facade is set.
  await expect(searchMessages('tea')).rejects.toThrow('договор ещё не назван')

  const perChat = new Map([['dev:tea:1', 1]])
  const search = vi.fn(async (text: string) => ({
    hits: [hit],
    total: 1,
    truncated: true,
    query: parseQuery(text),
    perChat,
  }))
  const command = vi.fn<SearchFacade['command']>(async (_, params) => ({
    ok: true,
    value: await searchDepsOf({ search }).search(params),
  }))
  setSearchFacade(() => ({ command }))

  // A query without words is answered locally and never reaches the command.
  expect(await searchMessages(' !', { limit: 5 })).toMatchObject({ hits: [], total: 0 })
  expect(command).not.toHaveBeenCalled()

  // An offset of 0 must still be sent, since only null and undefined options are left out.
  const options = { chatIds: ['dev:tea:1'], offset: 0, prefixLast: true, surface: 'panel' }
  const result = await searchMessages('te ', options)
  expect(result).toEqual({
    hits: [hit],
    total: 1,
    truncated: true,
    query: parseQuery('te ', options),
    perChat,
  })
  expect(command).toHaveBeenCalledWith('search.messages', {
    query: 'te ',
    chats: ['dev:tea:1'],
    offset: 0,
    prefixLast: true,
    surface: 'panel',
  })
  expect(search).toHaveBeenCalledWith(
    'te ',
    expect.objectContaining({ chatIds: ['dev:tea:1'], offset: 0, prefixLast: true }),
  )

  command.mockResolvedValue({ ok: false, code: 'timeout', message: 'late' })
  await expect(searchMessages('tea')).rejects.toThrow('поиск не ответил (timeout): late')
})
