/*
 * Mounts the diagnostic views and the log card on a fake contract, and checks what they show. A
 * test pushes values or sets answers on the contract that show returns or was given, then waits
 * for text under a test id. The stores of the mounted app are built on that same contract, so a
 * push travels through them to the view. Some tests also close the view and check that its watches
 * or timers have ended with it.
 */
import '../support/key-ports'
import '@ionic/vue/css/core.css'
import '@/styles/colours.css'
import '@/styles/base.css'
import '@/styles/rows.css'
import { IonicVue } from '@ionic/vue'
import { expect, it, onTestFinished, vi } from 'vitest'
import { page } from 'vitest/browser'
import { type Component, createApp } from 'vue'
import { sleep } from '@/base/sleep'
import { chatState } from '@/chat/chat-state'
import type { GuardValue } from '@/client/contract/types'
import BackgroundWorkView from '@/diagnostics/background/BackgroundWorkView.vue'
import MemoryView from '@/diagnostics/memory/MemoryView.vue'
import NetworkView from '@/diagnostics/network/NetworkView.vue'
import SendLogCard from '@/pages/service/SendLogCard.vue'
import { db } from '@/storage/database'
import { type FakeContract, fakeContract } from '../support/fakes/contract'
import { fakeStores } from '../support/fakes/stores'

function show(view: Component, contract: FakeContract = fakeContract()) {
  const root = document.body.appendChild(document.createElement('div'))
  const app = createApp(view).use(fakeStores(contract).pinia).use(IonicVue, { mode: 'ios' })
  app.mount(root)
  onTestFinished(() => {
    // A test may have unmounted the app itself, which leaves the root empty. Unmounting it again
    // would make Vue warn.
    if (root.hasChildNodes()) app.unmount()
    root.remove()
  })
  return { app, contract }
}

const shown = (testId: string) => expect.element(page.getByTestId(testId))
const press = (testId: string) => page.getByTestId(testId).click()
/**
 * Without a guard the key is left out altogether, as spreading undefined adds nothing.
 */
const connection = (guard?: GuardValue) => ({ online: true, relays: [], ...(guard && { guard }) })

// Expected strings need to match just a part of the text. A background choice comes before the
// state: a guarded record with "temporary" shows the subscription and not "Guarded".
it.each<[GuardValue | undefined, string, string]>([
  [undefined, 'Unknown', 'No guard has answered'],
  [{ state: 'direct', reason: 'none' }, 'Direct subscription', 'No guard has answered'],
  [{ state: 'direct', reason: 'silent' }, 'Keeper service unavailable', 'is not answering'],
  [{ state: 'offline', reason: 'silent' }, 'No network', 'is not answering'],
  [{ state: 'guarded' }, 'Guarded', 'A guard listens'],
  [{ state: 'guarded', background: 'temporary' }, 'subscription: for now', 'You chose'],
  [{ state: 'direct', background: 'permanent' }, 'subscription: always', 'You chose'],
])('shows the guard record %j as "%s"', async (guard, state, hint) => {
  show(BackgroundWorkView).contract.push('connection', connection(guard))
  await shown('background-state').toHaveTextContent(state)
  await shown('background-hint').toHaveTextContent(hint)
  // This count is taken once, without retrying, so it has to come after the two waits that prove
  // the view has rendered the record.
  expect(page.getByTestId('background-off').elements()).toHaveLength(guard?.background ? 1 : 0)
})

it('says that there is no network only once the first attempt to connect has ended', async () => {
  const { contract } = show(BackgroundWorkView)
  const push = (state: 'connecting' | 'online', guard: GuardValue) =>
    contract.push('connection', {
      online: state === 'online',
      relays: [{ url: 'wss://relay', state, pools: [] }],
      guard,
    })
  contract.push('connection', { online: false, relays: [], guard: { state: 'offline' } })
  await shown('background-state').toHaveTextContent('Unknown')
  push('connecting', { state: 'offline' })
  await shown('background-state').toHaveTextContent('Unknown')
  push('online', { state: 'direct', reason: 'none' })
  await shown('background-state').toHaveTextContent('Direct subscription')
  // This push equals the earlier one that left "Unknown" on the screen. The difference is the
  // online state between them, so the view must remember that an attempt has already ended.
  push('connecting', { state: 'offline' })
  await shown('background-state').toHaveTextContent('No network')
})

it('shows a refused guard choice until the next press', async () => {
  const { contract } = show(BackgroundWorkView)
  contract.refuse('guard.background', 'unsupported', 1)
  await press('background-temporary')
  await shown('background-refusal').toHaveTextContent('Not supported here')
  await press('background-permanent')
  await shown('background-refusal').not.toBeInTheDocument()
  // The second press must send its own request as well as clear the message of the first.
  expect(contract.asked.at(-1)?.params).toEqual({ mode: 'permanent' })
})

