import { getPersonalState } from '@/collections/personal/personal-state'
import {
  type LongreadTarget,
  parseReadingSpot,
  readingSpotOf,
  saveReadingSpot,
} from '@/collections/personal/reading-spots'
import type { PersonalRecordStore } from '@/collections/personal/record-store'
import { nowMicroseconds } from '@/protocol/time'

export type ReadingSpotObject = LongreadTarget

export const READING_SPOT_THROTTLE_MS = 5_000

/** Loads and saves reading spots. Failures are only logged, because reading works without spots. */
export function createReadingSpotWriter(deps = readingSpotDeps()) {
  let writtenAt = -Infinity
  function warn(error: unknown): undefined {
    console.warn('[Место чтения]', error)
  }

  return {
    load: (object: ReadingSpotObject): Promise<number | undefined> =>
      readingSpotOf(deps, object).catch(warn),

    /** Saves a spot, unless one was written in the last five seconds and `force` is not set. */
    async note(object: ReadingSpotObject, offset: number, length: number, force = false) {
      if (!force && Date.now() - writtenAt < READING_SPOT_THROTTLE_MS) return
      if (await saveReadingSpot(deps, object, offset, length).catch(warn)) writtenAt = Date.now()
    },
  }
}

/** Keeps reading spots in the account's personal state, which all its devices share. */
export function readingSpotDeps(): PersonalRecordStore {
  function personalState() {
    const state = getPersonalState()
    if (!state) throw new Error('The personal state has not started')
    return state
  }

  return {
    where: async () => personalState().storageTarget(),
    value: async (_chat, _owner, key) => ({ key, state: { c: personalState().readingSpot(key) } }),
    async write(_chat, { key, body }) {
      const read = parseReadingSpot({ key, state: 's' in body && body.s })
      if (!read) throw new Error('The record is not a reading spot')
      personalState().writeReadingSpot(key, { y: read.kind, i: read.id }, read.spot)
    },
    nowMicros: nowMicroseconds,
  }
}
