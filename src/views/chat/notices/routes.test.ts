import { expect, it } from 'vitest'
import type { ViewValues } from '@/client/contract/types'
import { routeProblemOf } from './chat-route'
import { poolRelayStatus } from './pool-status'

const silent = { chat: 'tea', serving: [], pending: [], reason: 'no-server' as const }

it.each<[why: string, ...Parameters<typeof routeProblemOf>, problem: string]>([
  ['nobody serves the chat', 'tea', silent, undefined, 'no-server'],
  ['a relay may yet', 'tea', { ...silent, pending: ['wss://a'] }, undefined, 'ok'],
  ['the route is that of another chat', 'work', silent, undefined, 'ok'],
  ['its pool is not here', 'tea', undefined, 'pool_missing', 'pool-missing'],
  ['a vault has no members', '__v1:sync', undefined, 'pool_missing', 'ok'],
])('%s', (_, chat, route, exchange, problem) => {
  expect(routeProblemOf(chat, route, exchange)).toBe(problem)
})

type Relay = ViewValues['connection']['relays'][number]
const relay = (state: Relay['state'], fields: Partial<Relay> = {}): Relay => ({
  url: 'wss://a',
  state,
  pools: [],
  ...fields,
})

it.each<[status: string, relays: Relay[]]>([
  ['connected', [relay('online', { refused: ['p'] }), relay('online', { pools: ['p'] })]],
  ['failed', [relay('online', { refused: ['p'] })]],
  ['connecting', [relay('connecting')]],
  ['disconnected', [relay('online')]],
  ['disconnected', [relay('connecting', { url: 'wss://b' })]],
])('a pool is %s', (status, relays) => {
  expect(poolRelayStatus({ relays }, { id: 'p', serverUrl: 'wss://a' })).toBe(status)
})
