import { NO_ACTIONS } from './idle-view'
import { RECONNECT_WINDOW_MS } from './call-timing'
import type { CallSession } from './session'
import type { CallState } from './state'
import type { CallOverview, CallView } from './types'

/** Builds what the screens show of a chat's call. */
export function buildCallView(state: CallState, chatId: string): CallView {
  const phase = state.phaseOf(chatId)
  const base = {
    chatId,
    phase,
    media: 'audio' as const,
    participants: [],
    remoteStreams: [],
    muted: state.session?.isMuted ?? false,
  }
  switch (phase) {
    case 'answering':
      return { ...base, ...answeringFields(state) }
    case 'active':
    case 'ringing_out':
      return { ...base, ...sessionFields(state.session!) }
    case 'ringing_in':
    case 'elsewhere':
      return { ...base, ...observedFields(state, chatId) }
    case 'reconnecting': {
      const { cid, media, at } = state.interrupted!
      return {
        ...base,
        cid,
        media,
        reconnect: { since: at, until: at + RECONNECT_WINDOW_MS },
        actions: { ...NO_ACTIONS, canCall: true, canStopReconnecting: true },
      }
    }
    case 'idle':
      return {
        ...base,
        unavailable: state.unavailable.get(chatId),
        actions: { ...NO_ACTIONS, canCall: true },
      }
  }
}

function answeringFields({ attempt, session, nameOf }: CallState) {
  const actions = { ...NO_ACTIONS, canDecline: true, canHangUp: true }
  if (attempt?.call) {
    const { cid, media, from, fromName, chatId } = attempt.call
    return {
      cid,
      media,
      startedAt: attempt.since,
      answering: { since: attempt.since, waitingFor: 'mic' as const },
      caller: { did: from, name: fromName || nameOf(chatId, from) },
      actions,
    }
  }
  const { cid, media, enteredAt, entered } = session!
  return {
    cid,
    media,
    startedAt: enteredAt,
    answering: { since: enteredAt, waitingFor: 'mesh' as const },
    caller: entered && {
      did: entered.from,
      name: entered.fromName || nameOf(entered.chatId, entered.from),
    },
    actions,
  }
}

const sessionFields = ({
  cid,
  media,
  startedAt,
  listenOnly,
  participants,
  streams,
}: CallSession) => ({
  cid,
  media,
  startedAt,
  listenOnly,
  participants: [...participants.values()].sort((a, b) => a.joinedAt - b.joinedAt),
  remoteStreams: [...streams].map(([did, stream]) => ({ did, stream })),
  actions: { ...NO_ACTIONS, canHangUp: true },
})

function observedFields({ observed, nameOf }: CallState, chatId: string) {
  const { cid, media, at: startedAt, from, fromName, ongoing, live, own } = observed.get(chatId)!
  if (own)
    return {
      cid,
      startedAt,
      elsewhereTab: own === 'tab',
      actions: { ...NO_ACTIONS, canAnswer: true },
    }
  return {
    cid,
    media,
    startedAt,
    caller: { did: from, name: fromName || nameOf(chatId, from) },
    joinable: ongoing === true,
    live: live !== false,
    actions: { ...NO_ACTIONS, canAnswer: true, canDecline: true },
  }
}

export function buildCallOverview(state: CallState): CallOverview {
  const { session, attempt, interrupted, observed } = state
  const active = session?.chatId ?? (attempt?.call && attempt.chatId)
  return {
    active: active === undefined ? null : buildCallView(state, active),
    incoming: [...observed.values()]
      .sort((a, b) => b.seq - a.seq)
      .map(({ chatId }) => buildCallView(state, chatId))
      .filter(({ phase }) => phase === 'ringing_in'),
    reconnecting: interrupted ? buildCallView(state, interrupted.chatId) : null,
  }
}
