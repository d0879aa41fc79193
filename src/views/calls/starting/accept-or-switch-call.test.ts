/*
 * Drives acceptOrSwitchCall against a hand-made call store that holds just the methods a test
 * needs, and records which calls are left or accepted. Where a question is expected, the test
 * starts answering without awaiting it, waits until the dialog is there, changes the call state if
 * needed, and then dismisses the dialog and awaits the result. The dialog queue, the password
 * prompt and the current node are shared by the tests, so a test that opens a question or sets one
 * of the others has to undo that.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { nextTick, shallowRef } from 'vue'
import type { CallPhase } from '@/calls/service/types'
import { setCurrentNode } from '@/client/node/current-node'
import { NodeGate } from '@/client/node/session/gate'
import { confirmDialog } from '@/shell/dialogs/dialog-queue'
import { showOutcome } from '@/shell/dialogs/toast'
import { askForPassword } from '@/shell/unlock-prompt'
import { type Calls, callStorePorts } from '@/stores/calls'
import { acceptOrSwitchCall } from './accept-or-switch-call'

/**
 * Vitest moves vi.mock above the imports, so an object that a mock factory uses has to be hoisted
 * as well. All users of the store get this same object, which lets a test spy on its method.
 */
const chatStore = vi.hoisted(() => ({ isOutOfReach: (): boolean => false }))
vi.mock('@/stores/chat', () => ({ useChatStore: () => chatStore }))
vi.mock('@/shell/dialogs/toast', () => ({ showOutcome: vi.fn(), showToast: vi.fn() }))

test.each([
  [
    'leaves the running call for one that still rings',
    'active',
    'ringing_in',
    ['leave oskar', 'accept tea'],
  ],
  ['stays in the running call if the caller has hung up', 'active', 'idle', []],
  ['asks also if the user talks in another tab', 'inOtherTab', 'ringing_in', ['accept tea']],
] as const)('%s', async (_, place, phase, expected) => {
  const teaPhase = shallowRef<CallPhase>('ringing_in')
  const done: string[] = []
  const calls: Partial<Calls> = {
    viewFor: () => ({}) as ReturnType<Calls['viewFor']>,
    // The computed key overrides the null for 'active'. For 'inOtherTab', active stays null: the
    // question still appears, but this tab has no call to leave, so 'accept tea' is the only
    // entry.
    overview: () =>
      ({ active: null, [place]: { chatId: 'oskar' } }) as unknown as ReturnType<Calls['overview']>,
    phaseOf: () => teaPhase.value,
    leave: async (chatId) => void done.push(`leave ${chatId}`),
    accept: async (chatId) => void done.push(`accept ${chatId}`),
  }
  callStorePorts.fill({ calls: calls as Calls })

  const answering = acceptOrSwitchCall('tea', (chatId) => chatId)
  await vi.waitFor(() => expect(confirmDialog.currentDialog.value).toBeTruthy())
  const { withdrawal } = confirmDialog.currentDialog.value!
  teaPhase.value = phase
  // The watcher on the call state runs in Vue's next flush, not at the assignment, so the signal
  // can be read only after a tick.
  await nextTick()
  expect(withdrawal?.aborted).toBe(phase === 'idle')
  // The user may press the button just before the question closes.
  confirmDialog.handleDismiss({ role: 'destructive', data: {} })
  // For 'idle', the phase is checked again after the question, so the result is false even if the
  // dialog reports a yes.
  expect(await answering).toBe(expected.length > 0)
  expect(done).toEqual(expected)
})

