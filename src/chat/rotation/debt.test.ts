/*
 * Tests how a chat comes to owe a new key after a removal, and who then supplies it. A debt and
 * the time of the latest key epoch are stored in the chat's row; `rotationDebtState` weighs them,
 * and the settler rotates, waits or clears the debt accordingly. Most cases run against a
 * `ChatDevice` with its own database and a fake rotation, so they can count the calls. Tests that
 * fake timers do so only after `removal` has set up the chat.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { measureClock } from '@test/support/measure-clock'
import { Author, ChatDevice } from '@test/support/chat/chat'
import {
  createKeyRotationSettler,
  clearKeyRotationDebt,
  type KeyRotationSettlerDeps,
  noteKeyEpochAt,
  recordKeyRotationDebt,
  removalDebtReason,
  REMOVER_HEAD_START_MS,
  rotationDebtState,
} from './debt'
import { KeyRotationStates } from './key-rotation-states'
import { until } from '@test/support/until'

/**
 * Lies far ahead of the test's clock, like a timestamp from a device whose clock is badly wrong.
 */
const IN_2100 = Date.UTC(2100, 0)

beforeEach(() => {
  for (const level of ['log', 'warn'] as const) vi.spyOn(console, level).mockReturnValue()
})
// Without this, a test that fails halfway would leave its fake clock to the tests after it.
afterEach(() => void vi.useRealTimers())

/**
 * Creates a device's rotation settler. Its fake rotation records a new epoch, as the real one does.
 */
function settlerOf(device: ChatDevice, myDid: string, more: Partial<KeyRotationSettlerDeps> = {}) {
  const states = new KeyRotationStates()
  // The epoch is put one second ahead because only an epoch later than the debt settles it; one in
  // the same millisecond would leave it due.
  const rotate = vi.fn((chatId: string) => noteKeyEpochAt(device.db, chatId, Date.now() + 1000))
  // Reads the row again on every call, so a settle sees any debt or epoch written since the last
  // one.
  const facts = async (chatId: string) => {
    const { keyRotationDebt: debt, keyEpochAt: epochAt } = (await device.db.chats.get(chatId))!
    return { debt, epochAt, encrypted: true, mayRotate: true, myDid }
  }
  const clear = (chatId: string) => clearKeyRotationDebt(device.db, chatId)
  return {
    rotate,
    states,
    settle: createKeyRotationSettler({ facts, rotate, clear, ...more }, states),
  }
}

