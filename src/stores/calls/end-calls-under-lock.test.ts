/*
 * Checks what happens to a call when its node locks and the link breaks at the same moment. The
 * page must show the call as ended at once, but `call.leave` can reach the node only after
 * reconnecting. `left` collects the chats for which the node received that command.
 */
import { expect, it, onTestFinished } from 'vitest'
import { LocalNode } from '@dev/node/node'
import { connectPage } from '@test/support/node-page'
import { until } from '@test/support/until'
import { endCallsUnderLock } from './end-calls-under-lock'
import { createNodeCalls } from './node-calls'

const PASSWORD = 'correct horse'

/** Locks a node during a call, and breaks its link to the page before the page can hang up. */
async function lockAndCut(onCut: (node: LocalNode) => void = () => {}) {
  const node = new LocalNode()
  const left: unknown[] = []
  node.content.setState('call', { phase: 'active' })
  node.content.setAnswer('call.leave', ({ chat }) => {
    left.push(chat)
    return {}
  })
  await node.start()
  onTestFinished(() => node.stop())
  const { gate, client, session, close } = connectPage(node)
  onTestFinished(close)
  await until(() => expect(gate.state().kind).toBe('uninitialized'))
  await gate.initialize(PASSWORD)

  const calls = createNodeCalls(client)
  endCallsUnderLock({ calls, gate, vault: { command: session.vault.bind(session) } })
  calls.watchChat('tea')
  // Without this wait, the check for `idle` below could pass before the call had even been seen.
  await until(() => expect(calls.phaseOf('tea')).toBe('active'))
  const stop = gate.onChange(({ kind }) => {
    if (kind !== 'locked') return
    // Unsubscribes first, so that the link is cut only once.
    stop()
    node.cut()
    onCut(node)
  })
  node.lock()
  await until(() => expect(calls.phaseOf('tea')).toBe('idle'))
  return { gate, calls, left }
}

it('leaves a call once the locked node can be reached again', async () => {
  const { gate, left } = await lockAndCut()
  await until(() => expect(left).toEqual(['tea']))

  gate.supply({ kind: 'password', password: 'wrong' })
  // Waiting for the refusal proves that the node has answered the attempt, so a second
  // `call.leave` caused by it would show up in `left`.
  await until(() => expect(gate.state()).toHaveProperty('refusal.code', 'bad_password'))
  expect(left).toEqual(['tea'])
})

it('leaves no call if the user has opened the node elsewhere by then', async () => {
  // Unlocks through the node's own vault and not through this page's gate, as another page would.
  const { calls, left } = await lockAndCut(({ vault }) =>
    vault.command('vault.unlock', { password: PASSWORD }, ''),
  )
  await until(() => expect(calls.phaseOf('tea')).toBe('active'))
  expect(left).toEqual([])
})
