/*
 * Tests that clients which receive the same history in different orders, with losses and repeats,
 * hold the same values once they have exchanged state. Random histories are turned into envelopes
 * and fed to separate clients, which then pull missing records from each other. The outcome is
 * compared with `expectedValues`, a simple model that sees the whole history at once and shares no
 * code with the service's rules. Announced digests must match as well, and a further pull must
 * find nothing to fetch.
 */
import fc from 'fast-check'
import { expect, test, vi } from 'vitest'
import { buildDeclarationEvent, buildValueEvent } from '@/protocol/events/collection-events'
import { bindEnvelope } from '@/protocol/events/envelope'
import type { ProtocolEvent, TransportEnvelope } from '@/protocol/types'
import { ChatDatabase } from '@/storage/database'
import { builtinDescription } from '../rules/kinds'
import { DAY_MICROS } from '../rules/records'
import { CollectionService } from './collection-service'

const CHAT = 'chat'
const PLACE = { owner: 'anna', name: 'x.list' }
/** Boris leaves on this day, which a client learns at some point of its history. */
const EXIT_DAY = 6

/**
 * The clients' clock stands at day 10, so no step is too far ahead, and Boris's records can fall
 * on either side of his exit.
 */
const day = fc.integer({ min: 1, max: 9 })
const record = fc.record({
  day,
  author: fc.constantFrom('anna', 'boris', 'clara'),
  key: fc.constantFrom('a', 'b'),
  isRemoval: fc.boolean(),
})
/**
 * Repeated constants act as weights: "m" is twice as likely as "o", and one declaration in four is
 * a deletion. A changing `p` moves records into other chunks.
 */
const declaration = fc.record({
  day,
  w: fc.constantFrom('o', 'm', 'm'),
  p: fc.constantFrom(1, 4, 30),
  del: fc.constantFrom(false, false, false, true),
})
type Written = typeof record extends fc.Arbitrary<infer Value> ? Value : never
type Declared = typeof declaration extends fc.Arbitrary<infer Value> ? Value : never
type Step = (Written | Declared) & { id: string; ts: number }

/**
 * A value's state carries the step's own time, and a removal has an empty body. Declarations
 * always come from Anna, the owner, and inherit `h: 0` from `pins`, so no record is lost to the
 * horizon.
 */
function envelopeOf(step: Step): TransportEnvelope {
  const { id, ts } = step
  const event =
    'key' in step
      ? buildValueEvent(step.author, {
          ...PLACE,
          key: step.key,
          body: step.isRemoval ? {} : { t: { y: 'message', i: 'm' }, s: { t: ts } },
        })
      : buildDeclarationEvent('anna', {
          ...PLACE,
          description: { ...builtinDescription('pins')!, w: step.w, p: step.p },
          del: step.del,
        })
  return { v: 3, id, c: CHAT, ts, e: JSON.stringify(bindEnvelope(event, { chatId: CHAT, id, ts })) }
}

/** Computes the values from the whole history at once. */
function expectedValues(history: Step[]): Record<string, number> {
  const steps = history.toSorted((a, b) => a.ts - b.ts)
  const declared = steps.filter((step) => 'w' in step)
  const cutoff = declared.findLast(({ del }) => del)?.ts ?? 0
  const first = declared.find(({ del }) => !del)
  const values: Record<string, number> = {}
  // Covers both a history without declarations and one that ends in a deletion. After this line
  // `first` is certain to exist.
  if (declared.at(-1)?.del !== false) return values
  for (const step of steps.filter((each) => 'key' in each)) {
    // The first description also governs earlier records, as in `governingDescription`. With a
    // deletion on day 1 and a description on day 3, a record of day 2 still counts.
    const rule = step.ts < first!.ts ? first : declared.findLast(({ ts }) => ts < step.ts)
    if (step.ts < cutoff || rule!.del || (step.author !== 'anna' && rule!.w === 'o')) continue
    if (step.author === 'boris' && step.day >= EXIT_DAY) continue
    if (step.isRemoval) delete values[step.key]
    else values[step.key] = step.ts
  }
  return values
}

/**
 * Each client has its own database under a random name, so records can pass between clients only
 * through `receive`.
 */
