/*
 * Plays through what a tab does when it hears of a reset in another one. A second channel of the
 * same name acts as that other tab, and mocks record what the watcher is told to do. The state
 * belongs to the module and outlives a test, so the teardown has to bring it back to "none".
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { DEVICE_TABS_CHANNEL, resetDeviceTabs } from '@/platform/tabs/device-tabs'
import { until } from '@test/support/until'
import {
  askOrphan,
  chooseOrphan,
  resetElsewhere,
  setImporting,
  waitForResetElsewhere,
  watchDeviceReset,
} from './reset-elsewhere'

const watcher = {
  releaseDatabases: vi.fn(),
  haltNetwork: vi.fn(),
  releaseNode: vi.fn(),
  reload: vi.fn(),
}
let stop: () => void
let otherTab: BroadcastChannel

beforeEach(() => {
  stop = watchDeviceReset(watcher)
  otherTab = new BroadcastChannel(DEVICE_TABS_CHANNEL)
})

afterEach(() => {
  stop()
  otherTab.close()
  resetDeviceTabs()
  // "importing" replaces any state, and only that one can be ended from here.
  setImporting(true)
  setImporting(false)
  vi.clearAllMocks()
})

const hear = (type: string) => otherTab.postMessage({ type, from: 'another tab' })

test('lets go of its data once, and reloads when the other tab is done', async () => {
  otherTab.postMessage({ type: 'reset-end' })
  hear('reset-begin')
  // The second announcement finds the state at "waiting", so `wait` returns early and the data is
  // let go of once.
  hear('reset-begin')
  hear('reset-end')
  await until(() => expect(watcher.reload).toHaveBeenCalledOnce())
  expect(resetElsewhere.value).toBe('waiting')
  expect(watcher.releaseDatabases).toHaveBeenCalledOnce()
  expect(watcher.haltNetwork).toHaveBeenCalledOnce()
})

test('drops the question whether to continue when another tab takes over', async () => {
  const answered = vi.fn()
  void askOrphan().then(answered)
  expect(resetElsewhere.value).toBe('orphan')
  waitForResetElsewhere()
  chooseOrphan('continue')
  // Gives a resolved promise its turn to call `answered`. Without this, the check below would pass
  // even if the dropped question had been answered.
  await Promise.resolve()
  expect(answered).not.toHaveBeenCalled()
  expect(resetElsewhere.value).toBe('waiting')
})

test('keeps its data while it is importing', () => {
  setImporting(true)
  waitForResetElsewhere()
  expect(resetElsewhere.value).toBe('importing')
  expect(watcher.releaseDatabases).not.toHaveBeenCalled()
})