it("fills the network view with a node's values, and stops its watches when closed", async () => {
  // 13 hours before now, which the view shows as "13h ago". The peer is stored before the view is
  // mounted, so it is there for the first read.
  const cachedAt = Date.now() - 13 * 3_600_000
  await db.cachedPeers.put({ serverId: 'old', endpoints: ['ws://old'], status: 'alive', cachedAt })
  const { app, contract } = show(NetworkView)
  // The time of asking is left out while pushed is zero: the first must read "never asked" and the
  // second "0", so a missing value and a zero are kept apart.
  const duty = { vault: 'vault:1', forwarded: 4, pushed: 0 }
  contract.push('connection', {
    ...connection({ state: 'guarded', keeper: 'k'.repeat(40), answered: 1, duty }),
    node: { version: '5.1' },
    relays: [{ url: 'ws://a', state: 'failed', pools: [], refused: ['p'], error: 'e'.repeat(60) }],
  })
  // A share of 0.456 is rounded to 46%, and a period of 30,000 ms is shown as 30s. The chores have
  // no failure count for retiring, which must read "no failures".
  contract.push('diagnostics', {
    receive: {
      queued: 7,
      lanes: [],
      calls: { queued: 1, peak: 9 },
      load: { share: 0.456, overloaded: true },
    },
    history: { inFlight: 2, deferred: 3 },
    guard: { silenced: 12 },
    wakeups: [{ name: 'ping', period: 30_000, total: 50, minute: 2 }],
    chores: { wipeFailed: 2, lastWipeError: 'disk full' },
  })
  for (const [testId, text] of Object.entries({
    'node-version': '5.1',
    'guard-state': 'Guarded',
    'guard-keeper': `${'k'.repeat(25)}...`,
    'guard-silenced': '12',
    'guard-duty-asked': 'never asked',
    'guard-duty-pushed': '0',
    'receive-lanes': 'All lanes are empty',
    'receive-section': /46% · overloaded.*1 · peak 9/,
    'wakeup-ping': '2/min, 50 total · 30s',
    'chores-wipe': '2 failed',
    'chores-retire': 'no failures',
    'chores-wipe-error': 'disk full',
    'history-deferred': '3',
    'relay-refused': 'p',
    'relay-error': /^e{45}\.{3}$/,
    'peer-old': '13h ago',
  }))
    await shown(testId).toHaveTextContent(text)
  // The peer keeps its cached word "alive", but is marked as failed all the same.
  await expect.element(page.getByText('alive')).toHaveAttribute('data-status', 'failed')

  app.unmount()
  expect(contract.watched('diagnostics')).toEqual([])
  // The remaining watch is the chat store's own.
  expect(contract.watched('connection')).toHaveLength(1)
})

it('counts down and releases a chat in the memory view, and stops refreshing when closed', async () => {
  const { renderedChats, messageListRegistry } = chatState()
  // The registry must hold no other chat, because the test ends by expecting the view to list
  // none.
  messageListRegistry.getOrCreate('dev:tea')
  renderedChats.enter('dev:tea')
  const { app } = show(MemoryView)
  await shown('memory-chat-state-dev:tea').toHaveTextContent('on screen (1)')
  await shown('memory-chat-release-dev:tea').not.toBeInTheDocument()
  renderedChats.leave('dev:tea')
  // Accepts 200 to 299 seconds, so the countdown may move on while the test waits. The release
  // button appears only now that nobody has the chat on screen.
  await shown('memory-chat-state-dev:tea').toHaveTextContent(/released in 2\d\ds/)
  await press('memory-chat-release-dev:tea')
  await shown('memory-no-chats').toBeVisible()

  app.unmount()
  // The spy is set after unmounting, so refreshes made while the view was open do not count. The
  // wait must be longer than the refresh interval, or a timer left running would go unnoticed.
  const snapshots = vi.spyOn(renderedChats, 'snapshot')
  await sleep(1200)
  expect(snapshots).not.toHaveBeenCalled()
})

it('shows the log size of the period chosen last, even if an earlier measure is slower', async () => {
  const contract = fakeContract()
  // The size tells which period was measured: 1500 bytes, shown as 1 KB, for one with a start
  // time, and 4096, shown as 4 KB, for the whole log. Only the latter exceeds the limit of 2048.
  contract.answer('log.measure', ({ since = 0 }) => ({
    bytes: since ? 1500 : 4096,
    lines: 12,
    limit: 2048,
    since,
  }))
  show(SendLogCard, contract)
  await shown('send-log-size').toHaveTextContent('1 KB, lines: 12')
  contract.delay('log.measure', 1000)
  await press('send-log-period-1h')
  // The delay is changed between the presses, so the first measure is still waiting when the
  // second one answers.
  contract.delay('log.measure', 0)
  await press('send-log-period-start')
  // Outlasts the slow measure of 1000 ms. If its late answer were accepted, the card would go back
  // to 1 KB.
  await sleep(1100)
  await shown('send-log-size').toHaveTextContent('4 KB — over the 2 KB limit')
})
