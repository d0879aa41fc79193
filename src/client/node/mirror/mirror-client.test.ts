/*
 * Plays the node by hand and checks how the client copes with its frames. Each test connects with
 * a hello, feeds in raw frames through receive, and looks at what the watch listeners were given
 * or what the client sent. The first watch of a client has tag 1, which is why the view and patch
 * frames carry 1.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { scriptedNode } from '@test/support/scripted-node'
import { ReadCursorManager } from '@/chat/signals/cursors'
import type { NodeRecord } from '../readers'

const HELLO = { views: ['chats', 'timeline'], options: { timeline: ['patch', 'retune'] } }

// The odd frames make the client warn and log errors, which would flood the test output.
beforeEach(() => {
  for (const level of ['warn', 'error'] as const) vi.spyOn(console, level).mockReturnValue()
})

/** Connects a client to a node that the test plays. */
function connect(hello: unknown = HELLO) {
  const sent: NodeRecord[] = []
  const { client, receive } = scriptedNode((frame) => sent.push(frame))
  receive({ hello })
  return { client, sent, receive: (frame: unknown) => receive(frame as NodeRecord) }
}

it('survives frames of any shape, and handles the next one', () => {
  const { client, receive } = connect()
  const titles: string[][] = []
  client.watch('chats', {}, (rows) => titles.push(rows.map(({ title }) => title)))
  const odd = [null, undefined, true, -1, '', 'odd', [], [null], {}, { id: {} }]
  for (const [at, value] of odd.entries()) {
    for (const name of ['hello', 'view', 'patch', 'ok', 'err', 'unknown'])
      receive({ [name]: value })
    receive({ hello: { views: value, commands: value, options: value } })
    receive({ view: 1, seq: value, state: value })
    // A good snapshot at 1 makes 2 the next number, so the patches below are not turned away for
    // their number alone.
    receive({ view: 1, seq: 1, state: { chats: [{ id: 'a', title: 'Tea' }] } })
    receive({ patch: 1, seq: 2, ops: value, fields: value })
    receive({ patch: 1, seq: 2, ops: [value, { op: value }, { op: 'range', rows: value }] })
    // The title differs in each round, so a row left from an earlier one cannot satisfy the check.
    receive({ view: 1, seq: 1, state: { chats: [{ id: 'a', title: `after ${at}` }] } })
    expect(titles.at(-1)).toEqual([`after ${at}`])
  }
})

it('takes over which messages came late, if there are any', () => {
  const { client, receive } = connect()
  const cursors = new ReadCursorManager()
  client.watch('chats', {}, (rows) => rows.forEach((row) => cursors.showListed(row)))
  const list = (late: unknown) =>
    receive({ view: 1, seq: 1, state: { chats: [{ id: 'tea', read: 9, late }] } })
  list([])
  expect(cursors.lateMessages('tea')).toBeUndefined()
  list([{ id: 'a', pos: 5 }])
  // The one late message at 5 is both ends of the range, and read 9 comes out as readAt 10.
  expect(cursors.lateMessages('tea')).toEqual({ from: 5, to: 5, readAt: 10 })
  list([])
  expect(cursors.lateMessages('tea')).toBeUndefined()
})

it('aims a named watch elsewhere, and takes only the difference', () => {
  const { client, sent, receive } = connect()
  const shown: string[] = []
  const watch = (limit: number) =>
    client.watch(
      'timeline',
      { chat: 'tea', limit },
      ({ messages }) => shown.push(`${limit}: ${messages.map(({ id }) => id).join()}`),
      { as: 'timeline' },
    )
  const stopFirst = watch(1)
  receive({ view: 1, seq: 4, state: { messages: [{ id: 'b' }] } })
  // The shared name lets this watch take over tag 1. It sends seq 4, the last state it holds, so
  // the node can answer with a patch.
  const stopSecond = watch(2)
  // Stopping the replaced watch must not end its successor: the only unwatch expected below comes
  // from stopSecond.
  stopFirst()
  // Number 5 follows the snapshot's 4, and the new row lands in front of the kept "b". Only the
  // second listener hears of it.
  receive({ patch: 1, seq: 5, ops: [{ op: 'range', rows: [{ id: 'a' }] }] })
  expect(shown).toEqual(['1: b', '2: a,b'])
  stopSecond()
  expect(sent).toEqual([
    { watch: 'timeline', tag: 1, origin: 'user', chat: 'tea', limit: 1, patch: true },
    { watch: 'timeline', tag: 1, origin: 'user', chat: 'tea', limit: 2, patch: true, seq: 4 },
    { unwatch: 1 },
  ])
})