describe('key rotation after a removal', () => {
  // Returns the removal event without delivering it, so each test decides when, or whether, the
  // device learns of it.
  async function removal() {
    const [anna, boris] = [await Author.named('Anna'), await Author.named('Boris')]
    const { chatId, genesis } = await anna.found()
    const inviteToken = await anna.token(chatId)
    const events = [
      genesis,
      await anna.join(chatId, 1),
      await boris.join(chatId, 2, { inviteToken }),
    ]
    const device = new ChatDevice()
    await device.open(chatId)
    await device.takeAll(events)
    return { anna, boris, chatId, device, removed: await anna.remove(chatId, 4, boris) }
  }

  it("the remover's device rotates once, and the rotation stays due after a failure", async () => {
    const { anna, boris, chatId, device } = await removal()
    const { rotate, states, settle } = settlerOf(device, anna.did)
    await recordKeyRotationDebt(
      device.db,
      chatId,
      removalDebtReason(boris.did),
      Date.now(),
      anna.did,
    )
    // Only the first rotation fails. The settler must absorb the error and report the debt as
    // still due, so that a later call can try again.
    rotate.mockRejectedValueOnce(new Error('offline'))
    expect(await settle(chatId)).toBe('due')
    expect(states.keyRotationStateOf(chatId)).toEqual({
      state: 'due',
      cause: 'removal',
      causeTarget: boris.did,
    })

    // Two settles at the same time must share one rotation: the failed attempt and this one make
    // two calls, not three.
    expect(await Promise.all([settle(chatId), settle(chatId)])).toEqual(['rotated', 'rotated'])
    expect(rotate).toHaveBeenCalledTimes(2)
    expect(states.keyRotationStateOf(chatId)).toBeUndefined()
    expect(await device.db.chats.get(chatId)).not.toHaveProperty('keyRotationDebt')
  })

  it("other members wait for the remover's new key", async () => {
    const { chatId, device, removed } = await removal()
    // This device may rotate, but its DID is not the remover's, so permission alone must not make
    // it act.
    const { rotate, states, settle } = settlerOf(device, 'did:third')
    const heard = vi.fn<(chatId: string) => void>()
    states.onKeyRotationState(heard)
    await device.take(removed)
    expect([await settle(chatId), await settle(chatId)]).toEqual(['pending-admin', 'pending-admin'])
    // The second settle finds the same state, and listeners hear only of changes.
    expect(heard).toHaveBeenCalledTimes(1)
    // Event timestamps are a thousand times finer than epoch times, hence the division. The added
    // millisecond puts the new epoch just after the removal.
    await noteKeyEpochAt(device.db, chatId, removed.ts / 1000 + 1)
    expect(await settle(chatId)).toBe('rotated')
    expect(states.keyRotationStateOf(chatId)).toBeUndefined()
    expect(rotate).not.toHaveBeenCalled()
  })

  it("the remover's other device waits before rotating, to let the first one go ahead", async () => {
    const { anna, chatId, device, removed } = await removal()
    const { rotate, states, settle } = settlerOf(device, anna.did)
    await device.take(removed)
    vi.useFakeTimers({ toFake: ['Date', 'setTimeout'] })
    // The result says that the debt is still due, while the published state already shows it as
    // waiting for someone else.
    expect(await settle(chatId)).toBe('due')
    expect(rotate).not.toHaveBeenCalled()
    expect(states.keyRotationStateOf(chatId)).toMatchObject({ state: 'pending-admin' })
    // Advancing the clock fires the timer at once, but the rotation follows asynchronously, so the
    // test has to poll for it.
    vi.advanceTimersByTime(REMOVER_HEAD_START_MS)
    await until(() => expect(rotate).toHaveBeenCalledTimes(1))
  })

  it("does not rotate while the chat's history is still syncing", async () => {
    const { anna, chatId, device, removed } = await removal()
    const isCatchingUp = vi.fn(() => true)
    const { rotate, settle } = settlerOf(device, anna.did, { isCatchingUp })
    await device.take(removed)
    vi.useFakeTimers({ toFake: ['Date', 'setTimeout'] })
    // Lets the head start pass first, so that only the unfinished sync can still hold the rotation
    // back.
    vi.advanceTimersByTime(REMOVER_HEAD_START_MS)
    expect(await settle(chatId)).toBe('due')
    vi.advanceTimersByTime(REMOVER_HEAD_START_MS)
    // The second check comes from the settler's own timer, as the test calls `settle` only once.
    // Waiting for it proves that the retry ran and still did not rotate.
    await until(() => expect(isCatchingUp).toHaveBeenCalledTimes(2))
    expect(rotate).not.toHaveBeenCalled()

    isCatchingUp.mockReturnValue(false)
    vi.advanceTimersByTime(REMOVER_HEAD_START_MS)
    await until(() => expect(rotate).toHaveBeenCalledTimes(1))
  })

  it('future timestamps neither cancel a due rotation nor keep it due forever', async () => {
    const { boris, chatId, device } = await removal()
    const owe = (at: number) =>
      recordKeyRotationDebt(device.db, chatId, removalDebtReason(boris.did), at, 'did:remover')
    // Leaves out `myDid`, so an open debt reads as `pending-admin` rather than `due`.
    const state = async () => {
      const { keyRotationDebt: debt, keyEpochAt: epochAt } = (await device.db.chats.get(chatId))!
      return rotationDebtState({ debt, epochAt, encrypted: true, mayRotate: true })
    }
    vi.useFakeTimers({ toFake: ['Date'] })
    await noteKeyEpochAt(device.db, chatId, IN_2100)
    // Moves the frozen clock by one millisecond, so the debt is later than the moment at which the
    // epoch was noted. If the epoch counted as 2100, it would settle this debt and any other until
    // then.
    vi.advanceTimersByTime(1)
    await owe(Date.now())
    expect(await state()).toBe('pending-admin')
    // The remover's clock runs fast, and the new epoch follows immediately.
    await owe(IN_2100)
    // The clock has not moved since the debt was recorded, so the epoch's lead of one millisecond
    // must survive however future times are handled.
    await noteKeyEpochAt(device.db, chatId, IN_2100 + 1)
    expect(await state()).toBe('rotated')
  })

  it('a new key settles the removal before it, whichever arrives first, if our clock is slow', async () => {
    const { anna, chatId, device } = await removal()
    const { settle } = settlerOf(device, 'did:third')
    vi.useFakeTimers({ toFake: ['Date'] })
    measureClock(-300_000, chatId.split(':')[0])
    // With the clock five minutes slow, the removal happened two seconds ago in real time but
    // seems 298 seconds ahead here, and the key 299. Cut back to the local clock, the key would be
    // noted one second before the removal that it settles, and the debt would stay open.
    const removedAt = Date.now() + 300_000 - 2000
    await noteKeyEpochAt(device.db, chatId, removedAt + 1000)
    vi.advanceTimersByTime(1000)
    await recordKeyRotationDebt(device.db, chatId, removalDebtReason('x'), removedAt, anna.did)
    expect(await settle(chatId)).toBe('rotated')
  })

  it('closes the seat and records the due rotation in one transaction', async () => {
    const { boris, chatId, device, removed } = await removal()
    // Makes the write to the chat's row fail once, in the middle of storing the removal.
    const failing = vi.spyOn(device.db.chats, 'update').mockRejectedValueOnce(new Error('full'))
    await expect(device.take(removed)).rejects.toThrow('full')
    failing.mockRestore()
    // The seat must still be open: closed without a recorded debt, it would leave nothing to show
    // that a new key is due. The same event can then be taken again in full.
    expect(await device.seat(chatId, boris)).toMatchObject({ isActive: true })
    expect(await device.take(removed)).toMatchObject({ accepted: true })
    expect(await device.db.chats.get(chatId)).toMatchObject({
      keyRotationDebt: { code: 'removal', target: boris.did },
    })
  })
})

// Each row changes one fact of a debt made at 10 by this very member, who may rotate. An epoch at
// 10 leaves it due, as only a later one, such as 11, settles it. A chat without encryption or
// without a debt has nothing to rotate and counts as `rotated`.
it.each([
  ['rotated', { encrypted: false }],
  ['rotated', { epochAt: 11 }],
  ['due', { epochAt: 10 }],
  ['pending-admin', { myDid: 'did:other' }],
  ['pending-admin', { mayRotate: false }],
  ['rotated', { debt: undefined }],
] as const)('rotationDebtState is %s with %o', (state, facts) => {
  const debt = { code: 'removal', at: 10, by: 'did:me' }
  expect(
    rotationDebtState({ debt, encrypted: true, mayRotate: true, myDid: 'did:me', ...facts }),
  ).toBe(state)
})
