import { effectScope } from 'vue'
import { expect, it, onTestFinished, vi } from 'vitest'
import { fakeStores } from '@test/support/fakes/stores'
import { chatState } from '@/chat/chat-state'
import type { MessageRow } from '@/chat/lists/chat-message-cache'
import { useForwarding } from './use-forwarding'

vi.mock('@/shell/dialogs/toast', () => ({ showOutcome() {} }))

it('makes the browser ask before it closes the page while several messages are being forwarded', async () => {
  const page = new EventTarget()
  vi.stubGlobal('window', page)
  const scope = effectScope()
  onTestFinished(() => {
    scope.stop()
    vi.unstubAllGlobals()
  })
  const asks = () => !page.dispatchEvent(new Event('beforeunload', { cancelable: true }))
  const { contract } = fakeStores()
  const ids = ['m1', 'm2']
  for (const id of ids)
    chatState().messageListRegistry.insertMessage({
      id,
      chatId: 'tea',
      senderAvatarId: 'anna',
      content: id,
      type: 'text',
      createdAt: new Date(),
    } as MessageRow)
  const answers: boolean[] = []
  contract.answer('message.forward', () => {
    answers.push(asks())
    return { messageId: 'copy' }
  })
  await scope.run(useForwarding)!.forwardMany({ chatId: 'tea', ids }, 'work')
  expect([...answers, asks()]).toEqual([true, true, false])
})
