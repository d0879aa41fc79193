/*
 * Checks how logged events become a chat's members and messages, using writers that each have
 * their own database. Events reach boris through simulated delivery or as pending rows copied from
 * anna's log, and a backlog sweep then applies them. The tests compare the resulting timeline with
 * the rows that stay pending. Epoch restoring, key rotation and chat assembly are replaced by
 * mocks.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { deliver, found, join, letIn } from '../../../test/guest'
import { messagesIn } from '../../../test/joining'
import { Writer } from '../../../test/writer'
import { buildChatKeyRotationEnvelope } from '../../protocol/builders'
import { opaqueId } from '../../protocol/encoding'
import type { RawEventRow } from '../../storage/schema'
import { ACCEPTED, type MembershipVerdict } from '../membership/context'

/**
 * Module mocks are hoisted above ordinary constants, so the function they refer to must be hoisted
 * too. Only the batch test gives it an implementation.
 */
const takeKey = vi.hoisted(() => vi.fn<() => Promise<MembershipVerdict>>())
vi.mock(import('../membership/epochs'), async (original) => ({
  ...(await original()),
  restoreKeyEpochs: async () => 0,
  applyChatKeyRotation: takeKey,
}))
vi.mock(import('../membership/assembly'), async (original) => ({
  ...(await original()),
  ensureChatAssembled: async () => {},
}))

let anna: Writer
let boris: Writer

beforeEach(async () => {
  for (const level of ['log', 'warn'] as const) vi.spyOn(console, level).mockReturnValue()
  ;[anna, boris] = [await Writer.named('anna'), await Writer.named('boris')]
})

/** Writes all that Anna has logged into Boris's log, the newest first. */
async function copyLog(chatId: string, change: (row: RawEventRow) => RawEventRow = (row) => row) {
  const rows = await anna.db.rawEvents.where({ chatId }).sortBy('timestamp')
  // Anna has already applied these rows, so the flag is reset after the change to make boris apply
  // them himself.
  const copies = rows.reverse().map((row) => ({ ...change(row), materialized: false }))
  await boris.db.saveRawEventsTracked(copies)
}

it('opens a chat from its first events, also for its own join', async () => {
  const chatId = await found(anna)
  await join(boris, chatId, await letIn(anna, boris, chatId))
  expect(await boris.service.materializeBacklog(chatId)).toBe(3)
  expect(await boris.db.pendingRawEvents(chatId)).toEqual([])
  expect(await boris.db.chats.get(chatId)).toMatchObject({ name: 'Tea', encryptionMode: 'basic' })
  const roster = await boris.service.state.membershipCache.ensureLoaded(chatId, boris.db)
  expect(roster.activeCount()).toBe(2)
  // Anna receives what boris has sent so far before he writes, so his message does not come ahead
  // of it.
  await deliver(anna, boris)
  await boris.service.sendMessage('Hello', chatId)
  await deliver(anna, boris)
  expect(await messagesIn(anna.service, chatId)).toMatchObject([{ text: 'Hello' }])
})

it('applies the whole life of a chat in one batch, and live messages beside it', async () => {
  const chatId = await found(anna)
  await letIn(anna, boris, chatId)
  const { service } = anna
  const { chatKeys } = service.keys
  for (let each = 0; each < 5; each++) await service.sendMessage(`old ${each}`, chatId)
  const change = buildChatKeyRotationEnvelope(anna.avatar.did, 2, 'epoch')
  // The rotation is published before the new epoch is committed, which places it between the old
  // and the new messages.
  await service.publishOwnEnvelope(change, chatId, opaqueId())
  await chatKeys.commitEpoch(chatId, await chatKeys.prepareEpoch(chatId))
  for (let each = 0; each < 5; each++) await service.sendMessage(`new ${each}`, chatId)
  await copyLog(chatId)
  // Boris gets the new keys only when his batch applies the rotation. The messages after it depend
  // on that step.
  takeKey.mockImplementation(async () => {
    const options = { purpose: 'invite', confirmed: true } as const
    const { metaKey, contentKey } = await chatKeys.exportDualKeys(chatId, options)
    await boris.service.keys.chatKeys.importDualKeys(chatId, metaKey, contentKey)
    return ACCEPTED
  })

  // The spy must be in place before the batch starts, since the test counts notifications over the
  // whole run.
  const notified = vi.spyOn(boris.service.state.readCursors, 'handleNewMessage')
  // Not awaited, so that a live message can arrive while the batch is still running.
  const batch = boris.service.materializeBacklog(chatId)
  // Forgets what anna has sent so far. The delivery below then carries only the live message, and
  // the earlier ones reach boris through the log alone.
  anna.relay.sent.length = 0
  // Reaching the rotation proves that the batch is under way but not finished.
  await vi.waitFor(() => expect(takeKey).toHaveBeenCalled())
  await service.sendMessage('live', chatId)
  await deliver(boris, anna)
  await batch
  const seen = async ({ service: { db } }: Writer) =>
    (await db.getChatMessages(chatId)).flatMap(({ type, id }) => (type === 'text' ? id : []))
  // Five old, five new and one live message make eleven. The next check also compares their order
  // with anna's.
  expect(await seen(boris)).toHaveLength(11)
  expect(await seen(boris)).toEqual(await seen(anna))
  // Only the live message may notify; the ten from the batch must stay silent.
  expect(notified).toHaveBeenCalledOnce()
  expect(await boris.db.pendingRawEvents(chatId)).toEqual([])
})

