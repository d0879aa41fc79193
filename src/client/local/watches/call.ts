/*
 * Delivers the call of one chat and converts the page's call state to the contract form. The two
 * halves do not call each other here: the watcher passes on what its source returns. The
 * conversion fills in defaults, so that a sparse page state still gives a complete value.
 */
import type { CallPhase, CallValue } from '../../contract/types'
import { deliverOnChange, requireChat, requireSource, type ViewWatcher } from './view-watcher'

export const watchCall: ViewWatcher<'call'> = ({ calls }, params, deliver) => {
  const source = requireSource(calls, 'call', 'без источника: звонки не подняты')
  const chat = requireChat('call', params)
  return deliverOnChange(source, () => deliver(source.view(chat)))
}

/** The state of a call as reported by the page's call service. */
export interface PageCall {
  chatId: string
  phase: string
  startedAt?: number | undefined
  joinable?: boolean | undefined
  /**
   * Counts as true when absent, unlike joinable and muted, which count as false.
   */
  live?: boolean | undefined
  muted?: boolean | undefined
  caller?: { did: string; name?: string | undefined } | undefined
  answering?: CallValue['answering']
  participants: readonly { did: string; state: string; isThisDevice: boolean }[]
  unavailable?: string | undefined
}

/**
 * Two page phases share one contract phase: reconnecting is shown as ringing-out. A phase without
 * an entry here becomes idle in callViewOf.
 */
const CALL_PHASE_NAMES: ReadonlyMap<string, CallPhase> = new Map([
  ['idle', 'idle'],
  ['ringing_out', 'ringing-out'],
  ['ringing_in', 'ringing-in'],
  ['answering', 'answering'],
  ['active', 'active'],
  ['elsewhere', 'elsewhere'],
  ['reconnecting', 'ringing-out'],
])

/** Converts a call to its contract form. */
export const callViewOf = (call: PageCall): CallValue => ({
  chatId: call.chatId,
  phase: CALL_PHASE_NAMES.get(call.phase) ?? 'idle',
  startedAt: call.startedAt,
  joinable: call.joinable === true,
  live: call.live !== false,
  callerDid: call.caller?.did,
  callerName: call.caller?.name,
  answering: call.answering,
  muted: call.muted === true,
  participants: call.participants.map(({ did, state, isThisDevice }) => ({
    did,
    state,
    self: isThisDevice,
  })),
  unavailable: call.unavailable,
})
