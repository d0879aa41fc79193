/*
 * Exercises `SharedPicture` on top of real `AccountRecords` whose storage is faked, so that a
 * write shows up as a call of `store`. Each test makes its own records and picture through
 * `setUp`, fills the account ports it needs, and then switches identities to drive publishing and
 * adoption. Both run in the background, so the tests poll with `until` before they look at the
 * calls.
 */
import { expect, it, vi } from 'vitest'
import { AccountRecords } from '@/collections/personal/account-records'
import type { AvatarRow } from '@/storage/schema'
import { setOwnIdentities } from '../current-user'
import { accountPorts } from '../ports'
import { SharedPicture } from './shared-picture'
import { until } from '@test/support/until'
import { useVirtualTime } from '@test/support/virtual-time'

function setUp() {
  const records = new AccountRecords()
  // Does nothing until the callback below has been given the listener for target changes.
  let switchTo = (_owner: string): void => {}
  const store = vi.fn(async () => {})
  records.connect(
    {
      watch: () => () => {},
      watchRemovals: () => () => {},
      value: async () => undefined,
      values: async () => [],
      removals: async () => new Map(),
      canWrite: async () => true,
      store,
    },
    (listener) => {
      switchTo = (owner) =>
        listener({ target: { chat: 'storage', owner }, syncing: true, isCaughtUp: true })
      return () => {}
    },
  )
  const picture = new SharedPicture(records)
  return {
    store,
    picture,
    // Changing the target does not by itself make the picture publish, so each switch also asks
    // for it, which retries a choice still held for that owner.
    switchTo: (owner: string) => {
      switchTo(owner)
      picture.publish()
    },
  }
}

it('gives a picture of another device to its own identity, also if it can be read only later', async () => {
  const { picture, switchTo } = setUp()
  let arrived = () => {}
  // Answering false keeps the picture wanted and its file listener in place, so `arrived` can
  // start a second attempt.
  const adopt = vi.fn(async () => false)
  accountPorts.fill({
    applyRemoteAvatarImage: adopt,
    onFileChanged(_, listener) {
      arrived = listener
      return () => {}
    },
  })
  switchTo('anna')
  const place = { chat: 'storage', owner: 'anna', name: 'settings' }
  const values = [{ key: 'avatar:image', state: { v: 'file' }, ts: 5 }]
  picture.apply({ place, values, isFirst: true, isCaughtUp: true, removals: async () => new Map() })
  switchTo('work')
  arrived()
  await until(() => expect(adopt).toHaveBeenCalledTimes(2))
  expect(adopt).toHaveBeenLastCalledWith('file', 5, { chat: 'storage', owner: 'anna' })
})

it('publishes a picture for the identity that it was chosen for', async () => {
  const { store, picture, switchTo } = setUp()
  const announce = vi.fn<() => Promise<string | undefined>>(async () => undefined)
  accountPorts.fill({ announceAvatarImageFile: announce })
  switchTo('anna')
  picture.choose('base64')
  await until(() => expect(announce).toHaveBeenCalledOnce())
  // The first attempt got no file id, so the choice is still held. Under `work` the owner differs
  // and nothing is announced; back under `anna` it goes through.
  announce.mockResolvedValue('file')
  switchTo('work')
  switchTo('anna')
  await until(() => expect(store).toHaveBeenCalledOnce())
  expect(announce.mock.calls).toEqual([
    [{ chat: 'storage', owner: 'anna' }, 'base64'],
    [{ chat: 'storage', owner: 'anna' }, 'base64'],
  ])
})

it('publishes a picture at the next start if the page was closed before it could', async () => {
  const { store, picture, switchTo } = setUp()
  accountPorts.fill({ announceAvatarImageFile: async () => 'new file' })
  const chosen: Partial<AvatarRow> = { did: 'anna', image: 'base64', imageStamp: 7 }
  setOwnIdentities([chosen as AvatarRow])
  switchTo('anna')
  const start = (ts: number) =>
    picture.apply({
      place: { chat: 'storage', owner: 'anna', name: 'settings' },
      values: [{ key: 'avatar:image', state: { v: 'file' }, ts }],
      isFirst: true,
      isCaughtUp: true,
      removals: async () => new Map(),
    })
  // The stamp of 7 ms becomes 7000 µs. A record from 7001 is later, so nothing is missed; one from
  // 6999 is older, so the stored picture is published.
  start(7001)
  start(6999)
  await until(() => expect(store).toHaveBeenCalled())
  const body = { t: { y: 'account', i: 'anna' }, s: { v: 'new file' } }
  expect(store.mock.calls).toMatchObject([[{}, 'avatar:image', body, { setAt: 7000 }]])
})

it('publishes a picture later if that fails at first, dated by when it was chosen', async () => {
  useVirtualTime()
  const { store, picture, switchTo } = setUp()
  const announce = vi.fn(async () => 'file').mockRejectedValueOnce(new TypeError('Failed to fetch'))
  accountPorts.fill({ announceAvatarImageFile: announce })
  switchTo('anna')
  // Record times are in microseconds. The retry comes 10 s after the failure, so a write dated by
  // the retry would fall far outside the tolerance below.
  const chosenAt = Date.now() * 1000
  picture.choose('base64')
  await until(() => expect(store).toHaveBeenCalledOnce())
  const setAt: unknown = expect.closeTo(chosenAt, -6) // within half a second
  expect(store.mock.calls).toMatchObject([[{}, 'avatar:image', {}, { setAt }]])
})
