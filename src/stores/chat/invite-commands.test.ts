/*
 * Runs invite and chat creation against fake clients and checks what is really sent. One test lets
 * the user decline and then allow the sharing of a chat key. The other loses a node's answer,
 * after which `createChat` either finds the chat in the list or sends the order again.
 */
import { expect, it, onTestFinished, vi } from 'vitest'
import { fakeChatRow } from '@test/support/fakes/chat-row'
import { fakeContract } from '@test/support/fakes/contract'
import { resetKeySharingAsker, setKeySharingAsker } from '@/keys/epochs/sharing-consent'
import type { ContractClient, NodeClient } from '@/client/contract/types'
import { setCurrentNode } from '@/client/node/current-node'
import { setKeySharingPolicy } from '@/keys/epochs/key-sharing'
import { createChat, createInvite } from './invite-commands'
import { chatStorePorts } from './ports'

it('does not create an invite when the user declines to share the chat key', async () => {
  const command = vi.fn(async () => ({ ok: true, value: { url: 'link' } }))
  chatStorePorts.fill({ contract: { command } as unknown as ContractClient })
  setKeySharingPolicy(() => true)
  const person = vi.fn(async () => false)
  setKeySharingAsker(person)
  expect(await createInvite({ chat: 'tea' })).toMatchObject({ ok: false, code: 'denied' })
  expect(command).not.toHaveBeenCalled()

  person.mockResolvedValue(true)
  expect(await createInvite({ chat: 'tea' })).toMatchObject({ ok: true })
  expect(command).toHaveBeenCalledWith('invite.create', { chat: 'tea', confirmed: true })
  expect(person).toHaveBeenCalledTimes(2)
  resetKeySharingAsker()
})

// The last value counts repeated orders. Both ids start with `dev:tea:`, but the old one is passed
// as already listed, so only `dev:tea:new` proves that the lost command was carried out.
it.each([
  ['had created it', ['dev:tea:old', 'dev:tea:new'], 0],
  ['had not', ['dev:tea:old'], 1],
])('creates a chat once although a local node restarts, whether it %s', async (_, ids, again) => {
  vi.useFakeTimers()
  const { client, push, answer, asked } = fakeContract()
  answer('chat.create', () => ({ chatId: 'dev:tea:new' }))
  let isLost = false
  const command: NodeClient['command'] = (name, params, options) => {
    // Only the first call loses its answer. The repeat reaches the fake client, so `asked` counts
    // repeats alone.
    if (isLost) return client.command(name, params)
    isLost = true
    push(
      'chats',
      ids.map((id) => fakeChatRow({ id, title: 'Tea' })),
    )
    // The promise returned below never settles, so `createChat` can continue only through this
    // callback.
    options?.onAnswerLost?.()
    return new Promise(() => {})
  }
  const link = { onReopen: () => () => {}, close() {}, checkLink: async () => 'alive' as const }
  setCurrentNode({ ...client, ...link, command }, null)
  onTestFinished(() => {
    vi.useRealTimers()
    setCurrentNode(null, null)
  })
  const order = { name: 'Tea', poolSlug: 'dev', slug: 'tea', creatorAvatarId: 'anna' }
  const created = createChat(order, undefined, [{ id: 'dev:tea:old' }])
  // Without a new chat in the list, `createChat` waits `LATE_WORK_MS` (2000 ms) before it repeats
  // the order.
  await vi.runAllTimersAsync()
  expect(await created).toEqual({ ok: true, value: { chatId: 'dev:tea:new' } })
  expect(asked).toHaveLength(again)
})
