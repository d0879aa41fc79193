import type { CallActions, CallView } from './types'

export const NO_ACTIONS: Readonly<CallActions> = {
  canCall: false,
  canAnswer: false,
  canDecline: false,
  canHangUp: false,
  canStopReconnecting: false,
}

/** The view of a chat whose calls cannot be served. */
export const unavailableCallView = (chatId: string, unavailable: string): CallView => ({
  chatId,
  phase: 'idle',
  media: 'audio',
  participants: [],
  remoteStreams: [],
  muted: false,
  unavailable,
  actions: NO_ACTIONS,
})
