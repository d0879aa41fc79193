/*
 * Checks two pure functions with hand-made values: routeProblemOf, which names what is wrong with
 * a chat's route, and poolRelayStatus, which sums up the relays for one pool.
 */
import { expect, it } from 'vitest'
import type { ViewValues } from '@/client/contract/types'
import { routeProblemOf } from './use-chat-route'
import { poolRelayStatus } from './pool-status'

/**
 * With both lists empty, the reason comes through; one pending relay is enough to hide it.
 */
const silent = { chat: 'tea', serving: [], pending: [], reason: 'no-server' as const }

// Two cases pin the order of the checks: a vault is "ok" even if its pool is missing, and
// differing clocks are reported although a relay serves the chat.
it.each<[why: string, ...Parameters<typeof routeProblemOf>, problem: string]>([
  ['no relay serves the chat', 'tea', silent, undefined, 'no-server'],
  ['a relay is still pending', 'tea', { ...silent, pending: ['wss://a'] }, undefined, 'ok'],
  ['the route belongs to another chat', 'work', silent, undefined, 'ok'],
  [
    'the clocks differ',
    'tea',
    { chat: 'tea', serving: ['wss://a'], pending: [], clocksDiffer: true },
    undefined,
    'wrong-clock',
  ],
  ['the pool is missing', 'tea', undefined, 'pool_missing', 'pool-missing'],
  ['the chat is a vault', '__v1:sync', undefined, 'pool_missing', 'ok'],
])('reports the route problem when %s', (_, chat, route, exchange, problem) => {
  expect(routeProblemOf(chat, route, exchange)).toBe(problem)
})

type Relay = ViewValues['connection']['relays'][number]
const relay = (state: Relay['state'], fields: Partial<Relay> = {}): Relay => ({
  url: 'wss://a',
  state,
  pools: [],
  ...fields,
})

// The first case has one relay refuse the pool while another carries it. In the last, a relay at
// another address is connecting, which says nothing about the pool's own server.
it.each<[status: string, relays: Relay[]]>([
  ['connected', [relay('online', { refused: ['p'] }), relay('online', { pools: ['p'] })]],
  ['failed', [relay('online', { refused: ['p'] })]],
  ['connecting', [relay('connecting')]],
  ['disconnected', [relay('online')]],
  ['disconnected', [relay('connecting', { url: 'wss://b' })]],
])('poolRelayStatus returns "%s"', (status, relays) => {
  expect(poolRelayStatus({ relays }, { id: 'p', serverUrl: 'wss://a' })).toBe(status)
})
