/*
 * Drives the intake and a lane with stub collaborators, so that each test decides when a decode or
 * handler ends and can check the queues in between. Handlers append ids or chats to a list, and
 * the order of that list is what most tests compare. Errors are provoked on purpose, so
 * console.error is silenced before each test.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { sleep } from '@/base/sleep'
import { until } from '@test/support/until'
import type { TransportEnvelope } from '@/protocol/types'
import { type DecodedEnvelope, EnvelopeDispatcher, ReceiveIntake } from './lanes'

beforeEach(() => void vi.spyOn(console, 'error').mockReturnValue())

/**
 * Lets queued async steps run as far as they can. Decodes held open by a test stay pending, so the
 * state checked afterwards is stable.
 */
const settled = () => sleep()

type End = 'opened' | 'dropped' | 'broken'

/**
 * Creates an intake whose decode calls the test resolves by hand. Ids start with the event type.
 */
function openIntake() {
  const open = new Map<string, (end: End) => void>()
  const handled: string[] = []
  const intake = new ReceiveIntake({
    checkDuplicate: async () => false,
    async decode(transport, arrival) {
      // The resolver is stored under the envelope's id, so a test ends this decode by calling it
      // with the wanted outcome.
      const end = await new Promise<End>((resolve) => open.set(transport.id, resolve))
      // Without this, the keys would list finished decodes too. As it is, they name just the
      // running ones, in the order they started.
      open.delete(transport.id)
      if (end === 'broken') throw new Error('no')
      if (end === 'dropped') return undefined
      // The type picks the lane: 'M-4' gives 'M', which is routed, while 'BRS-opened' gives 'BRS',
      // which goes to the bytes lane after decoding.
      const metadata = { T: transport.id.split('-')[0]!, S: 'did' }
      return { transport, metadata, content: null, arrival, needsDecryption: true }
    },
    handleBytes: async ({ transport }) => handled.push(`bytes ${transport.id}`),
    async route({ transport }) {
      handled.push(transport.id)
      // The id is recorded before the throw, so a failed route still shows up in the list.
      if (transport.id === 'M-bad') throw new Error('no')
    },
  })
  const admit = (id: string, more?: Partial<TransportEnvelope>) =>
    intake.admit({ v: 3, id, c: 'chat', ts: 1, e: 'e', ...more }, 'live')
  return { intake, open, handled, admit }
}

it('decodes at most four envelopes at once and frees a slot on success, drop or failure', async () => {
  const { intake, open, handled, admit } = openIntake()
  const ids = ['M-bad', 'M-dropped', 'M-broken', 'M-4', 'M-5', 'M-6', 'M-7']
  const all = ids.map((id) => admit(id))
  await settled()
  expect([...open.keys()]).toEqual(ids.slice(0, 4))
  expect(intake).toMatchObject({ decoding: 4, decodeWaiting: 3 })

  // The freed slot passes to M-5, the first in the queue, which therefore appears last among the
  // keys.
  open.get('M-broken')!('broken')
  await settled()
  expect([...open.keys()]).toEqual(['M-bad', 'M-dropped', 'M-4', 'M-5'])
  open.get('M-bad')!('opened')
  open.get('M-dropped')!('dropped')
  await settled()
  expect(intake.decodeWaiting).toBe(0)
  // M-4 to M-7 are open here. Their entries are deleted only after this loop, when the awaiting
  // decodes continue.
  for (const end of open.values()) end('opened')
  // Resolves although one decode and one route threw, which shows that admit does not reject.
  await Promise.all(all)
  expect(handled).toEqual(['M-bad', 'M-4', 'M-5', 'M-6', 'M-7'])
  expect(intake).toMatchObject({ decoding: 0, peakDecoding: 4 })
})

it('handles file chunks sequentially without using a decode slot', async () => {
  const { intake, open, handled, admit } = openIntake()
  for (const id of ['M-1', 'M-2', 'M-3', 'BRS-opened']) void admit(id)
  void admit('BRS-1', { b: 'bytes' })
  void admit('BRS-2', { b: 'bytes' })
  await settled()
  // Four envelopes fill the slots and BRS-1 decodes beside them, which makes five. BRS-2 waits in
  // the bytes queue, not for a slot.
  expect(intake).toMatchObject({ decoding: 5, decodeWaiting: 0, bytesPending: 1 })

  // Its type is known only after decoding, so it joins the bytes queue behind BRS-2 and waits
  // there already decoded.
  open.get('BRS-opened')!('opened')
  await settled()
  expect(handled).toEqual([])
  open.get('BRS-1')!('opened')
  await settled()
  open.get('BRS-2')!('opened')
  await settled()
  expect(handled).toEqual(['bytes BRS-1', 'bytes BRS-2', 'bytes BRS-opened'])
})

