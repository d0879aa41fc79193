import { isRecord } from '@/protocol/encoding'
import { buildCallEndEnvelope } from '@/protocol/events/builders'
import { localStorageKeys } from '@/platform/local-storage'
import { keepPageNote, takePageNote } from '@/platform/tabs/page-notes'
import type { CallSession } from './session'
import type { CallState } from './state'

// Members see a call as running until its end is logged. If the caller's page closes before anybody has
// answered, nobody else can log it. A note of the call stays on disk, so that the caller's next page does.

const PREFIX = 'kiv-unanswered-call:'

/** Keeps a note of a new call. Returns a function that removes it, once others are there or it ends. */
export const noteUnansweredCall = ({ chatId, cid, did, startedAt }: CallSession): (() => void) =>
  keepPageNote(PREFIX + cid, { chatId, did, startedAt })

/** Ends the call that a closed page has left, unless somebody is heard in it. */
export async function endUnansweredCall(state: CallState): Promise<void> {
  for (const key of localStorageKeys(PREFIX)) {
    // Only one call can be followed to its end. The others wait for the next look.
    if (state.leftCall) return
    const note = await takePageNote(key)
    if (!isRecord(note)) continue
    const [cid, chatId, did] = [key.slice(PREFIX.length), String(note.chatId), String(note.did)]
    const summary = buildCallEndEnvelope(did, cid, Number(note.startedAt), 0, [did])
    state.leftCall = { chatId, cid, summary, others: new Map(), emptySince: Date.now() }
  }
}
