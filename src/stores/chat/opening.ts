/*
 * Opens a chat in the main pane and keeps the shown chat in step with the chat list. An opening
 * finds the chat's row, shows it at once, then attaches the engine, loads the read cursor,
 * snapshots the visit and aims the timeline at the unread place. Openings may overlap, so they
 * share a counter, and one that has been overtaken gives up after its next checked wait. Failures
 * while the engine is brought up end in the opening status, while an unknown chat rejects to the
 * caller.
 */
import { shallowRef } from 'vue'
import { currentIdentity } from '@/account/current'
import type { ChatRow } from '@/client/contract/types'
import { translate } from '@/locales'
import { errorMessageOf } from '@/base/errors'
import { isGenesisChatId } from '@/protocol/events/genesis'
import { db } from '@/storage/database'
import { markChatOpenPhase, startChatOpenTiming } from '../timing'
import type { ChatStoreParts, CurrentUser, OpenChat } from './context'
import { chatStorePorts } from './ports'
import type { ReadMarks } from './reading'
import { openChatChanged, openChatOf, openChatRow } from './rows'
import type { setUpTimeline } from './timeline'
import type { Visits } from './visits'

export interface OpeningOptions extends Pick<
  ChatStoreParts,
  'engine' | 'state' | 'loadParticipants'
> {
  visits: Visits
  marks: ReadMarks
  timeline: ReturnType<typeof setUpTimeline>
  rowOf: (chatId: string) => ChatRow | undefined
}

type Speaker = Pick<CurrentUser, 'id' | 'name'>

/** The chat in the main pane, and the way there. */
export function setUpOpening(options: OpeningOptions) {
  const { engine: loadEngine, state, visits, marks, timeline, rowOf, loadParticipants } = options
  // Shallow, so a change shows only when the whole object is replaced, as `show` and `refresh` do.
  const currentChat = shallowRef<OpenChat | null>(null)
  /** Raised by each opening: an older one then stops at its next step. */
  let generation = 0
  let running: { chatId: string; opening: Promise<void> } | undefined

  function show(chat: OpenChat | null): void {
    const before = currentChat.value?.id
    currentChat.value = chat
    timeline.showChat(chat?.id ?? '')
    // The old id is passed explicitly, because by now the default of `tellPosition` would name the
    // new chat.
    if (before && before !== chat?.id) tellPosition(before)
  }

  /** The identity's other devices learn how far the chat is read. */
  function tellPosition(chatId = currentChat.value?.id): void {
    if (chatId) void state.readPosition.sendAndClear(chatId)
  }

  async function open(speaker: Speaker, chatId: string, restart = false): Promise<void> {
    const visit = visits.begin(chatId)
    const own = ++generation
    // If chat A opens as 1 and chat B then as 2, A finds 1 !== 2 after its wait and leaves B's
    // state alone.
    const isLatest = () => own === generation
    startChatOpenTiming(chatId)
    chatStorePorts().noteOpeningStep(chatId, 'store')
    // The list may be on its way still; the stored row has what it takes to draw the chat.
    const row = rowOf(chatId) ?? (await storedRow(chatId))
    if (!isLatest()) return
    // Thrown outside the `try`, so this reaches the caller and the previously shown chat stays in
    // place.
    if (!row || !isGenesisChatId(chatId)) throw new Error(translate('folders.chat_gone'))
    show(openChatOf(chatId, row))
    markChatOpenPhase(chatId, 'focus')
    try {
      await bringUp(speaker, chatId, { visit, restart, isLatest })
    } catch (error) {
      console.error(`[ChatStore] Chat ${chatId} did not open:`, error)
      // An overtaken opening still logs its error, but must not put its failure over the status of
      // the newer one.
      if (!isLatest()) return
      state.openingStatus.setChatOpenStatus(failureOf(chatId, speaker, error))
      state.openingStatus.setSyncProgress({ phase: 'idle', progress: 0, details: '' })
    } finally {
      chatStorePorts().noteOpeningStep(chatId, 'done')
    }
  }

  async function bringUp(
    speaker: Speaker,
    chatId: string,
    { visit, restart, isLatest }: { visit: number; restart: boolean; isLatest: () => boolean },
  ): Promise<void> {
    loadParticipants(chatId)
    const engine = await loadEngine()
    // One that hangs would be given back as it is.
    if (restart) engine.close(chatId)
    await engine.ready(speaker.id)
    if (!isLatest()) return
    const opened = engine.open(chatId, speaker)
    // `opened` is awaited only further down, or not at all after an early return. This handler
    // keeps a rejection from going unhandled meanwhile; `await opened` still throws it.
    opened.then(() => markChatOpenPhase(chatId, 'lifecycle')).catch(() => {})
    engine.focus(chatId)
    await engine.loadCursor(chatId)
    if (!isLatest()) return
    markChatOpenPhase(chatId, 'cursor')
    // Comes after `loadCursor`, since `markFor` takes the cursor position into account.
    takeSnapshot(chatId, visit)
    await opened
    // Not awaited: a failure here is a warning and does not make the opening fail.
    engine
      .tidy(chatId, speaker.id)
      .catch((error: unknown) => console.warn(`[ChatStore] Chat ${chatId} is not tidy:`, error))
  }

  function takeSnapshot(chatId: string, visit: number): void {
    visits.takeSnapshot(chatId, marks.markFor(chatId), visit)
    timeline.aimAtUnread(chatId)
  }

  async function connectToChat(
    avatarId: string,
    chatId: string,
    avatarName: string,
    { restart = false }: { restart?: boolean } = {},
  ): Promise<void> {
    // A second call for the chat being opened shares that promise, unless it asks for a restart.
    if (running?.chatId === chatId && !restart) return running.opening
    const opening = open({ id: avatarId, name: avatarName }, chatId, restart)
    const own = (running = { chatId, opening })
    await opening.finally(() => {
      // A later call may have replaced the entry; if A ends while B is under way, B's entry must
      // stay.
      if (running === own) running = undefined
    })
  }

  async function selectChat(chatId: string, avatarId?: string, avatarName = ''): Promise<void> {
    if (currentChat.value?.id === chatId) return
    // With no avatar given and no current identity, nothing is opened and the call still resolves.
    const speaker = avatarId ? { id: avatarId, name: avatarName } : currentIdentity()
    if (speaker) await open(speaker, chatId)
  }

  function reopenChat(chatId: string): void {
    if (currentChat.value?.id !== chatId) return
    visits.takeSnapshot(chatId, marks.markFor(chatId), visits.begin(chatId))
  }

  /** The list tells more of the open chat, or that it is gone. */
  function refresh(rows: readonly ChatRow[], before: readonly ChatRow[]): void {
    const open = currentChat.value
    if (!open) return
    const row = openChatRow(rows, open.id)
    if (row) {
      // Replacing the object only on a real difference spares watchers needless runs. The present
      // name is the fallback for a row with neither title nor name.
      if (openChatChanged(open, row)) currentChat.value = openChatOf(open.id, row, open.name)
      return
    }
    // A list that was read before the chat existed does not know it yet.
    if (openChatRow(before, open.id)) show(null)
  }

  return { currentChat, tellPosition, refresh, connectToChat, selectChat, reopenChat }
}

async function storedRow(chatId: string) {
  const row = await db.chats.get(chatId)
  return row && { ...row, title: row.name }
}

const failureOf = (chatId: string, { id: avatarId }: Speaker, error: unknown) => ({
  status: 'error' as const,
  chatId,
  avatarId,
  error: errorMessageOf(error) ?? 'Ошибка подключения',
})