it('keeps draining a lane after a handler fails and counts queued envelopes per chat', async () => {
  const handled: string[] = []
  const lane = new EnvelopeDispatcher('sync', async ({ transport }) => {
    handled.push(transport.id)
    if (transport.id === '1') throw new Error('no')
  })
  const push = (id: string, c: string) =>
    lane.push({ transport: { id, c } } as unknown as DecodedEnvelope)
  push('1', 'a')
  push('2', 'a')
  push('3', 'b')
  push('4', 'a')
  // The first push starts its handler synchronously, so envelope 1 has left the queue and 2, 3 and
  // 4 remain.
  expect(lane.pending).toBe(3)
  expect(lane.pendingByChat()).toEqual(new Map([['a', 2], ['b', 1]])) // prettier-ignore
  await settled()
  expect(handled).toEqual(['1', '2', '3', '4'])
})

it("handles the account's own storage before the chats that wait in a lane", async () => {
  const handled: string[] = []
  const lane = new EnvelopeDispatcher('sync', async ({ transport }) => handled.push(transport.c))
  for (const c of ['dev:a', 'dev:b', '__vbox:sync:1', 'dev:c', '__vbox:sync:2'])
    lane.push({ transport: { c } } as unknown as DecodedEnvelope)
  await settled()
  // The idle lane takes dev:a at once. The storage chats overtake only what is still queued, and
  // keep their own order.
  expect(handled).toEqual(['dev:a', '__vbox:sync:1', '__vbox:sync:2', 'dev:b', 'dev:c'])
})

it('handles history responses first, then requests, and announces last', async () => {
  const handled: string[] = []
  const lane = new EnvelopeDispatcher('sync', async ({ transport }) => handled.push(transport.id))
  for (const id of ['a1', 'a2', 'q1', 'r1', 'q2', 'r2'])
    lane.push({ transport: { id, c: 'dev:a', cl: id[0] } } as unknown as DecodedEnvelope)
  await settled()
  // a1 comes first because nothing else was queued when it was pushed.
  expect(handled).toEqual(['a1', 'r1', 'r2', 'q1', 'q2', 'a2'])
})

it("lets one sender's flood delay neither another's events nor smaller ones", async () => {
  const started: string[] = []
  const waiting: (() => void)[] = []
  const opening: (() => void)[] = []
  const intake = new ReceiveIntake({
    checkDuplicate: async () => false,
    async decode(transport, arrival) {
      // Only envelopes with a payload are held in decoding, so the flood of small ones passes
      // straight to its turns.
      if (transport.p) await new Promise<void>((open) => opening.push(open))
      const [S = ''] = transport.id.split(' ')
      return { transport, metadata: { T: 'M', S }, content: null, arrival, needsDecryption: true }
    },
    handleBytes: async () => {},
    async route({ transport: { id } }) {
      started.push(id)
      await new Promise<void>((finish) => waiting.push(finish))
    },
  })
  const admit = (id: string, more?: Partial<TransportEnvelope>) =>
    intake.admit({ v: 3, id, c: 'chat', ts: 1, e: 'e', ...more }, 'live')
  const flood = Array.from({ length: 300 }, (_, at) => `mallory ${at}`)
  const all = [...flood, 'anna'].map((id) => admit(id))
  await until(() => expect(started).toContain('anna'))
  // A small batched event counts as 1280 characters, so 200 of them make 256,000. The rest of the
  // flood waits, but Anna's event does not.
  expect(started).toEqual([...flood.slice(0, 200), 'anna'])
  // Each finished handler may let another start, so the loop waits for the next finisher to exist:
  // 300 from the flood and one from Anna.
  for (let done = 0; done < 301; done++) {
    await until(() => expect(waiting.length).toBeGreaterThan(done))
    waiting[done]!()
  }
  await Promise.all(all)
  expect(started.filter((id) => id !== 'anna')).toEqual(flood)

  const large = { p: 'x'.repeat(1_000_000) }
  for (let at = 0; at < 6; at++) void admit(`mallory large ${at}`, large)
  // Four of the six large envelopes hold the slots, which leaves two waiting.
  await until(() => expect(intake.decodeWaiting).toBe(2))
  void admit('boris')
  await until(() => expect(intake.decodeWaiting).toBe(3))
  opening[0]!()
  await until(() => expect(started).toContain('boris'))
  // Boris's small envelope takes the freed slot ahead of both large ones, then hands it to the
  // first of them, so one still waits.
  expect(intake.decodeWaiting).toBe(1)
})
