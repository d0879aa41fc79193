/*
 * Drives the deletion of selected messages through the real confirmation dialog, with the toast
 * and the user's standing in the chat mocked. Each test selects rows, starts `remove()` without
 * awaiting it, waits for the dialog, answers it and only then awaits the removal, which cannot
 * finish before the answer.
 */
import { effectScope, shallowRef } from 'vue'
import { expect, it, onTestFinished, vi } from 'vitest'
import { fakeStores } from '@test/support/fakes/stores'
import { until } from '@test/support/until'
import { setCurrentIdentity } from '@/account/current-user'
import { chatState } from '@/chat/chat-state'
import type { MessageRow } from '@/chat/lists/chat-message-cache'
import { confirmDialog } from '@/shell/dialogs/dialog-queue'
import type { AvatarRow } from '@/storage/schema'
import { MessageSelection } from '@/stores/message-selection'
import { useSelectionActions } from './use-selection-actions'

vi.mock('@/shell/dialogs/toast', () => ({ showOutcome() {} }))
const standing = shallowRef({ mayPost: true, isCreator: true })
// Vitest hoists this call above the declaration of `standing`. That works because the inner
// function reads the variable only when it is called.
vi.mock('@/stores/chat/use-own-standing', () => ({ useOwnStanding: () => standing }))

/**
 * Inserts the rows into the chat `tea`, as Anna's unless a row says otherwise, and selects exactly
 * these rows.
 */
function select(...rows: Partial<MessageRow>[]): void {
  for (const row of rows)
    chatState().messageListRegistry.insertMessage({
      chatId: 'tea',
      senderAvatarId: 'anna',
      content: row.id,
      type: 'text',
      createdAt: new Date(),
      ...row,
    } as MessageRow)
  MessageSelection.setRange(
    'tea',
    rows.map(({ id }) => id!),
  )
}

it("counts only others' posts as not the user's if a former co-author deletes", async () => {
  fakeStores()
  setCurrentIdentity({ id: 'anna' } as AvatarRow)
  standing.value = { mayPost: false, isCreator: false }
  // `standing`, the identity and the registry outlive the test, so later tests would start with a
  // former co-author's rights.
  onTestFinished(() => {
    standing.value = { mayPost: true, isCreator: true }
    setCurrentIdentity(null)
    chatState().messageListRegistry.delete('tea')
  })
  // Without the right to post, Anna may still delete her pending message, which gives the 1 in the
  // title. Her sent one stays but is not counted as somebody else's, so only Boris's message makes
  // up the 1 in the text.
  select(
    { id: 'unsent', status: 'pending' },
    { id: 'sent', status: 'sent' },
    { id: 'foreign', senderAvatarId: 'boris' },
  )
  const scope = effectScope()
  onTestFinished(() => scope.stop())
  const removal = scope.run(() => useSelectionActions('tea'))!.remove()
  // `expect.unreachable` throws while no dialog is shown, which makes `until` try again.
  const { title, message } = await until(
    () => confirmDialog.currentDialog.value ?? expect.unreachable(),
  )
  expect([title, message]).toEqual(['Delete selected messages: 1?', 'Not yours, will stay: 1'])
  confirmDialog.handleDismiss({ role: 'cancel', data: {} })
  await removal
})

it('goes on deleting in the chat of the selection after the user has opened another one', async () => {
  const { contract } = fakeStores()
  const { messageListRegistry: lists } = chatState()
  const ids = ['m1', 'm2']
  select(...ids.map((id) => ({ id })))
  const command = vi.spyOn(contract.client, 'command').mockImplementation(async () => {
    // From the first deletion on, the registry has no list for `tea`, yet `m2` must still be
    // deleted there: the rows were collected before the loop.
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
