/*
 * Turns the call state into plain objects for the screens, one for a chat or one that gathers
 * several chats. The chat's phase selects a set of fields, which is laid over quiet defaults. Who
 * is in a call depends on the clock too, since devices unheard for longer than `EMPTY_CALL_MS`
 * stop counting, so the same state can give another view later.
 */
import { peopleHeardInCall, runningCallOfOthers } from './company'
import { NO_ACTIONS } from './idle-view'
import type { CallSession } from './session'
import type { CallState, ChatCall } from './state'
import type { CallOverview, CallView, ObservedCall } from './types'

/** Builds what the screens show of a chat's call. */
export function buildCallView(state: CallState, chatId: string): CallView {
  const call = state.callIn(chatId)
  return {
    chatId,
    phase: call.phase,
    media: 'audio',
    participants: [],
    remoteStreams: [],
    muted: state.session?.isMuted ?? false,
    ...fieldsOf(state, chatId, call),
  }
}

/**
 * `actions` is required because `buildCallView` has no default for it. Each phase starts from
 * `NO_ACTIONS` and enables what it permits, so a new phase offers nothing by accident.
 */
function fieldsOf(
  state: CallState,
  chatId: string,
  is: ChatCall,
): Partial<CallView> & Pick<CallView, 'actions'> {
  switch (is.phase) {
    case 'idle': {
      const cid = runningCallOfOthers(state, chatId)
      return {
        cid,
        ...(cid && peopleHeardInCall(state, chatId, cid)),
        unavailable: state.unavailable.get(chatId),
        actions: { ...NO_ACTIONS, canCall: true },
      }
    }
    case 'ringing_out':
    case 'active':
      return sessionFields(is.session)
    case 'answering': {
      // `call` may be absent. Then there is no id or caller to show, and the media falls back to
      // audio.
      const { call, since, waitingFor } = is
      return {
        cid: call?.cid,
        media: call?.media ?? 'audio',
        startedAt: since,
        answering: { since, waitingFor },
        caller: call && callerOf(state, call),
        actions: { ...NO_ACTIONS, canDecline: true, canHangUp: true },
      }
    }
    case 'ringing_in': {
      // The two flags treat undefined differently: a call without `live` counts as live, but one
      // without `ongoing` is not joinable.
      const { cid, media, at: startedAt, ongoing, live } = is.call
      return {
        cid,
        media,
        startedAt,
        ...peopleHeardInCall(state, chatId, cid),
        caller: callerOf(state, is.call),
        joinable: ongoing === true,
        live: live !== false,
        actions: { ...NO_ACTIONS, canAnswer: true, canDecline: true },
      }
    }
    case 'elsewhere': {
      const { cid, at: startedAt, own, from: user, hasCallerLeft, endsInSilence } = is.call
      const { heard, hasHeardAll } = peopleHeardInCall(state, chatId, cid)
      // With the user A, `heard` of [A] or [] means cut off, and [A, B] does not. Before
      // `hasHeardAll`, silence proves nothing. `PageCallService.call` relies on the resulting
      // `canAnswer` to choose between joining and calling anew.
      const isCutOff = endsInSilence && hasHeardAll && heard.every((did) => did === user)
      return {
        cid,
        startedAt,
        // This page does not hear the other tabs of its own browser.
        heard: [...new Set([user, ...heard])],
        hasHeardAll,
        elsewhereTab: own === 'tab',
        // Once the others have vanished, and between two attempts to restore the call, there is none to go on with.
        actions: { ...NO_ACTIONS, canAnswer: !hasCallerLeft && !isCutOff },
      }
    }
    case 'reconnecting': {
      // `muted` must come from `kept`, as the default reads it from a session.
      const { cid, media, at, until, kept } = is.call
      return {
        cid,
        media,
        muted: kept.isMuted,
        listenOnly: kept.listenOnly,
        reconnect: { cid, since: at, until },
        actions: { ...NO_ACTIONS, canCall: true, canStopReconnecting: true },
      }
    }
  }
}

const callerOf = (
  { nameOf }: CallState,
  { chatId, from, fromName, isCallerUnknown, ongoing }: ObservedCall,
): CallView['caller'] =>
  isCallerUnknown && !ongoing ? undefined : { did: from, name: fromName || nameOf(chatId, from) }

/**
 * `reconnect` disappears as soon as another device takes part. The participants are sorted in a
 * copy, which leaves the session's own order alone.
 */
const sessionFields = ({
  cid,
  media,
  talk,
  listenOnly,
  participants,
  streams,
  isInitiator,
  others,
  restores,
}: CallSession) => ({
  cid,
  media,
  startedAt: talk.from,
  listenOnly,
  participants: [...participants.values()].sort((a, b) => a.joinedAt - b.joinedAt),
  remoteStreams: [...streams].map(([did, stream]) => ({ did, stream })),
  ...(isInitiator &&
    restores &&
    !others.length && {
      reconnect: { cid: restores.cid, since: restores.at, until: restores.until },
    }),
  actions: { ...NO_ACTIONS, canHangUp: true },
})

export function buildCallOverview(state: CallState): CallOverview {
  const { session, answer, interrupted, observed } = state
  const active = session?.chatId ?? answer?.call.chatId
  // Newest first: `seq` 7 comes before 4. The filter needs the built view, because an observed
  // call may be in another phase than ringing.
  const { inOtherTab } = state
  return {
    active: active === undefined ? null : buildCallView(state, active),
    inOtherTab: inOtherTab && buildCallView(state, inOtherTab.chatId),
    incoming: [...observed.values()]
      .sort((a, b) => b.seq - a.seq)
      .map(({ chatId }) => buildCallView(state, chatId))
      .filter(({ phase }) => phase === 'ringing_in'),
    reconnecting: interrupted ? buildCallView(state, interrupted.chatId) : null,
  }
}
