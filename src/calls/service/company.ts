import { deviceOfSpot, didOfSpot, type IncomingCallEvent, spotOf } from '@/protocol/events/calls'
import { EMPTY_CALL_MS } from './call-timing'
import type { CallSession } from './session'
import type { CallState } from './state'
import type { ObservedCall } from './types'

/** Follows which devices are in a chat's call. Call it for each event that arrives live. */
export function followCompany(state: CallState, chatId: string, event: IncomingCallEvent): void {
  const running = runningCallOfOthers(state, chatId)
  const hasChanged = noteCompany(state, chatId, event)
  if (hasChanged || runningCallOfOthers(state, chatId) !== running) state.notify()
}

/** Follows a call in a channel where the user may not speak. It is not offered to them, but its card tells who is in it. */
export function followAsReader(state: CallState, chatId: string, event: IncomingCallEvent): void {
  if (event.kind !== 'heartbeat' || state.deps.isBlocked(event.from)) return
  const { cid, secondsTalked = 0 } = event
  state.leftToOthers.set(chatId, { cid, media: 'audio', at: Date.now() - secondsTalked * 1000 })
  followCompany(state, chatId, event)
}

/**
 * Notes that nobody is in a call, because it has just begun or ended. `since: 0` counts as having listened long enough
 * to know.
 */
export function noteEmptyCall(company: CallState['company'], chatId: string, cid: string): void {
  company.set(chatId, { cid, since: 0, heardAt: new Map() })
}

/** Returns whether somebody has come, left or fallen silent. */
function noteCompany({ company }: CallState, chatId: string, event: IncomingCallEvent): boolean {
  if (!('cid' in event)) return false
  const { kind, cid, from, device } = event
  const spot = spotOf(from, device)
  const known = company.get(chatId)
  const heardAt = known?.cid === cid ? known.heardAt : new Map<string, number>()
  if (kind === 'leave' || kind === 'exit') return heardAt.delete(spot)
  if (kind === 'end' && known?.cid === cid) noteEmptyCall(company, chatId, cid)
  if (kind !== 'enter' && kind !== 'heartbeat') return false

  const now = Date.now()
  let hasChanged = !heardAt.has(spot)
  for (const [each, at] of heardAt) if (now - at > EMPTY_CALL_MS) hasChanged = heardAt.delete(each)
  const since = known?.cid === cid ? known.since : now
  company.set(chatId, { cid, since, heardAt: heardAt.set(spot, now) })
  return hasChanged
}

/**
 * Begins to listen anew if this page may have missed something. Call it with each tick. Returns whether everybody in
 * one more call must have been heard by now.
 */
export function followListening({ company, deps, tickedAt }: CallState, now: number): boolean {
  const hasPaused = now - tickedAt > EMPTY_CALL_MS
  let hasHeardMore = false
  for (const [chatId, known] of company) {
    const { since } = known
    if (hasPaused || !deps.canHear(chatId)) company.set(chatId, { ...known, since: now })
    else if (now - since > EMPTY_CALL_MS && tickedAt - since <= EMPTY_CALL_MS) hasHeardMore = true
  }
  return hasHeardMore
}

/**
 * Whether everybody has left a call, `leaver` being the last. That is only known once we have listened for so
 * long that each device in it must have been heard, or if the chat has no other people.
 */
export async function isDeserted(
  state: CallState,
  chatId: string,
  { cid, from: leaver }: { cid: string; from: string },
): Promise<boolean> {
  if (!hasListened(state, chatId, cid)) {
    const peers = await state.deps.getChatPeers(chatId)
    if (peers.length !== 1 || peers[0] !== leaver) return false
  }
  return !heardInCall(state, chatId, cid)
}

/**
 * Whether others may be in the call that we have just entered, although no participant is left. They greet a newcomer
 * within `greetingMs`, if nobody has been heard in the call before.
 */
export async function mayBeGreeted(
  state: CallState,
  { chatId, cid, isInitiator, announcedAt, greetingMs }: CallSession,
): Promise<boolean> {
  const since = Date.now() - announcedAt
  if (isInitiator || since > EMPTY_CALL_MS) return false
  if (heardInCall(state, chatId, cid)) return true
  if (since > greetingMs || hasListened(state, chatId, cid)) return false
  return (await state.deps.getChatPeers(chatId)).length > 1
}

/** Returns which members may not publish in the channel: they cannot tell that they leave a call, or log its end. */
export async function findFormerAuthors(
  { deps }: CallState,
  chatId: string,
): Promise<(did: string) => boolean> {
  const authors = [deps.getDidIn(chatId), ...(await deps.getChatPeers(chatId))]
  // `getChatPeers` returns nobody while the member list is not loaded, but then `isSeated` returns undefined.
  return (did) => !authors.includes(did) && deps.isSeated(chatId, did) === true
}

/** Whether each device that is in the call must have been heard by now. */
function hasListened({ company }: CallState, chatId: string, cid: string): boolean {
  const known = company.get(chatId)
  return known?.cid === cid && Date.now() - known.since > EMPTY_CALL_MS
}

/** Returns the spot of a device that is in a call, if one has just been heard there. */
export const heardInCall = (
  state: CallState,
  chatId: string,
  cid: string,
  since = 0,
): string | undefined => spotsHeard(state, chatId, cid, since)[0]

/** Returns who has been heard in a call, and whether that is everybody in it. */
export const peopleHeardInCall = (state: CallState, chatId: string, cid: string) => ({
  heard: spotsHeard(state, chatId, cid).map(didOfSpot),
  hasHeardAll: hasListened(state, chatId, cid),
})

function spotsHeard(
  { company, deps }: CallState,
  chatId: string,
  cid: string,
  since = 0,
): string[] {
  const known = company.get(chatId)
  const heard = known?.cid === cid ? [...known.heardAt] : []
  return heard.flatMap(([spot, at]) => {
    const isRecent = at > since && Date.now() - at <= EMPTY_CALL_MS
    return isRecent && deps.isSeated(chatId, didOfSpot(spot)) !== false ? spot : []
  })
}

/** Returns the id of the call that the user has declined or left in the chat, if others are still in it. */
export function runningCallOfOthers(state: CallState, chatId: string): string | undefined {
  const { cid, declinedAt } = state.leftToOthers.get(chatId) ?? {}
  // The caller may hang up as soon as they hear of the decline.
  return cid && heardInCall(state, chatId, cid, declinedAt) && cid
}

/**
 * Shows the call that the user has declined or left again if they want to join it after all. The caller may
 * still be waiting for others to answer.
 */
export function reviveCallOfOthers(state: CallState, chatId: string): ObservedCall | undefined {
  const call = state.leftToOthers.get(chatId)
  const spot = call && heardInCall(state, chatId, call.cid)
  if (!spot) return undefined
  const { cid, media, at } = call
  const [from, fromDevice] = [didOfSpot(spot), deviceOfSpot(spot)]
  const fromName = state.nameOf(chatId, from)
  return state.observe({ chatId, cid, media, at, from, fromDevice, fromName, ongoing: true })
}
