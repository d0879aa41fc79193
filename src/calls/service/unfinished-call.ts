import { logError } from '@/base/errors'
import type { SealedEvent } from '@/chat/send/sealing'
import { isRecord } from '@/protocol/encoding'
import { addressCallEvent, buildCallEndEnvelope } from '@/protocol/events/builders'
import { localStorageKeys, readLocalStorageJson, writeLocalStorage } from '@/platform/local-storage'
import { keepPageNote, takePageNote } from '@/platform/tabs/page-notes'
import { EMPTY_CALL_MS, PEER_RECOVERY_MS, RECONNECT_WINDOW_MS } from './call-timing'
import { secondsBetween } from './interrupted'
import { close } from './leaving'
import type { CallSession } from './session'
import type { CallState } from './state'

// Members see a call as running until its end is logged. If all who are in it close the app instead of
// hanging up, nobody logs it. A note of the call therefore stays on disk, so that their next page does.

const PREFIX = 'kiv-unfinished-call:'

/** Notes that we are in the call at this moment. */
export function noteCall(session: CallSession, lastEnd?: SealedEvent): void {
  const { chatId, cid, did, talk, everyone, others } = session
  const present = others.filter(({ isSelf }) => !isSelf).map((person) => person.did)
  const [startedAt, people, at] = [talk.from, [...everyone], Date.now()]
  // In a chat of their own, a person's devices talk to each other.
  const hasTalked = session.secondsTalked !== undefined
  const note = { chatId, did, startedAt, people, present, at, hasTalked, lastEnd }
  if (session.writeNote) session.writeNote(note)
  else session.writeNote = keepPageNote(PREFIX + cid, note)
}

/**
 * Goes on with the length of a call to which the user returns after closing the page. The others may have closed theirs
 * meanwhile, and not know it any more.
 */
export function resumeTalk(session: CallSession): void {
  const note = readNote(PREFIX + session.cid)
  const isOurs = note?.chatId === session.chatId && note.did === session.did
  if (isOurs && note.hasTalked) session.noteTalk(note.startedAt)
}

/** Returns the ids of the calls that this browser's pages are in, or were in when they were closed. */
export const notedCalls = (): string[] =>
  localStorageKeys(PREFIX).map((key) => key.slice(PREFIX.length))

/** Removes the note of a call that is over. Should we still be in it, the next heartbeat notes it again. */
export const dropCallNote = (cid: string): void => writeLocalStorage(PREFIX + cid, undefined)

/** Forgets the calls in lost chats. While the user is out of a chat, they do not hear that the others have ended it. */
export function dropLostNotes(
  { entered }: CallState,
  isLost: (chatId: string, did: string) => boolean,
): void {
  for (const cid of entered) {
    const note = readNote(PREFIX + cid)
    if (note && isLost(note.chatId, note.did)) dropCallNote(cid)
  }
}

/**
 * Ends a call that a closed page has left, unless somebody is heard in it. One that was answered is left
 * to the others while they may be restoring it, and until the history had time to bring its end.
 */
export async function endUnfinishedCall(state: CallState, hasHistory = false): Promise<void> {
  for (const key of localStorageKeys(PREFIX)) {
    const note = readNote(key)
    if (!note) continue
    const { cid, chatId, others, at, summary } = note
    if (others.length && !(hasHistory && Date.now() - at > RECONNECT_WINDOW_MS)) continue
    // Another tab may still be in the call.
    if (!(await takePageNote(key))) continue
    state.leftCalls.set(cid, {
      chatId,
      cid,
      summary,
      others: new Map(),
      overAt: Date.now() + EMPTY_CALL_MS,
    })
  }
}

/** Prepares the end of our call for the case that the page is closed while it rings. */
export async function prepareLastEnd({ deps }: CallState, session: CallSession): Promise<void> {
  const { chatId, cid, did, startedAt, addressees } = session
  const end = addressCallEvent(buildCallEndEnvelope(did, cid, startedAt, 0, [did]), addressees)
  session.lastEnd = await deps.sealCallEvent(end, chatId)
}

/**
 * Ends our call if nobody has answered it, because the page is being closed and the others' phones would ring
 * on. An answered one stays: the page may only be reloading.
 */
export function endUnansweredCall(state: CallState): void {
  const { session, current, deps } = state
  if (!session?.lastEnd || current.stage !== 'waiting') return
  if (!deps.sendSealedEvent(session.lastEnd)) return
  // The note stays as well. If nobody was online to receive the end, our next page logs it. It must be the
  // same event: another one would make the call unread again for those who know that they missed it.
  noteCall(session, session.lastEnd)
  session.writeNote = undefined
  close(state, session)
}

/** If a call was cut off, its members call again within this time. */
const REDIALLED_AFTER_MS = 2 * PEER_RECOVERY_MS

/**
 * Logs the end of the call that a closed page has left in this chat, because the user starts a new
 * one. Otherwise, members who miss the new call would see it as an attempt to restore the old one.
 * Shortly after the old call was cut off, others who were in it and are online may really be
 * restoring it, so it is not ended then.
 */
export async function endCallBeforeNext({ deps }: CallState, chatId: string): Promise<void> {
  for (const key of localStorageKeys(PREFIX)) {
    const note = readNote(key)
    if (note?.chatId !== chatId) continue
    const { at, present } = note
    if (Date.now() - at < REDIALLED_AFTER_MS && present.some((did) => deps.isOnline(did))) continue
    if (!(await takePageNote(key))) continue
    deps.sendCallEvent(note.summary, chatId).catch(logError('[CallService] Summary not sent:'))
  }
}

function readNote(key: string) {
  const note = readLocalStorageJson(key)
  if (!isRecord(note)) return undefined
  const [cid, chatId, did] = [key.slice(PREFIX.length), String(note.chatId), String(note.did)]
  const [startedAt, at] = [Number(note.startedAt), Number(note.at)]
  const people = Array.isArray(note.people) ? note.people.map(String) : [did]
  const others = people.filter((each) => each !== did)
  // Notes of earlier versions do not tell who was still in the call.
  const present = Array.isArray(note.present) ? note.present.map(String) : others
  const hasTalked = note.hasTalked === true
  const seconds = others.length || hasTalked ? secondsBetween(startedAt, at) : 0
  return {
    cid,
    chatId,
    did,
    others,
    present,
    startedAt,
    at,
    hasTalked,
    summary:
      // Only this module writes notes.
      (note.lastEnd as SealedEvent | undefined) ??
      buildCallEndEnvelope(did, cid, startedAt, seconds, people),
  }
}
