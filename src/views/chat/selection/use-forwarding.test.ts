/*
 * Runs forwarding with a fake contract and a mocked toast. Messages go straight into the message
 * list registry, so `loadMessages` finds them as loaded rows. Each test scripts how the contract
 * answers `message.forward`, then looks at the requests that were made, at the last toast, or at
 * whether the page would ask before closing.
 */
import { effectScope } from 'vue'
import { expect, it, onTestFinished, vi } from 'vitest'
import { fakeStores } from '@test/support/fakes/stores'
import { chatState } from '@/chat/chat-state'
import type { MessageRow } from '@/chat/lists/chat-message-cache'
import { showOutcome } from '@/shell/dialogs/toast'
import { useForwarding } from './use-forwarding'

vi.mock('@/shell/dialogs/toast', () => ({ showOutcome: vi.fn() }))

const showMessage = (id: string, more: Partial<MessageRow> = {}) =>
  chatState().messageListRegistry.insertMessage({
    id,
    chatId: 'tea',
    senderAvatarId: 'anna',
    content: id,
    type: 'text',
    createdAt: new Date(),
    ...more,
  } as MessageRow)

it('makes the browser ask before it closes the page while several messages are being forwarded', async () => {
  const page = new EventTarget()
  vi.stubGlobal('window', page)
  const scope = effectScope()
  onTestFinished(() => {
    scope.stop()
    vi.unstubAllGlobals()
  })
  // `dispatchEvent` returns false if a listener called `preventDefault`, so the negation is true
  // while something holds the page open. Without `cancelable` that call would have no effect, and
  // this would always be false.
  const asks = () => !page.dispatchEvent(new Event('beforeunload', { cancelable: true }))
  const { contract } = fakeStores()
  const ids = ['m1', 'm2']
  for (const id of ids) showMessage(id)
  const answers: boolean[] = []
  contract.answer('message.forward', () => {
    answers.push(asks())
    return { messageId: 'copy' }
  })
  await scope.run(useForwarding)!.forwardMany({ chatId: 'tea', ids }, 'work')
  // The first two answers were taken during the two requests, the last one after both were done,
  // when the page may close freely again.
  expect([...answers, asks()]).toEqual([true, true, false])
})

it('forwards what can be read of a selection, and says that the rest could not be decrypted', async () => {
  const { contract } = fakeStores()
  contract.answer('message.forward', () => ({ messageId: 'copy' }))
  // This row comes first in the selection, so the test also shows that skipping it does not end
  // the loop. It costs no request and is not in the count of 1.
  showMessage('unreadable', { undecrypted: true })
  showMessage('readable')
  const ids = ['unreadable', 'readable']
  await effectScope().run(useForwarding)!.forwardMany({ chatId: 'tea', ids }, 'work')
  const forwarded = contract.asked.filter(({ name }) => name === 'message.forward')
  expect(forwarded).toMatchObject([{ params: { message: 'readable' } }])
  expect(showOutcome).toHaveBeenLastCalledWith(
    'danger',
    'Forwarded to work: 1. Message could not be decrypted',
  )
})

it('forwards a selection to a second chat although the first is not done, but to none twice', async () => {
  const { contract } = fakeStores()
  contract.answer('message.forward', () => ({ messageId: 'copy' }))
  showMessage('m3')
  const { forwardMany } = effectScope().run(useForwarding)!
  const selection = { chatId: 'tea', ids: ['m3'] }
  // The calls start without waiting for each other. The first one notes `work m3` before its first
  // `await`, so the second finds nothing left to send, while `home m3` is a different key and goes
  // through.
  await Promise.all(['work', 'work', 'home'].map((chat) => forwardMany(selection, chat)))
  const targets = contract.asked.flatMap(({ name, params }) =>
    name === 'message.forward' ? [params] : [],
  )
  expect(targets).toMatchObject([{ to: 'work' }, { to: 'home' }])
})

it('says that a message was deleted while the user was choosing the chat to forward it to', async () => {
  const { contract } = fakeStores()
  contract.refuse('message.forward', 'not-found')
  const forwarding = effectScope().run(useForwarding)!
  // `choose` does nothing unless the picker is open. The message needs no place in the registry,
  // because a single message is forwarded as the row given here.
  forwarding.picker.open({ message: { id: 'deleted', chatId: 'tea' } as MessageRow })
  await forwarding.choose('work')
  expect(showOutcome).toHaveBeenLastCalledWith('danger', 'This message was deleted')
})
