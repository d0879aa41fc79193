/*
 * Forwards the calls interface to the call service of this page, which is looked up anew on each
 * use, so a service that starts later is picked up. Without one, reads give an idle or empty
 * answer, while commands reject.
 */
import { unavailableCallView } from '@/calls/service/idle-view'
import { callService } from '@/calls/service/page-service'
import type { CallOverview, CallService } from '@/calls/service/types'
import type { Calls } from '.'

const NO_CALLS: CallOverview = { active: null, incoming: [], reconnecting: null }

/** The calls that run in this page. There are none until its call service has started. */
export const pageCalls: Calls = {
  canFailLater: false,
  viewFor: (chatId) =>
    callService()?.viewFor(chatId) ?? unavailableCallView(chatId, 'no-signalling'),
  phaseOf: (chatId) => callService()?.phaseOf(chatId) ?? 'idle',
  overview: () => callService()?.overview() ?? NO_CALLS,

  // Being async turns the throw of requireService into a rejection, which is how callers expect a
  // command to fail.
  start: async (chatId) => requireService().call(chatId),
  accept: async (chatId, options) => requireService().acceptCall(chatId, options),
  decline: async (chatId) => requireService().declineCall(chatId),
  leave: async () => requireService().leaveCall(),
  setMuted: async (_, on) => requireService().setMuted(on),
}

function requireService(): CallService {
  const service = callService()
  if (!service) throw new Error('CallService not initialized')
  return service
}
