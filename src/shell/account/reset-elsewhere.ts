import { readonly, shallowRef } from 'vue'
import { holdDeviceResetLock, onDeviceTabs } from '@/platform/tabs/device-tabs'
import type { ReleaseLock } from '@/platform/tabs/tab-locks'
import { onDatabaseDeleted } from '@/storage/database'
import { pauseLocalWrites } from './local-writes'

/**
 * - "waiting": another tab is erasing or replacing the account, and this tab has let go of its data.
 * - "erasing": this tab is erasing the device.
 * - "orphan": a replacement was cut off, and the user is asked whether to continue.
 * - "importing": this tab is importing the account file into the erased device.
 */
type ResetState = 'none' | 'waiting' | 'erasing' | 'orphan' | 'importing'
type OrphanChoice = 'cancel' | 'continue'

export interface DeviceResetWatcher {
  /** Closes the page's databases, and keeps them closed. */
  releaseDatabases(): void
  haltNetwork(): void
  releaseNode(): void
  reload(): void
}

const state = shallowRef<ResetState>('none')
let answerOrphan: ((choice: OrphanChoice) => void) | undefined
let letGo: (() => void) | undefined

/** What the cover over the page shows. */
export const resetElsewhere = readonly(state)

/** Makes this tab let go of its data while another tab resets the device, and reload afterwards. */
export function watchDeviceReset(watcher: DeviceResetWatcher): () => void {
  function wait(): void {
    if (isBusy()) return
    state.value = 'waiting'
    answerOrphan = undefined
    void pauseLocalWrites()
    watcher.releaseDatabases()
    watcher.haltNetwork()
    watcher.releaseNode()
  }

  letGo = wait
  const stops = [
    onDeviceTabs(({ type }) => {
      if (isActing()) return
      wait()
      if (type === 'reset-end') watcher.reload()
    }),
    // Also covers browsers without broadcast channels.
    onDatabaseDeleted(wait),
  ]
  return () => {
    for (const stop of stops) stop()
    if (letGo === wait) letGo = undefined
  }
}

const isActing = (): boolean => state.value === 'importing' || state.value === 'erasing'
const isBusy = (): boolean => state.value === 'waiting' || isActing()

/** Waits for the tab that is resetting the device, as if it had just announced that. */
export const waitForResetElsewhere = (): void => letGo?.()

/**
 * Takes the lock for a reset. If another tab has reset the device in the meantime, this never
 * resolves, because the page is about to reload.
 */
export async function beginReset(): Promise<ReleaseLock> {
  const release = await holdDeviceResetLock()
  if (state.value !== 'waiting') return release
  release()
  return new Promise(() => {})
}

export const askOrphan = (): Promise<OrphanChoice> =>
  new Promise((answer) => {
    state.value = 'orphan'
    answerOrphan = answer
  })

export function chooseOrphan(choice: OrphanChoice): void {
  const answer = answerOrphan
  answerOrphan = undefined
  show('orphan', false)
  answer?.(choice)
}

export const setImporting = (on: boolean): void => show('importing', on)
export const setErasing = (on: boolean): void => show('erasing', on)

function show(shown: ResetState, on: boolean): void {
  if (on) state.value = shown
  else if (state.value === shown) state.value = 'none'
}
