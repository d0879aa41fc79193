/*
 * Times how Boris takes in 10,000 records from sync answers, first into empty tables and then
 * again from a second member who serves the same records. Setup seats three members in one chat,
 * has Anna seal the records, and wraps them into answers from her and from Vera. Boris receives
 * Anna's answers once, and the rows that result become the material for the baseline. The later
 * measures need his tables full, which `timeFromEmpty` leaves them.
 */
import { inGroups } from '@/base/in-groups'
import { sealEvent } from '@/chat/send/sealing'
import { openUnder } from '@/keys/epochs/epoch-seals'
import { ECDSA_SHA256 } from '@/protocol/crypto/ecdsa'
import { opaqueId, utf8 } from '@/protocol/encoding'
import { syncFrameKind } from '@/protocol/events/envelope'
import { nowMicroseconds } from '@/protocol/time'
import type { TransportEnvelope } from '@/protocol/types'
import { MAX_STATE_RECORDS_PER_CRS } from '@/sync/wire/frames'
import { invite, join } from '@test/support/chat/joining'
import { bench } from '../bench'
import { createGroup, type OfflineMember, offlineMember } from '../support/offline-member'
import { sealPins } from '../support/pin-records'
import { transactionsDuring } from '../support/transactions-during'

const RECORDS = 10_000
const { subtle } = crypto

const anna = await offlineMember('anna')
const boris = await offlineMember('boris')
const vera = await offlineMember('vera')
const chatId = await createGroup(anna, 'Tea')
for (const { service, avatar } of [boris, vera])
  await join(service, avatar, await invite(anna.service, anna.avatar, chatId))
// Boris joined before Vera, so the envelopes she sent on joining are handed to him here. He would
// otherwise not know the member who serves the second set of answers.
for (const envelope of vera.socket.sent) await boris.service.ingestTransport(envelope, 'live')

const { db, service } = boris
const groups = inGroups(await sealPins(anna, chatId, RECORDS), MAX_STATE_RECORDS_PER_CRS)
/**
 * Both sets carry the same sealed records in the same groups. They differ in the member who
 * answers and in the ids of the frames.
 */
const [fromAnna, fromVera] = [await answersOf(anna), await answersOf(vera)]
const keys = (await service.keys.chatKeys.getSendingPair(chatId))!
const signer = await subtle.generateKey({ name: 'ECDSA', namedCurve: 'P-256' }, false, [
  'sign',
  'verify',
])
const signed = utf8('x'.repeat(400))
/**
 * One signature, made in advance, is verified again for each record in the baseline, which costs
 * as much as verifying different ones of that size.
 */
const signature = await subtle.sign(ECDSA_SHA256, signer.privateKey, signed)

// Like the app, listen to the changed values.
service.collections.onValue(() => {})
// Has to finish before the rows are read below, because `storeBare` writes these very copies back.
await receive(fromAnna)
const [records, values] = [
  await db.collectionRecords.toArray(),
  await db.collectionValues.toArray(),
]

export default bench({
  in: 'chromium',
  measures: [
    {
      name: `${RECORDS} records, from the first answer until the last value is stored`,
      atMost: 2.5,
      bare: () => timeFromEmpty(storeBare),
      ours: () => timeFromEmpty(() => receive(fromAnna)),
    },
    {
      name: 'the same answers from a second member',
      atMost: 2,
      // The least that a repeated answer costs: open it, parse it, and look its records up by id.
      // Nothing is written, as the records are already there.
      async bare() {
        for (const { e } of fromVera) {
          const { srec }: { srec: TransportEnvelope[] } = JSON.parse(
            await openUnder(keys.meta.key, e),
          )
          await db.collectionRecords.bulkGet(srec.map(({ id }) => id))
        }
      },
      ours: () => receive(fromVera),
    },
    {
      name: 'writes caused by the second member',
      atMost: 0,
      unit: 'transactions',
      async ours() {
        const opened = await transactionsDuring(() => receive(fromVera))
        return opened.filter(({ mode }) => mode === 'readwrite').length
      },
    },
  ],
})

/** Seals the sync answers in which a member serves all records. */
function answersOf({ service: chats, avatar }: OfflineMember): Promise<TransportEnvelope[]> {
  const seal = (srec: TransportEnvelope[]) => {
    // Each frame gets its own `rid` and binding id, so two frames with equal records are still
    // separate events.
    const frame = { T: 'CRS', S: avatar.did, D: avatar.name, rid: opaqueId(), chunks: [], srec }
    const binding = { chatId, id: opaqueId(), ts: nowMicroseconds() }
    return sealEvent(chats, avatar, frame, binding, { cl: syncFrameKind('CRS') })
  }
  return Promise.all(groups.map(seal))
}

/** Hands the frames to Boris, and resolves once he has taken in the records of all of them. */
function receive(frames: readonly TransportEnvelope[]): Promise<void> {
  const { intake } = service.collections
  const receiveBatch = intake.receiveBatch.bind(intake)
  // The answers were sealed during setup, so the tag of the current session is added to them on
  // handing over. Without an open session this line throws.
  const rt = service.sync!.sessionOf(chatId)!.tag!
  let left = frames.length
  return new Promise((done) => {
    // Intercepts the intake to learn when records have been taken in, since `ingestTransport` is
    // not awaited. It counts one batch per frame: with three frames, the first two calls return
    // and the third restores the original and resolves. An empty list would never resolve.
    intake.receiveBatch = async (...batch) => {
      await receiveBatch(...batch)
      if (--left) return
      intake.receiveBatch = receiveBatch
      done()
    }
    // Starts all frames without waiting in between, so the interception above must already be in
    // place.
    for (const frame of frames) void service.ingestTransport({ ...frame, rt }, 'live')
  })
}

async function timeFromEmpty(store: () => Promise<void>): Promise<number> {
  // Emptying the tables happens before the clock starts, and counting the values after it stops.
  // The count guards against a fast result that comes from lost records.
  await Promise.all([db.collectionRecords.clear(), db.collectionValues.clear()])
  const start = performance.now()
  await store()
  const taken = performance.now() - start
  if ((await db.collectionValues.count()) !== RECORDS) throw new Error('A value is missing')
  return taken
}

async function storeBare(): Promise<void> {
  // Per record: two decryptions, two parses and one verification. The results are dropped, because
  // the rows to store were prepared during setup.
  const open = async ({ e, p }: TransportEnvelope) => {
    JSON.parse(await openUnder(keys.meta.key, e))
    JSON.parse(await openUnder(keys.content.key, p!))
    await subtle.verify(ECDSA_SHA256, signer.publicKey, signature, signed)
  }
  for (const [at, group] of groups.entries()) {
    await Promise.all(group.map(open))
    // Computes the slice from the length of the group, so all groups must be equally long. With
    // groups of 500, the third one covers 1,000 up to 1,500.
    const range = [at * group.length, (at + 1) * group.length]
    await db.transaction('rw', db.collectionRecords, db.collectionValues, async () => {
      await db.collectionRecords.bulkPut(records.slice(...range))
      await db.collectionValues.bulkPut(values.slice(...range))
    })
  }
}
