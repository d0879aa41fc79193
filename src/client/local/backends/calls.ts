import { watch } from 'vue'
import { unavailableCallView } from '@/calls/service/idle-view'
import type { CallService } from '@/calls/service/types'
import type { CommandBackends, LocalClientDeps } from '../deps'
import { callViewOf } from '../watches/call'

/** Returns null while the page's calls have not started. Read reactively. */
type CallServiceReader = () => CallService | null

export const callsSource = (calls: CallServiceReader): NonNullable<LocalClientDeps['calls']> => ({
  view: (chat) =>
    callViewOf(
      calls()?.viewFor(chat) ?? unavailableCallView(chat, 'no-signalling'),
      calls()?.selfSpot ?? '',
    ),
  onChanged: (listener) => watch(() => calls()?.version, listener),
})

type CallCommands = Pick<
  CommandBackends,
  'startCall' | 'acceptCall' | 'declineCall' | 'leaveCall' | 'muteCall'
>

export function callCommands(calls: CallServiceReader): CallCommands {
  const service = () => {
    const running = calls()
    if (!running) throw new Error('CallService not initialized')
    return running
  }
  return {
    startCall: async ({ chat }) => service().call(chat),
    acceptCall: async ({ chat, recv: listenOnly }) => service().acceptCall(chat, { listenOnly }),
    declineCall: async ({ chat }) => service().declineCall(chat),
    leaveCall: async () => service().leaveCall(),
    muteCall: async ({ on }) => service().setMuted(on),
  }
}
