import { logError } from '@/base/errors'
import { localStorageKeys, writeLocalStorage } from '@/platform/local-storage'
import { onTabClosed } from '@/platform/tabs/closed-tabs'
import { keepPageNote, takePageNote } from '@/platform/tabs/page-notes'
import { isRecord } from '@/protocol/encoding'
import { chatContract } from './chat/chat-contract'
import { waitUntilSeated } from './member-waits'

const NOTE_PREFIX = 'kiv-joining-bots:'
const SEAT_WAIT_MS = 24 * 60 * 60 * 1000

/** The history bots that the user wants in a chat that they are joining. */
interface BotChoice {
  chat: string
  /** The identity that joins. */
  did: string
  botIds: readonly string[]
  /** When the user chose them (ms). */
  since: number
}

/**
 * Invites the bots once the members have let the user in: only members may invite. It can be long until one
 * comes online who does that, so if this page closes earlier, another one goes on.
 */
export async function inviteBotsOnceSeated(choice: BotChoice): Promise<void> {
  const { chat, did, botIds, since } = choice
  const waitMs = since + SEAT_WAIT_MS - Date.now()
  // Who joins without bots now may have wanted some when they tried before.
  if (!botIds.length || waitMs <= 0) return writeLocalStorage(NOTE_PREFIX + chat, undefined)
  const endNote = keepPageNote(NOTE_PREFIX + chat, choice)
  try {
    if (!(await waitUntilSeated(chatContract(), chat, did, waitMs))) return
    const { useBuddyBotStore } = await import('./buddy-bots')
    for (const id of botIds)
      await useBuddyBotStore()
        .inviteBuddyToChat(id, chat)
        .catch((error: unknown) => console.warn('[JoiningBots] Bot not invited:', id, error))
  } finally {
    endNote()
  }
}

/** Goes on with what closed pages have left, now and whenever another tab closes. */
export function followLeftBots(): void {
  const goOn = async (key: string) => {
    const choice = await takePageNote(key)
    if (isBotChoice(choice)) await inviteBotsOnceSeated(choice)
  }
  const goOnWithAll = () => {
    for (const key of localStorageKeys(NOTE_PREFIX))
      goOn(key).catch(logError('[JoiningBots] Bots of a closed page not invited:'))
  }
  goOnWithAll()
  onTabClosed(goOnWithAll)
}

const isBotChoice = (note: unknown): note is BotChoice =>
  isRecord(note) &&
  typeof note.chat === 'string' &&
  typeof note.did === 'string' &&
  Array.isArray(note.botIds) &&
  typeof note.since === 'number'
