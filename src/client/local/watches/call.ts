import type { CallPhase, CallValue } from '../../contract/types'
import { follow, requireChat, sourceOf, type View } from './start'

export const watchCall: View<'call'> = ({ calls }, params, deliver) => {
  const source = sourceOf(calls, 'call', 'без источника: звонки не подняты')
  const chat = requireChat('call', params)
  return follow(source, () => deliver(source.view(chat)))
}

/** A call as the page's call service shows it. */
export interface PageCall {
  chatId: string
  phase: string
  startedAt?: number | undefined
  joinable?: boolean | undefined
  live?: boolean | undefined
  muted?: boolean | undefined
  caller?: { did: string; name?: string | undefined } | undefined
  answering?: CallValue['answering']
  participants: readonly { did: string; spot: string; state: string }[]
  unavailable?: string | undefined
}

const CALL_PHASE_NAMES: ReadonlyMap<string, CallPhase> = new Map([
  ['idle', 'idle'],
  ['ringing_out', 'ringing-out'],
  ['ringing_in', 'ringing-in'],
  ['answering', 'answering'],
  ['active', 'active'],
  ['elsewhere', 'elsewhere'],
  ['reconnecting', 'ringing-out'],
])

/** @param ownSpot this device, as participants name it */
export const callViewOf = (call: PageCall, ownSpot: string): CallValue => ({
  chatId: call.chatId,
  phase: CALL_PHASE_NAMES.get(call.phase) ?? 'idle',
  startedAt: call.startedAt,
  joinable: call.joinable === true,
  live: call.live !== false,
  callerDid: call.caller?.did,
  callerName: call.caller?.name,
  answering: call.answering,
  muted: call.muted === true,
  participants: call.participants.map(({ did, state, spot }) => ({
    did,
    state,
    self: spot === ownSpot,
  })),
  unavailable: call.unavailable,
})
