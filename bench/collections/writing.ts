/*
 * Checks that writing and announcing stay cheap in a large collection. One group of 500 gets
 * 10,000 records through the intake, and a group of two serves as the small counterpart. Writes
 * are timed in both, an announce is compared with hashing the record ids, and the last measure
 * counts the transactions of an announce that has nothing new to tell. Both groups share one
 * database and one service, so a write into one can show whether it disturbs the other.
 */
import { inGroups } from '@/base/in-groups'
import { receiveSyncedRecord } from '@/chat/receive/apply/receive-synced-record'
import { opaqueId, sha256Hex } from '@/protocol/encoding'
import type { TransportEnvelope } from '@/protocol/types'
import { bench } from '../bench'
import { createGroup, offlineMember } from '../support/offline-member'
import { newPin, sealPins } from '../support/pin-records'
import { transactionsDuring } from '../support/transactions-during'

const WRITES = 200
const RECORDS = 10_000
const MEMBERS = 500

const anna = await offlineMember('anna')
const { db, service, avatar } = anna
const { collections } = service
const [crowd, pair] = [await groupOf(MEMBERS), await groupOf(2)]
const open = (envelope: TransportEnvelope) => receiveSyncedRecord(service, envelope)
// Batches of 500 make twenty calls. They are awaited in turn, and the count below then covers the
// whole table, where the other group has no values yet.
for (const group of inGroups(await sealPins(anna, crowd, RECORDS), 500))
  await collections.intake.receiveBatch(crowd, group, open)
if ((await db.collectionValues.count()) !== RECORDS) throw new Error('A value is missing')

const write = (chatId: string) => collections.write(chatId, newPin(avatar.did))

export default bench({
  in: 'chromium',
  measures: [
    {
      name: `${WRITES} writes into a collection of ${RECORDS}, in a group of ${MEMBERS}`,
      atMost: 1.5,
      async bare() {
        // Earlier runs left their writes in the small group, so it is emptied each time.
        // `timeWrites` starts its own clock afterwards, which keeps the deletion out of the
        // result.
        for (const table of [db.collectionRecords, db.collectionValues])
          await table.where({ chatId: pair }).delete()
        return timeWrites(pair)
      },
      ours: () => timeWrites(crowd),
    },
    {
      name: 'announce of that chat after one write',
      atMost: 3,
      async bare() {
        const ids = await db.collectionRecords.where({ chatId: crowd }).primaryKeys()
        sha256Hex(ids.sort().join(':'))
      },
      async ours() {
        // The write gives the announce something new to work out. It precedes the clock, so that
        // only the announce is timed.
        await write(crowd)
        const start = performance.now()
        await collections.announce(crowd)
        return performance.now() - start
      },
    },
    {
      name: 'reads for an announce of that chat after a write into another one',
      atMost: 0,
      unit: 'transactions',
      async ours() {
        // The first announce brings the large group up to date. After a write into the other
        // group, the second one should find its result still valid and open no transaction.
        await collections.announce(crowd)
        await write(pair)
        return (await transactionsDuring(() => collections.announce(crowd))).length
      },
    },
  ],
})

/** Creates a group whose other members have seats and join lines modelled on Anna's. */
async function groupOf(members: number): Promise<string> {
  const chatId = await createGroup(anna, `Group of ${members}`)
  // At this point Anna is the sole member, so the first seat and the first join line found are
  // hers.
  const seat = (await db.chatIntroductions.where({ chatId }).first())!
  const joinLine = (await db.messagesView.where({ chatId, type: 'avatar_introduction' }).first())!
  const dids = Array.from({ length: members - 1 }, (_, at) => `did:${at}`)
  await db.chatIntroductions.bulkPut(
    dids.map((did) => ({
      ...seat,
      id: opaqueId(),
      avatarId: did,
      avatarDid: did,
      roles: ['member'],
    })),
  )
  await db.messagesView.bulkPut(
    dids.map((did) => ({
      ...joinLine,
      id: opaqueId(),
      senderAvatarId: did,
      technicalData: { ...joinLine.technicalData!, avatarId: did, avatarDid: did },
    })),
  )
  // The rows above went straight into the database, past the service. Its membership state must be
  // refreshed after them, or it would go on with a group of one.
  await service.state.membershipCache.loadFromDB(chatId, db)
  service.state.membershipPeriods.invalidate(chatId)
  return chatId
}

async function timeWrites(chatId: string): Promise<number> {
  const start = performance.now()
  for (let at = 0; at < WRITES; at++) await write(chatId)
  // Writes may leave work for later, so the clock stops after the flush and that work counts.
  await collections.flush()
  return performance.now() - start
}
