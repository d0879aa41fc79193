/*
 * Connects the page's call service to the contract, as a source of call views and as a set of
 * commands. Both read the service anew on each use, because it may start later: until then views
 * fall back to an unavailable one, while commands reject.
 */
import { watch } from 'vue'
import { unavailableCallView } from '@/calls/service/idle-view'
import type { CallService } from '@/calls/service/types'
import type { CommandParams } from '../../contract/types'
import type { LocalSources } from '../deps'
import { callViewOf } from '../watches/call'

/** Returns null while the page's calls have not started. Read reactively. */
type CallServiceReader = () => CallService | null

export const callsSource = (calls: CallServiceReader): NonNullable<LocalSources['calls']> => ({
  view: (chat) => callViewOf(calls()?.viewFor(chat) ?? unavailableCallView(chat, 'no-signalling')),
  // The getter yields undefined without a service, so the listener can also run when the service
  // appears. The handle that Vue returns ends the watch.
  onChanged: (listener) => watch(() => calls()?.version, listener),
})

export function callCommands(calls: CallServiceReader) {
  // The methods below are async, so this throw reaches callers as a rejected promise.
  const service = () => {
    const running = calls()
    if (!running) throw new Error('CallService not initialized')
    return running
  }
  return {
    startCall: async ({ chat }: CommandParams['call.start']) => service().call(chat),
    acceptCall: async ({ chat, recv: listenOnly }: CommandParams['call.accept']) =>
      service().acceptCall(chat, { listenOnly }),
    declineCall: async ({ chat }: CommandParams['call.decline']) => service().declineCall(chat),
    leaveCall: async () => service().leaveCall(),
    muteCall: async ({ on }: CommandParams['call.mute']) => service().setMuted(on),
  }
}
