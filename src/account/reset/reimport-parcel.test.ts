/*
 * Takes one account file through its whole stay in the parcel database, with and without
 * `indexedDB.databases`.
 */
import { expect, test } from 'vitest'
import {
  discardReimportParcel,
  leaveReimportParcel,
  peekReimportParcel,
  readReimportParcel,
} from './reimport-parcel'

// The methods are bound because native ones throw when called on a plain object.
test.each([
  ['lists its databases', indexedDB],
  [
    'cannot list its databases',
    {
      open: indexedDB.open.bind(indexedDB),
      deleteDatabase: indexedDB.deleteDatabase.bind(indexedDB),
    },
  ],
])('keeps the file until it is discarded, in a browser that %s', async (_, factory) => {
  const { indexedDB: own } = globalThis
  Object.assign(globalThis, { indexedDB: factory })
  try {
    // Without a list, this look creates the empty database and must still find no file.
    expect(await peekReimportParcel()).toBeUndefined()
    await leaveReimportParcel('file')
    expect(await peekReimportParcel()).toBeDefined()
    expect(await readReimportParcel()).toBe('file')
    await discardReimportParcel()
    expect(await readReimportParcel()).toBeUndefined()
  } finally {
    Object.assign(globalThis, { indexedDB: own })
  }
})
