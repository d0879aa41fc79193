import { effectScope, shallowRef } from 'vue'
import { expect, it, onTestFinished, vi } from 'vitest'
import { fakeStores } from '@test/support/fakes/stores'
import { until } from '@test/support/until'
import { chatState } from '@/chat/chat-state'
import type { MessageRow } from '@/chat/lists/chat-message-cache'
import { confirmDialog } from '@/shell/dialogs/dialog-queue'
import { MessageSelection } from '@/stores/message-selection'
import { useSelectionActions } from './use-selection-actions'

vi.mock('@/shell/dialogs/toast', () => ({ showOutcome() {} }))
vi.mock('@/stores/chat/use-own-standing', () => ({
  useOwnStanding: () => shallowRef({ mayPost: true, isCreator: true }),
}))

it('goes on deleting in the chat of the selection after the user has opened another one', async () => {
  const { contract } = fakeStores()
  const { messageListRegistry: lists } = chatState()
  const ids = ['m1', 'm2']
  for (const id of ids)
    lists.insertMessage({
      id,
      chatId: 'tea',
      senderAvatarId: 'anna',
      content: id,
      type: 'text',
      createdAt: new Date(),
    } as MessageRow)
  MessageSelection.setRange('tea', ids)
  const command = vi.spyOn(contract.client, 'command').mockImplementation(async () => {
    lists.delete('tea') // As when the user opens another chat.
    return { ok: true, value: {} }
  })
  const scope = effectScope()
  onTestFinished(() => scope.stop())
  const removal = scope.run(() => useSelectionActions('tea'))!.remove()
  await until(() => expect(confirmDialog.currentDialog.value).not.toBeNull())
  confirmDialog.handleDismiss({ role: 'destructive', data: {} })
  await removal
  expect(command.mock.calls).toEqual(
    ids.map((message) => ['message.delete', { chat: 'tea', message }]),
  )
})