function createClient() {
  const db = new ChatDatabase(`any-order-${crypto.randomUUID()}`)
  const unused = () => {
    throw new Error('These clients only receive')
  }
  // `levelAt` reads this variable at each call, so Boris keeps his seat at all times until the
  // client learns of his exit.
  let exitAt = Infinity
  const service = new CollectionService({
    db,
    roleAt: async () => ({
      levelAt: (did, ts) => (did === 'boris' && ts >= exitAt ? undefined : 10),
      knows: () => true,
      fingerprint: String(exitAt),
    }),
    now: () => 10 * DAY_MICROS,
    announceAgain() {},
    declarationsApplied: async () => {},
    clockOffset: unused,
    ownDid: unused,
    mayPublish: unused,
    newId: unused,
    seal: unused,
    send: unused,
    publishDeclaration: unused,
  })
  function receive(envelope: TransportEnvelope) {
    const event: ProtocolEvent = JSON.parse(envelope.e)
    return event.T === 'SC'
      ? service.intake.receiveDeclaration(CHAT, envelope.id, event)
      : service.intake.receiveValue(CHAT, envelope, event)
  }
  function learnOfExit() {
    // Must be set before `followRoles`, so that the service judges by the new roles.
    exitAt = EXIT_DAY * DAY_MICROS
    return service.intake.followRoles(CHAT)
  }
  return { db, service, receive, learnOfExit }
}

type Client = ReturnType<typeof createClient>

/** Runs one state exchange, and returns how many records it fetched. */
async function pull({ service, receive }: Client, { service: peer }: Client): Promise<number> {
  // Data flows one way, from the peer to this client. Only partitions that the peer announces are
  // compared, and `wanted` then decides which of the lacking records to fetch.
  const lists = await peer.partitionIds(CHAT, Object.keys(await peer.announce(CHAT)))
  const own = await service.partitionIds(CHAT, Object.keys(lists))
  const idsIn = (each: typeof lists) =>
    Object.values(each)
      .flatMap(Object.values<string[]>)
      .flat()
  const lacking = idsIn(lists).filter((id) => !idsIn(own).includes(id))
  const ids = await service.intake.wanted(CHAT, lacking)
  await service.intake.receiveBatch(CHAT, await peer.envelopesByIds(CHAT, ids), receive)
  return ids.length
}

/**
 * Adding the position to the time keeps times distinct within a day, so the order of the ids never
 * has to break a tie.
 */
const histories = fc
  .array(fc.oneof({ arbitrary: record, weight: 3 }, declaration), { minLength: 4, maxLength: 12 })
  .map((steps) =>
    steps.map((step, at) => ({ ...step, id: `e${at}`, ts: step.day * DAY_MICROS + at })),
  )
  .chain((history) => {
    // Records may be lost or doubled. Declarations and the exit always arrive, through the log.
    const arrivals = fc.subarray(history).chain((some) => {
      const all = [
        ...some,
        ...history.filter((step) => 'w' in step),
        ...some.slice(0, 2),
        'exit' as const,
      ]
      // A minimum length equal to the full length keeps every item and only shuffles them.
      return fc.shuffledSubarray(all, { minLength: all.length })
    })
    // `arrivals` is drawn twice, independently, which gives two clients different losses and
    // orders.
    return fc.tuple(fc.constant(history), arrivals, arrivals)
  })

test('clients end equal after state sync, in whatever order a history reaches them', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const converges = fc.asyncProperty(histories, async ([history, ...orders]) => {
    // One client knows all rules before any record, so no valid record is lost for everybody.
    const informed = [
      'exit' as const,
      ...history.toSorted((a, b) => Number('key' in a) - Number('key' in b)),
    ]
    const clients: Client[] = []
    for (const order of [informed, ...orders]) {
      const client = createClient()
      clients.push(client)
      // Steps are awaited one by one, because the order of arrival is what the test varies.
      for (const step of order)
        await (step === 'exit' ? client.learnOfExit() : client.receive(envelopeOf(step)))
    }
    // Covers each pair in both directions, since a pull only helps the client that makes it.
    const pairs = clients.flatMap((one) => clients.map((other) => [one, other] as const))
    for (const [one, other] of pairs) await pull(one, other)

    const digests = await clients[0]!.service.announce(CHAT)
    for (const client of clients) {
      const values = await client.service.values(CHAT, PLACE.owner, PLACE.name)
      expect(Object.fromEntries(values.map(({ key, ts }) => [key, ts]))).toEqual(
        expectedValues(history),
      )
      // Equal values are not enough: differing digests would show that the clients still hold
      // different records.
      expect(await client.service.announce(CHAT)).toEqual(digests)
      // Anything fetched here would mean that clients keep asking for records they do not retain.
      expect(await pull(client, clients[0]!)).toBe(0)
    }
    for (const { service, db } of clients) {
      service.dispose()
      await db.delete()
    }
  })
  // The fixed seed repeats the same 25 histories on each run, so a failure can be reproduced.
  await fc.assert(converges, { numRuns: 25, seed: 1 })
})
