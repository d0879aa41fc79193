/*
 * Runs the sending code against a real local node whose handlers leave one message and one edit
 * unanswered, then restarts the node. It checks that the queued messages follow in order, and that
 * the edit is asked again while the lost message is not.
 */
import { expect, it, onTestFinished, vi } from 'vitest'
import { LocalNode } from '@dev/node/node'
import { DeviceKey } from '@dev/node/vault/device-key'
import { connectPage } from '@test/support/node-page'
import { until } from '@test/support/until'
import { chatState } from '@/chat/chat-state'
import { setCurrentNode } from '@/client/node/current-node'
import { setUpSending } from './sending'

// Nothing here may end because its time is up, however slow the machine is.
vi.mock('@/client/contract/tables', async (original) => ({
  ...(await original<object>()),
  DEFAULT_COMMAND_DEADLINE_MS: 3_600_000,
}))

it('sends the next message, and an edit again, once a local node is back that restarted before its answer', async () => {
  const node = new LocalNode()
  const texts: unknown[] = []
  node.content.setAnswer('send', ({ text }) => {
    texts.push(text)
    // The answer to "one" never comes, so its turn can end only through the loss of the answer.
    return text === 'one' ? new Promise(() => {}) : { message: `id of ${String(text)}` }
  })
  const edits: unknown[] = []
  node.content.setAnswer('message.edit', ({ text }) => {
    edits.push(text)
    // The first edit hangs and the second is answered, so `await edit` passes only if the command
    // is repeated.
    return edits.length === 1 ? new Promise(() => {}) : {}
  })
  await node.start()
  const { client, gate, close } = connectPage(node, { device: new DeviceKey() })
  setCurrentNode(client, null)
  onTestFinished(async () => {
    setCurrentNode(null, null)
    close()
    await node.stop()
  })
  await until(() => expect(gate.state().kind).toBe('uninitialized'))
  await gate.initialize('correct horse')

  const sending = setUpSending({
    contract: client,
    engine: () => Promise.reject(new Error('not needed')),
    lists: chatState().messageListRegistry,
    openChatId: () => 'tea',
  })
  void sending.sendMessage('one')
  const others = Promise.all([sending.sendMessage('two'), sending.sendMessage('three')])
  const edit = sending.editMessage('message', 'edited', undefined, 'tea')
  // "two" and "three" are absent here because they still wait behind "one" in the chat's queue.
  await until(() => expect([...texts, ...edits]).toEqual(['one', 'edited']))
  await node.restart()
  await edit
  expect(await others).toMatchObject([
    { value: { messageId: 'id of two' } },
    { value: { messageId: 'id of three' } },
  ])
  // A single "one" shows that the restart did not send it twice.
  expect(texts).toEqual(['one', 'two', 'three'])
})