it('shows what came while the own keys were locked once they open', async () => {
  // Replaces the writer from the setup with one whose keys have a password and can therefore be
  // locked.
  boris = await Writer.named('boris', { password: 'tulip' })
  const direct = { chatType: 'direct', targetDid: boris.avatar.did } as const
  const chatId = await found(anna, { ...direct, encryptionMode: 'enhanced' })
  await join(boris, chatId, await letIn(anna, boris, chatId))
  await boris.service.materializeBacklog(chatId)
  await deliver(anna, boris)
  anna.relay.sent.length = 0

  const { coldKeys } = boris.service.keys
  await coldKeys.lock?.()
  await anna.service.sendMessage('Are you there?', chatId)
  await deliver(boris, anna)
  await boris.service.materializeBacklog(chatId)
  // The message has been delivered and a sweep has run, yet nothing may show while the keys are
  // locked.
  expect(await messagesIn(boris.service, chatId)).toEqual([])
  await coldKeys.unlock?.(boris.avatar.id, 'tulip')
  // No sweep is requested after unlocking, so the unlock itself must lead to one. It may finish
  // later, hence the polling.
  await vi.waitFor(async () =>
    expect(await messagesIn(boris.service, chatId)).toEqual([
      { id: expect.any(String), from: anna.avatar.did, text: 'Are you there?' },
    ]),
  )
})

it('leaves what fails a check, and goes on with the next event', async () => {
  const chatId = await found(anna)
  await letIn(anna, boris, chatId)
  // Maps each message id to the envelope fields that boris's copy gets instead. An undefined value
  // disappears in JSON.stringify, so the third envelope loses its field p.
  const spoilt = new Map([
    [await anna.service.sendMessage('other time', chatId), { ts: 5 }],
    [await anna.service.sendMessage('other chat', chatId), { c: `${chatId}x` }],
    [await anna.service.sendMessage('no text', chatId), { p: undefined }],
  ])
  const stranger = await Writer.named('eve')
  await letIn(anna, stranger, chatId)
  // Changes only the stranger's own database; the chat as anna and boris know it stays the same.
  await stranger.db.chats.update(chatId, { encryptionMode: 'basic' })
  await stranger.service.publishOwnEnvelope(
    { T: 'M', S: stranger.avatar.did, m: 'I sit nowhere' },
    chatId,
    opaqueId(),
  )
  await anna.service.sendMessage('good', chatId)
  await copyLog(chatId, (row) => {
    const damage = spoilt.get(row.id)
    if (!damage) return row
    return { ...row, envelope: JSON.stringify({ ...JSON.parse(row.envelope), ...damage }) }
  })
  const [foreign] = await stranger.db.rawEvents.where({ chatId, envelopeType: 'M' }).toArray()
  // This message was not delivered to anna, so copying her log does not bring it along.
  await boris.db.saveRawEvent({ ...foreign!, materialized: false })

  await boris.service.materializeBacklog(chatId)
  expect((await messagesIn(boris.service, chatId)).map(({ text }) => text)).toEqual(['good'])
  const left = await boris.db.pendingRawEvents(chatId)
  // The three damaged messages and the stranger's one stay pending, neither deleted nor marked as
  // applied. Each accounts for one of the four warnings.
  expect(left.map(({ id }) => id).sort()).toEqual([...spoilt.keys(), foreign!.id].sort())
  expect(vi.mocked(console.warn).mock.calls).toHaveLength(4)
})

it('sweeps once more for all who ask while a sweep runs', async () => {
  const chatId = await found(anna)
  await letIn(anna, boris, chatId)
  const { service } = boris
  const rerun = { whenBusy: 'rerun' } as const
  // All four calls start without waiting for each other, so the last three find the first sweep
  // still running.
  const sweeps = [undefined, rerun, rerun, rerun].map((options) =>
    service.materializeBacklog(chatId, options),
  )
  // The first sweep applies both events. The other three callers share one further sweep, which
  // finds nothing left and gives each of them 0.
  expect(await Promise.all(sweeps)).toEqual([2, 0, 0, 0])
  const sweepsAfter = () => globalThis.__kivWork?.[`membership.seatwait.sweep@${chatId}`]
  await vi.waitFor(() => expect(sweepsAfter()).toBe(1))
  expect(await service.materializeBacklog(chatId)).toBe(0)
  // A leftover entry would make a later sweep run again without anybody asking.
  expect(service.backlogRerun.size).toBe(0)
})
