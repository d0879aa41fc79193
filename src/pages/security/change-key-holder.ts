/*
 * Switches the use of the account's keys between this app and the extension, reconnects the
 * extension, and erases the local keys on request. Both routes to the extension connect first and
 * then share one step that syncs the account, refreshes the displayed key state and reports the
 * result. Erasing is separate and needs both a proof from the extension and the user's consent.
 * Errors caught along the way are logged and end in a toast.
 */
import { syncAccountWithLockhold } from '@/account/lockhold/account-sync'
import { getLockhold } from '@/account/lockhold/lockhold-service'
import { requireOwnIdentity } from '@/account/lockhold/own-identity'
import { LockholdPartialPushError } from '@/account/lockhold/push-account'
import type { KeySource } from '@/keys/identity/key-access'
import { getColdKeySource, setColdKeySource } from '@/keys/identity/key-source'
import { createLocalColdKeySigner } from '@/keys/identity/local-cold-key'
import { createLocalHotKeySigner } from '@/keys/identity/local-hot-key'
import { translate as t } from '@/locales'
import { caughtWords } from '@/locales/refusal-words'
import { confirmDialog } from '@/shell/dialogs/dialog-queue'
import { showToast } from '@/shell/dialogs/toast'
import { db } from '@/storage/database'
import { findKeyOwner, refreshColdKeyState } from './cold-key-state'
import { holdsKeysOf } from './prove-lockhold-keys'

/** Lets this app or the key-vault extension use the keys. The keys themselves do not move. */
export async function onColdKeyHolderChange(holder: KeySource): Promise<void> {
  // Choosing the current holder again does nothing: no question and no new sync.
  if (holder === getColdKeySource()) return
  if (holder === 'local') return switchToLocalKeys()

  const title = t('profile.coldkey.holder_lockhold')
  const lockhold = getLockhold()
  if (!lockhold) return confirmDialog.alert(title, t('profile.coldkey.lockhold_missing'))
  const message = t('profile.coldkey.lockhold_switch_confirm')
  if (!(await confirmDialog.confirm(title, message, t('common.continue')))) return
  try {
    // Both calls must succeed before the key source is changed below. If the connection or the
    // identity check throws, the previous holder stays in force.
    await lockhold.connect()
    await requireOwnIdentity(db, lockhold)
  } catch (error) {
    console.error('[useColdKeySettings] Связь с держателем не завелась:', error)
    return toast('danger', connectionFailure(error), 4000)
  }
  setColdKeySource('lockhold')
  // The switch has already taken effect here and a failed sync does not undo it, so the failure is
  // shown as a warning.
  await syncAndReport('warning', 'profile.coldkey.account_pull_failed_plain')
}

/**
 * Needs no connection to the extension, only the cold key in this browser. If an identity exists
 * but its key is not "present", for example after `wipeLocalColdKey`, the switch is refused.
 * Without any identity there is no key to miss, and the switch goes through.
 */
async function switchToLocalKeys(): Promise<void> {
  const owner = await findKeyOwner()
  if (owner && (await createLocalColdKeySigner().status(owner.id)) !== 'present')
    return toast('danger', t('profile.coldkey.key_not_here'), 6000)
  setColdKeySource('local')
  await refreshColdKeyState()
  await toast('success', t('profile.coldkey.switched_local'))
}

/**
 * Leaves the chosen key source as it is. Every way out refreshes the key state, failures included,
 * so that the shown link state is read again after the attempt.
 */
export async function reconnectLockhold(): Promise<void> {
  const lockhold = getLockhold()
  if (!lockhold) {
    await refreshColdKeyState()
    return toast('danger', t('profile.coldkey.lockhold_missing'), 4000)
  }
  try {
    await lockhold.connect()
  } catch (error) {
    console.error('[useColdKeySettings] Учётка из держателя не пришла:', error)
    await refreshColdKeyState()
    return toast('danger', connectionFailure(error), 4000)
  }
  await syncAndReport('danger', 'refusal.internal')
}

/**
 * The caller chooses how bad a general failure looks: a warning after a switch that took effect,
 * danger after a reconnect. A partial push is a warning in both cases.
 */
async function syncAndReport(failureColor: string, failureKey: string): Promise<void> {
  try {
    const { pools, chats } = await syncAccountWithLockhold()
    await refreshColdKeyState()
    await toast('success', t('profile.coldkey.account_pulled', { pools, chats }), 4000)
  } catch (error) {
    console.error('[useColdKeySettings] Учётка из держателя не пришла:', error)
    await refreshColdKeyState()
    if (error instanceof LockholdPartialPushError) {
      // Only the number of chats named in the error reaches the user, not their ids.
      const count = error.chatIds.length
      return toast('warning', t('profile.coldkey.account_pushed_partially', { count }), 6000)
    }
    await toast(failureColor, caughtWords(error, t, failureKey), 4000)
  }
}

/** Erases this device's private keys, once the extension has proved that it holds them. */
export async function wipeLocalColdKey(): Promise<void> {
  const owner = await findKeyOwner()
  if (!owner) return toast('danger', t('profile.coldkey.no_avatar'))
  const lockhold = getLockhold()
  if (!lockhold) return toast('danger', t('profile.coldkey.lockhold_missing'), 4000)
  try {
    const hotKey = await db.hotKeys.get(owner.currentHotKeyId)
    // The proof is requested for the current hot key, and before the question, so the user is not
    // asked to confirm an erasure that cannot go ahead. A missing hot key row counts as not held.
    if (!hotKey || !(await holdsKeysOf(lockhold, owner.did, hotKey.publicKey)))
      return await toast('danger', t('profile.coldkey.wipe_not_held'), 4000)
    const isConfirmed = await confirmDialog.confirmDestructive(
      t('profile.coldkey.wipe_label'),
      t('profile.coldkey.wipe_confirm'),
      t('profile.coldkey.wipe_btn'),
    )
    if (!isConfirmed) return
    // The cold and the hot key are stored by separate signers, so each has to erase its own. The
    // state is refreshed only after both, so that it describes the finished result.
    await createLocalColdKeySigner().wipeLocalMaterial(owner.id)
    await createLocalHotKeySigner().wipeLocalMaterial(owner.id)
    await refreshColdKeyState()
    await toast('success', t('profile.coldkey.wipe_done'))
  } catch (error) {
    console.error('[useColdKeySettings] Снос холодного ключа не состоялся:', error)
    await toast('danger', t('profile.coldkey.wipe_failed'), 4000)
  }
}

const connectionFailure = (error: unknown): string =>
  caughtWords(error, t, 'profile.coldkey.lockhold_connect_failed_plain')

const toast = (color: string, message: string, duration = 3000): Promise<void> =>
  showToast({ message, duration, color })
