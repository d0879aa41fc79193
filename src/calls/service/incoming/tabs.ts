import { logError } from '@/base/errors'
import type { CallTabMessage } from '../call-tabs'
import { close, dropAnswer, leave } from '../leaving'
import { tellTabs } from '../participants'
import type { CallState } from '../state'
import { noteIfRestored } from './announcements'
import { handleCallEvent } from './events'
import { declineWith } from './farewells'
import { answeredCall, ownSession } from './known-calls'

export function handleTabMessage(state: CallState, message: CallTabMessage): void {
  if (message.kind === 'synced')
    return handleCallEvent(state, message.chatId, message.event, message.arrival)
  if (message.kind === 'query') {
    const { session, current } = state
    if (session?.chatId === message.chatId && current.stage !== 'entering') tellTabs(state, session)
    return
  }
  if (message.kind === 'begun') return giveWay(state, message)
  const { chatId, cid } = message
  if (message.kind === 'declined') return declineWith(state, chatId, cid)
  if (message.kind !== 'taken') {
    if (state.forget(chatId, 'разговор кончился в соседней вкладке', cid)) state.notify()
    return
  }
  const session = ownSession(state, chatId, message)
  if (session && !message.takeover) return
  if (session) close(state, session, { isSilent: true })
  const answered = answeredCall(state, chatId, cid)
  if (answered) return noteIfRestored(answered, message.redialTo)
  const known = state.observed.get(chatId)
  if (known?.cid === cid && known.own === 'tab') {
    known.lastSeen = Date.now()
    known.kept = message.kept
    known.isUnanswered = message.isUnanswered
    return noteIfRestored(known, message.redialTo)
  }
  const from = state.deps.getDidIn(chatId)
  const fromName = state.deps.getParticipantName(chatId, from)
  const media = message.kept?.hasCamera ? ('video' as const) : ('audio' as const)
  const call = { chatId, cid, from, fromName, media, at: message.startedAt }
  const { kept, isUnanswered, redialTo } = message
  state.observe({ ...call, ongoing: true, own: 'tab', kept, isUnanswered, redialTo })
  state.notify()
}

/** Gives up what this tab does, because the user goes on with a call in another tab. */
function giveWay(
  state: CallState,
  { chatId, cid, at }: Extract<CallTabMessage, { kind: 'begun' }>,
): void {
  const { session, current } = state
  // That tab gives way to this one.
  if (state.begunAt > at) return
  if (state.attempt || current.stage === 'entering') return dropAnswer(state)
  // That tab continues our call once its microphone is open. It may not have known of it.
  if (session?.chatId === chatId && (!cid || session.cid === cid)) return tellTabs(state, session)
  leave(state, 'hung-up').catch(logError('[CallService] Leaving for a call in another tab:'))
}
