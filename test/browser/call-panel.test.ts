/*
 * Mounts the call panel on a call view made by hand, and checks that the time left for
 * reconnecting shows in two phases. The view reaches the panel through the store's ports, so no
 * call takes place.
 */
import { IonicVue } from '@ionic/vue'
import { createApp, h, shallowRef } from 'vue'
import { expect, it, onTestFinished } from 'vitest'
import { page } from 'vitest/browser'
import type { CallPhase, CallView } from '@/calls/service/types'
import { NO_ACTIONS } from '@/calls/service/idle-view'
import { i18n } from '@/locales'
import { callStorePorts } from '@/stores/calls'
import { pageCalls } from '@/stores/calls/page-calls'
import CallPanel from '@/views/calls/panel/CallPanel.vue'
import { fakeStores } from '../support/fakes/stores'

it('tells how long a call is still being restored, during an attempt and between two', async () => {
  const phase = shallowRef<CallPhase>('ringing_out')
  const { pinia } = fakeStores()
  const now = Date.now()
  // Reads `phase.value` each time it is called, so a render that calls it depends on the ref and
  // follows the later change.
  const viewFor = (chatId: string): CallView => ({
    chatId,
    phase: phase.value,
    media: 'audio',
    participants: [],
    remoteStreams: [],
    muted: false,
    reconnect: { cid: 'c', since: now, until: now + 8 * 60_000 },
    actions: NO_ACTIONS,
  })
  callStorePorts.fill({ calls: { ...pageCalls, viewFor } })
  const app = createApp(() => h(CallPanel, { chatId: 'tea' }))
  app.use(pinia).use(IonicVue, { mode: 'ios' }).use(i18n)
  app.mount(document.body.appendChild(document.createElement('main')))
  onTestFinished(() => app.unmount())
  const panel = page.getByTestId('call-panel')
  await expect.element(panel).toHaveTextContent('Reconnecting… · ~8 min left')
  phase.value = 'reconnecting'
  await expect.element(panel.getByTestId('call-reconnecting')).toHaveTextContent('~8 min left')
})
