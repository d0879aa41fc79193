/*
 * Measures how much data members upload during a sync, in KB instead of time. Each case builds a
 * new `SyncRoom`, gives the members their logs, lets one more connect or catch up, and reads the
 * upload from `room.sync`. Where there is a baseline, it is the size of the messages that the
 * member lacks.
 */
import { bench } from '../bench'
import { lengthOf, messagesFrom, SyncRoom } from '../support/sync-room'

const HOUR_MS = 3_600_000
const DAY_MS = 24 * HOUR_MS

const log = messagesFrom(Date.now() - 3 * DAY_MS, 250)
const missed = messagesFrom(Date.now() - 5 * HOUR_MS, 200)

const namesOf = (count: number) => Array.from({ length: count }, (_, at) => `member ${at}`)

/** Creates a chat whose members all have the same log. */
async function roomOf(count: number, log: ReturnType<typeof messagesFrom>) {
  const names = namesOf(count)
  const room = new SyncRoom(names)
  const members = names.map((name) => room.join(name))
  // Every member must hold the log before `room.sync` is called, since the measure is about what
  // they send from it.
  for (const { storage } of members) await storage.logRawEvents(log)
  return { room, members }
}

/** Returns what all members upload when somebody joins. */
async function uploadedForNewcomer(count: number): Promise<number> {
  const { room } = await roomOf(count, log)
  const newcomer = room.join('newcomer')
  const uploaded = await room.sync(newcomer)
  // A small upload means nothing if events were lost, so the newcomer must end up with the whole
  // log.
  if (newcomer.storage.events.size !== log.length) throw new Error('Some events are missing')
  return uploaded / 1000
}

export default bench({
  in: 'node',
  measures: [
    ...[5, 20].map((count) => ({
      name: `uploaded by ${count} members for a newcomer, against the log`,
      atMost: 1.5,
      unit: 'KB',
      bare: () => lengthOf(log) / 1000,
      ours: () => uploadedForNewcomer(count),
    })),
    {
      name: 'uploaded by 5 members for one who missed 200 messages, against those messages',
      atMost: 2,
      unit: 'KB',
      bare: () => lengthOf(missed) / 1000,
      async ours() {
        const { room, members } = await roomOf(5, log)
        const [away, ...others] = members
        // All but the first member get the missed messages, so that member lacks exactly these.
        for (const { storage } of others) await storage.logRawEvents(missed)
        const uploaded = await room.sync(away!)
        if (away!.storage.events.size !== others[0]!.storage.events.size)
          throw new Error('Some events are missing')
        return uploaded / 1000
      },
    },
    {
      name: 'uploaded when a member connects who keeps 7 days of a year',
      atMost: 64,
      unit: 'KB',
      async ours() {
        // Makes 365 batches of 20 messages, 7,300 in all, with starts from 1 to 365 days ago.
        const year = Array.from({ length: 365 }, (_, day) =>
          messagesFrom(Date.now() - (day + 1) * DAY_MS, 20),
        ).flat()
        const { room } = await roomOf(5, year)
        // A function, so the limit moves along with the clock each time it is asked.
        const horizonMs = () => Date.now() - 7 * DAY_MS
        const forgetful = room.join('forgetful', { horizonMs })
        // The member starts with all that its own limit allows, while the other five hold the full
        // year.
        const kept = year.filter(({ wallClockTime }) => wallClockTime.getTime() >= horizonMs())
        await forgetful.storage.logRawEvents(kept)
        return (await room.sync(forgetful)) / 1000
      },
    },
  ],
})
