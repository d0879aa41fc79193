/*
 * Checks that a device gets exactly one local user, and that its settings survive concurrent
 * writes and merges from other devices. Every test starts with a fresh database whose user already
 * exists, with its id in `id`. Local edits are stamped with the clock, while merges bring their
 * own stamps, so the merge tests use small numbers such as 10 and 30 to decide which value is
 * newer. Results are checked both in what a method returns and in the stored row.
 */
import { beforeEach, describe, expect, it, vi } from 'vitest'
import { ChatDatabase, DEFAULT_AUTO_DOWNLOAD } from '../database'
import { syncableSettings } from '../settings/stamps'

let count = 0
const makeDatabase = () => new ChatDatabase(`local-user-${++count}`)

let db: ChatDatabase
let id: string
beforeEach(async () => {
  db = makeDatabase()
  id = (await db.ensureLocalUser()).id
})

/**
 * Reads the row back from the table, so that a test sees what was written and not just what a
 * method returned.
 */
const stored = async (from = db) => (await from.localUsers.toArray())[0]!

// Two instances with one name open the same database, as two tabs do. Both may find no user at
// first, but `ensureLocalUser` looks again inside its write transaction, where the second one
// finds the row that the first one added.
it('creates one local user per device, even if two tabs ask at once', async () => {
  const name = `local-user-${++count}`
  const tabs = [new ChatDatabase(name), new ChatDatabase(name)]
  const [one, other] = await Promise.all(tabs.map((tab) => tab.ensureLocalUser()))
  expect(one).toEqual(other)
  expect(await tabs[0]!.localUsers.count()).toBe(1)
  expect(one!.id).toBe(`local-${one!.deviceId}`)
  // The trailing hyphen belongs to the id: the first nine characters of a UUID are eight hex
  // digits and a hyphen.
  expect(one!.deviceId).toMatch(/^device-\d{13}-[0-9a-f]{8}-$/)
  expect(one!.settings).toMatchObject({ language: 'en', mediaAutoDownload: DEFAULT_AUTO_DOWNLOAD })
})

describe('local settings changes', () => {
  it('stamp only account settings, including removed ones', async () => {
    const before = Date.now()
    const settings = await db.updateLocalUserSettings(id, { theme: undefined, sidebarWidth: 300 })
    expect(settings).not.toHaveProperty('theme')
    const user = await stored()
    expect(user.settings).toEqual(settings)
    expect(Object.keys(user.settingsStamps!)).toEqual(['theme'])
    expect(user.settingsStamps!['theme']).toBeGreaterThanOrEqual(before)
  })

  // Each update writes the whole settings object. Both are kept only because the row is read
  // inside the same write transaction; a copy read earlier would undo the other tab's change.
  it('are both kept when two tabs write at once', async () => {
    const other = new ChatDatabase(db.name)
    await Promise.all([
      db.updateLocalUserSettings(id, { theme: 'light' }),
      other.updateLocalUserSettings(id, { language: 'ru' }),
    ])
    expect((await stored()).settings).toMatchObject({ theme: 'light', language: 'ru' })
  })
})

describe('merging settings from another device', () => {
  it('records the newer stamp of an unchanged value, so that an older value loses later', async () => {
    await db.mergeLocalUserSettings(id, { theme: 'light' }, { theme: 10 })
    const repeated = await db.mergeLocalUserSettings(id, { theme: 'light' }, { theme: 30 })
    expect(repeated).toMatchObject({ settings: { theme: 'light' }, changed: {} })
    // The repeated value raised the stored stamp from 10 to 30, so 20 loses here. Against 10 it
    // would have won.
    const late = await db.mergeLocalUserSettings(id, { theme: 'blue' }, { theme: 20 })
    expect(late).toMatchObject({ settings: { theme: 'light' }, changed: {} })
  })

  it('writes nothing when neither value nor stamp changes', async () => {
    await db.mergeLocalUserSettings(id, { theme: 'light' }, { theme: 10 })
    // Spied on only now, because the first merge has to write.
    const write = vi.spyOn(db.localUsers, 'update')
    await db.mergeLocalUserSettings(id, { theme: 'light' }, { theme: 10 })
    // Stamp 9 loses to 10, and `sidebarWidth` is not an account setting, so the row stays as it
    // is.
    await db.mergeLocalUserSettings(id, { theme: 'blue', sidebarWidth: 1 }, { theme: 9 })
    expect(write).not.toHaveBeenCalled()
  })

  it('removes a key but keeps its stamp, so that a newer value is accepted', async () => {
    await db.mergeLocalUserSettings(id, { theme: 'light' }, { theme: 10 })
    // Without a stamp, a removal skips the comparison and applies at once.
    const removed = await db.mergeLocalUserSettings(id, { theme: undefined }, {})
    // Compares the keys, because `toEqual` treats a key with the value undefined as absent.
    expect(Object.keys(removed.changed)).toEqual(['theme'])
    expect(removed.settings).not.toHaveProperty('theme')
    expect((await stored()).settingsStamps).toEqual({ theme: 10 })
    const next = await db.mergeLocalUserSettings(id, { theme: 'blue' }, { theme: 11 })
    expect(next.changed).toEqual({ theme: 'blue' })
  })

  it('converges on both devices regardless of order and clock skew', async () => {
    const [laptop, phone] = [db, makeDatabase()]
    const phoneId = (await phone.ensureLocalUser()).id
    // Fakes only the date, so that the timers the database may depend on keep running.
    vi.useFakeTimers({ toFake: ['Date'], now: 5_000_000 })
    await laptop.updateLocalUserSettings(id, { theme: 'light', language: 'ru' })
    vi.setSystemTime(1000)
    await phone.updateLocalUserSettings(phoneId, { theme: 'blue', recordMode: 'note' })
    vi.useRealTimers()
    // Both rows are read before either merge, so the laptop really receives the phone's losing
    // theme, stamped 1000 against its own 5,000,000.
    const [ofLaptop, ofPhone] = [await stored(laptop), await stored(phone)]
    await phone.mergeLocalUserSettings(phoneId, ofLaptop.settings, ofLaptop.settingsStamps!)
    await laptop.mergeLocalUserSettings(id, ofPhone.settings, ofPhone.settingsStamps!)
    const [one, other] = [await stored(laptop), await stored(phone)]
    expect(syncableSettings(one.settings)).toEqual(syncableSettings(other.settings))
    expect(one.settingsStamps).toEqual(other.settingsStamps)
    expect(one.settings).not.toHaveProperty('recordMode')
  })
})

it('rejects settings for an unknown user', async () => {
  const error = 'Настройки некуда записать: пользователь nobody в базе не найден'
  await expect(db.updateLocalUserSettings('nobody', { theme: 'light' })).rejects.toThrow(error)
  // Even an empty merge is rejected, because the user is looked up before anything is compared.
  await expect(db.mergeLocalUserSettings('nobody', {}, {})).rejects.toThrow(error)
  expect(await db.localUsers.count()).toBe(1)
})
