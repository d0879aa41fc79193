/*
 * Checks how the in-page client starts, replaces and stops watches, which errors it throws for
 * views it cannot serve, and what it says it supports. The fakes keep their listeners in a visible
 * set, so a test can prove that a subscription was really released and not merely silenced. Time
 * is faked, so timeouts pass without waiting and leftover timers can be counted.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { ChatDatabase } from '@/storage/database'
import { once } from '../contract/once'
import type { StopWatch, ViewName } from '../contract/types'
import { LocalClient } from './local-client'
import type { LocalClientDeps } from './local-client-deps'

beforeEach(() => vi.useFakeTimers())
afterEach(() => vi.useRealTimers())

/** A fake source whose `change()` notifies its listeners. */
function fakeSource() {
  const listeners = new Set<() => void>()
  return {
    listeners,
    // Iterates over a copy because a listener may add or remove watches while it is being
    // notified; a Set would also visit listeners added during the loop.
    change: () => [...listeners].forEach((listener) => listener()),
    onChanged(listener: () => void): StopWatch {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
  }
}

function fakeKnocks() {
  const source = fakeSource()
  let count = 0
  const knocks = {
    ...source,
    // Each call yields a new id ('1', '2' and so on), so successive snapshots differ and the id
    // shows how often the source was read.
    peek: () => [{ id: String(++count), from: { id: 'd', name: '' }, at: '' }],
    refresh() {},
    accept: async () => '',
    decline: async () => {},
    send: async () => '',
  }
  return { knocks, change: source.change, listeners: source.listeners }
}

test('a named watch replaces the previous watch with the same name', () => {
  const { knocks, change, listeners } = fakeKnocks()
  const client = new LocalClient({ knocks })
  const heard = [vi.fn(), vi.fn(), vi.fn()]
  const stops = heard.map((hear) => client.watch('knocks', {}, hear, { as: 'list' }))
  // Three watches were started under one name, but only the last still listens.
  expect(listeners.size).toBe(1)
  // Stopping a watch that has been replaced must not touch its successor, which the next change
  // proves.
  stops[0]!()
  stops[1]!()
  change()
  // Each watch got one value on starting, and the change reached only the third, giving 1, 1 and
  // 2.
  expect(heard.map(({ mock }) => mock.calls.length)).toEqual([1, 1, 2])
  stops[2]!()
  change()
  expect(listeners.size).toBe(0)
  expect(heard[2]).toHaveBeenCalledTimes(2)

  // The name is also reused from inside the first delivery, and then by a watch that throws.
  const later = vi.fn()
  // The inner watch takes over the name while `client.watch` for the outer one is still running.
  // `first` therefore stays at 1 call, and `later` gets one value on starting and another from the
  // change.
  const first = vi.fn(() => {
    if (first.mock.calls.length === 1) client.watch('knocks', {}, later, { as: 'list' })
  })
  client.watch('knocks', {}, first, { as: 'list' })
  change()
  expect([first, later].map(({ mock }) => mock.calls.length)).toEqual([1, 2])
  // The failing watch has already displaced `later` by the time it throws, so no listener remains
  // afterwards.
  expect(() => client.watch('pools', {}, later, { as: 'list' })).toThrow('Вид pools без источника')
  expect(listeners.size).toBe(0)
})

test('once() resolves with the first value or times out, and stops watching', async () => {
  const { knocks, listeners } = fakeKnocks()
  const client = new LocalClient({
    knocks,
    // A source that never produces a value.
    pools: { ...fakeSource(), pools: () => new Promise(() => {}) },
  })
  await expect(once(client, 'knocks', {})).resolves.toMatchObject({ knocks: [{ id: '1' }] })
  expect(listeners.size).toBe(0)

  // The expectation is attached before the clock moves, so the rejection has a handler when it
  // occurs.
  const silent = expect(once(client, 'pools', {}, 3000)).rejects.toThrow(
    '[once] Вид pools не отдал снимок за 3000 мс',
  )
  await vi.advanceTimersByTimeAsync(3000)
  await silent
  await expect(once(client, 'profile', {})).rejects.toThrow('Вид profile без источника')
  // Covers all three outcomes above: a value, a timeout and a watch that never started must each
  // leave no timer behind.
  expect(vi.getTimerCount()).toBe(0)
})

test('watch() throws synchronously when the source or a required parameter is missing', () => {
  const db = new ChatDatabase()
  const service = {} as never
  // Empty objects suffice as sources because the parameter checks must throw before a source is
  // used.
  const deps = {
    collections: { db, service, onChanged: () => () => {} },
    presence: {} as never,
    periods: {} as never,
    route: {} as never,
    calls: {} as never,
    sending: {} as never,
  } satisfies LocalClientDeps
  // Each row holds the view, its parameters, the client's dependencies and the expected message.
  // Rows lacking both source and chat also fix which check comes first: `presence` complains about
  // the source, `periods` about the chat. The `toString` row covers a name that plain objects
  // inherit, which must not pass for a view.
  const cases: [ViewName, object, LocalClientDeps, string][] = [
    ['members', {}, deps, 'Вид members без чата'],
    ['presence', {}, {}, 'Вид presence без источника присутствия'],
    ['presence', {}, deps, 'Вид presence без чата'],
    ['periods', {}, {}, 'Вид periods без чата'],
    ['periods', { chat: 'c' }, {}, 'Вид periods без источника свёртки членства'],
    ['call', {}, {}, 'Вид call без источника: звонки не подняты'],
    ['call', {}, deps, 'Вид call без чата'],
    ['route', {}, {}, 'Вид route без источника'],
    ['route', {}, deps, 'Вид route без чата'],
    ['sending', {}, {}, 'Вид sending без источника'],
    ['sending', {}, deps, 'Вид sending без чата'],
    ['collections', {}, {}, 'Вид collections без источника'],
    ['collections', {}, deps, 'Вид collections без чата'],
    ['collection', {}, {}, 'Вид collection без источника'],
    ['collection', {}, deps, 'Вид collection без чата'],
    ['collection', { chat: 'c' }, deps, 'Вид collection без владельца коллекции'],
    ['collection', { chat: 'c', owner: 'd' }, deps, 'Вид collection без имени коллекции'],
    ['playlists', {}, {}, 'Вид playlists без источника'],
    ['blocked', {}, {}, 'Вид blocked без источника: список заблокированных читать нечем'],
    ['knocks', {}, {}, 'Вид knocks без источника'],
    ['profile', {}, {}, 'Вид profile без источника'],
    ['connection', {}, {}, 'Вид connection без источника'],
    ['pools', {}, {}, 'Вид pools без источника'],
    ['activity', {}, deps, 'Вид activity ведёт служба занятости, а не вид'],
    ['keepers', {}, deps, 'Вид keepers — у узла: окно держит хранителей своей базой'],
    [
      'downloads',
      {},
      deps,
      'Вид downloads — у узла: в этом окне очередь ведёт своя служба загрузок',
    ],
    ['queue', {}, deps, 'Вид queue — у узла: в этом окне очередь ведёт сама страница'],
    ['folders', {}, deps, 'Вид folders — у узла: связки папок окно своим видом не отдаёт'],
    ['toString' as ViewName, {}, deps, 'Неизвестный вид: toString'],
  ]
  // Passing an Error makes `toThrow` compare the whole message, whereas a string would also match
  // a part of it.
  for (const [view, params, record, message] of cases)
    expect(() => new LocalClient(record).watch(view, params as never, vi.fn())).toThrow(
      new Error(`[LocalClient] ${message}`),
    )
})

test('reports which views, commands and options it supports', () => {
  // The client has no dependencies at all, yet `chats` counts as supported: the answers describe
  // what the client implements, not what this instance was given.
  const client = new LocalClient({})
  expect(client.supports('chats')).toBe(true)
  expect(client.supports('folders')).toBe(false)
  expect(client.supportsViewOption('timeline', 'win')).toBe(true)
  expect(client.supportsViewOption('timeline', 'patch')).toBe(false)
  expect(client.supportsOption('invite.create', 'expiresInHours')).toBe(true)
  // Options are judged per command, so the same option is accepted for one and denied for another.
  expect(client.supportsOption('chat.join', 'expiresInHours')).toBe(false)
  expect(client.supportsOption('send', 'password')).toBe(false)
})
