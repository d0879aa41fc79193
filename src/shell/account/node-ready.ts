/*
 * Brings a local node to the state that an account import needs, by waiting for its gate to report
 * certain kinds and asking the user for a lock password when the node is empty. `gateSettled` does
 * all the waiting, and `setUpErasedNode` ends in `ensureNodeReady`, so a fresh node and an erased
 * one get their password the same way. Without a gate each exported function finishes at once.
 */
import { MIN_LOCK_PASSWORD_LENGTH, passwordTooShort } from '@/client/node/lock-password'
import { currentNodeGate } from '@/client/node/current-node'
import type { NodeGateState, NodeGate } from '@/client/node/session/gate'
import { translate } from '@/locales'
import { confirmDialog, type DialogInput } from '../dialogs/dialog-queue'
import { showOutcome } from '../dialogs/toast'
import { gateRefusalText } from '../node/gate-refusal-text'

type GateKind = NodeGateState['kind']

/**
 * Gives an empty local node a lock password, so that an account can be imported into it. Resolves
 * with false if the user cancels or the node refuses. Without a node there is nothing to do.
 */
export async function ensureNodeReady(filePassword: string): Promise<boolean> {
  const gate = currentNodeGate()
  if (!gate) return true
  // True here means only that no password has to be set. The node may still be locked, which is
  // what `waitNodeOpen` waits for.
  if ((await gateSettled(gate, (kind) => kind !== 'connecting')) !== 'uninitialized') return true
  const password = await askNodeLockPassword(filePassword)
  if (!password) return false
  const refusal = await gate.initialize(password)
  if (!refusal) return true
  console.warn('[учётка] The node was not set up:', refusal.code)
  showOutcome(
    'danger',
    translate('profile.backup.import_failed', { error: gateRefusalText(refusal.code) }),
  )
  return false
}

/** Waits until the user has unlocked the local node. An empty one needs no unlocking. */
export async function waitNodeOpen(): Promise<void> {
  const gate = currentNodeGate()
  if (gate) await gateSettled(gate, (kind) => kind === 'open' || kind === 'uninitialized')
}

/** Sets a node up again that has just been erased, and so comes back under a new key. */
export async function setUpErasedNode(filePassword: string): Promise<boolean> {
  const gate = currentNodeGate()
  if (!gate) return true
  const isEmpty = (kind: GateKind): boolean => kind === 'uninitialized'
  // Other kinds, such as `open`, are passed over, because they do not yet show that the node was
  // erased.
  if (
    (await gateSettled(gate, (kind) => kind === 'node-changed' || isEmpty(kind))) !==
    'uninitialized'
  ) {
    // The gate has to forget first and then report an empty node. In the state `node-changed`,
    // `ensureNodeReady` would return true without setting a password.
    gate.supply({ kind: 'forget' })
    await gateSettled(gate, isEmpty)
  }
  return ensureNodeReady(filePassword)
}

/**
 * Resolves with the first wanted kind. The gate also reports its current kind on subscribing, so a
 * state already reached counts. There is no timeout: the promise stays pending until a wanted kind
 * comes.
 */
const gateSettled = (gate: NodeGate, isWanted: (kind: GateKind) => boolean): Promise<GateKind> =>
  new Promise((resolve) => {
    const stop = gate.onChange(({ kind }) => {
      if (!isWanted(kind)) return
      resolve(kind)
      // The first call comes before `onChange` has returned.
      queueMicrotask(() => stop())
    })
  })

async function askNodeLockPassword(filePassword: string): Promise<string | undefined> {
  // The file's password is offered for reuse only if it is long enough for a lock password;
  // otherwise the user is asked for a new one directly.
  if (!passwordTooShort(filePassword)) {
    const { role } = await confirmDialog.present({
      title: translate('welcome.lock_password_label'),
      message: translate('profile.backup.lock_same_question'),
      buttons: [
        { text: translate('profile.backup.lock_same'), role: 'confirm' },
        { text: translate('profile.backup.lock_other'), role: 'other', isQuiet: true },
        { text: translate('common.cancel'), role: 'cancel' },
      ],
      verticalButtons: true,
      outlivesScreen: true,
      testId: 'lock-password-same-dialog',
    })
    if (role === 'confirm') return filePassword
    // Any dismissal other than the two answers counts as cancelling.
    if (role !== 'other') return undefined
  }
  return askNewLockPassword()
}

async function askNewLockPassword(): Promise<string | undefined> {
  const { role, data } = await confirmDialog.present({
    title: translate('welcome.lock_password_label'),
    message: translate('profile.backup.lock_separate'),
    inputs: [
      newPassword('password', 'welcome.lock_password_placeholder'),
      newPassword('repeat', 'welcome.lock_password_repeat'),
    ],
    buttons: [
      { text: translate('common.cancel'), role: 'cancel' },
      { text: translate('common.ok'), role: 'confirm' },
    ],
    outlivesScreen: true,
    testId: 'lock-password-dialog',
  })
  if (role !== 'confirm') return undefined
  const { password = '', repeat } = data
  // Length is checked before equality, so an entry that is both too short and mismatched is
  // reported as too short.
  const isShort = passwordTooShort(password)
  if (!isShort && password === repeat) return password
  showOutcome(
    'danger',
    isShort
      ? translate('welcome.lock_password_short', { min: MIN_LOCK_PASSWORD_LENGTH })
      : translate('welcome.lock_password_mismatch'),
  )
  // Asks again after a rejected entry, until a valid pair is confirmed or the dialog is dismissed
  // in another way.
  return askNewLockPassword()
}

const newPassword = (name: string, placeholder: string): DialogInput => ({
  name,
  type: 'password',
  placeholder: translate(placeholder),
  autocomplete: 'new-password',
  revealable: true,
})