test('stays in the running call if there is no connection to answer the other one', async () => {
  const leave = vi.fn<Calls['leave']>()
  const calls: Partial<Calls> = {
    viewFor: () => ({}) as ReturnType<Calls['viewFor']>,
    overview: () => ({ active: { chatId: 'oskar' } }) as ReturnType<Calls['overview']>,
    phaseOf: () => 'ringing_in',
    leave,
  }
  callStorePorts.fill({ calls: calls as Calls })
  // The reach is asked for once, after the question, so a single true is enough. Later calls get
  // the usual false again.
  vi.spyOn(chatStore, 'isOutOfReach').mockReturnValueOnce(true)
  const answering = acceptOrSwitchCall('tea', (chatId) => chatId)
  await vi.waitFor(() => expect(confirmDialog.currentDialog.value).toBeTruthy())
  confirmDialog.handleDismiss({ role: 'destructive', data: {} })
  await expect(answering).rejects.toHaveProperty('code', 'offline')
  // The refusal is thrown before the running call is left. In the opposite order, the user would
  // end up in no call at all.
  expect(leave).not.toHaveBeenCalled()
})

test('closes the question when the running call ends, and lets the new one ring on', async () => {
  // It has to be a ref, because the question is withdrawn by a watcher that notices when the
  // running call is gone.
  const active = shallowRef<{ chatId: string } | null>({ chatId: 'oskar' })
  const accept = vi.fn<Calls['accept']>()
  const calls: Partial<Calls> = {
    viewFor: () => ({}) as ReturnType<Calls['viewFor']>,
    overview: () => ({ active: active.value }) as ReturnType<Calls['overview']>,
    phaseOf: () => 'ringing_in',
    accept,
  }
  callStorePorts.fill({ calls: calls as Calls })
  const answering = acceptOrSwitchCall('tea', (chatId) => chatId)
  await vi.waitFor(() => expect(confirmDialog.currentDialog.value).toBeTruthy())
  active.value = null
  await nextTick()
  expect(confirmDialog.currentDialog.value?.withdrawal?.aborted).toBe(true)
  confirmDialog.handleDismiss({ role: 'cancel', data: {} })
  expect(await answering).toBe(false)
  expect(accept).not.toHaveBeenCalled()
})

test.each([
  ['answers once the keys are unlocked', true, 'ringing_in', ['tea']],
  ['does not answer while the keys stay locked', false, 'ringing_in', []],
  ['does not answer if the caller has hung up by then', true, 'idle', []],
] as const)('%s', async (_, isUnlocked, phase, expected) => {
  const accepted: string[] = []
  const calls: Partial<Calls> = {
    viewFor: () => ({}) as ReturnType<Calls['viewFor']>,
    overview: () => ({ active: null }) as ReturnType<Calls['overview']>,
    // A fixed phase will do here, because it is read for the first time after the password prompt
    // has finished.
    phaseOf: () => phase,
    accept: async (chatId) => void accepted.push(chatId),
  }
  callStorePorts.fill({ calls: calls as Calls })
  // The fake prompt unlocks the keys by removing itself. If it stays set, they count as still
  // locked, and the call is not accepted.
  askForPassword.value = async () => {
    if (isUnlocked) askForPassword.value = undefined
  }
  // No call is running, so no question opens and the answer can be awaited directly.
  expect(await acceptOrSwitchCall('tea', (chatId) => chatId)).toBe(expected.length > 0)
  expect(accepted).toEqual(expected)
  askForPassword.value = undefined
})

test('answers nothing while the local node is away, so that no call begins once it is back', async () => {
  const accept = vi.fn<Calls['accept']>()
  const calls: Partial<Calls> = {
    viewFor: () => ({}) as ReturnType<Calls['viewFor']>,
    overview: () => ({ active: null }) as unknown as ReturnType<Calls['overview']>,
    phaseOf: () => 'ringing_in',
    accept,
  }
  callStorePorts.fill({ calls: calls as Calls })
  setCurrentNode(null, null, new NodeGate())
  // Registered before the expectations, so that the gate is also removed when one of them fails.
  onTestFinished(() => setCurrentNode(null, null))
  expect(await acceptOrSwitchCall('tea', (chatId) => chatId)).toBe(false)
  expect(accept).not.toHaveBeenCalled()
  expect(showOutcome).toHaveBeenCalledOnce()
})
