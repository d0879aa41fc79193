import { until } from '@vueuse/core'
import { shallowRef } from 'vue'
import { getAvatarForChat } from '@/account/identity/chat-avatars'
import { currentIdentity } from '@/account/current-user'
import type { ChatRow } from '@/client/contract/types'
import { RefusedError } from '@/locales/refusal-words'
import { errorMessageOf } from '@/base/errors'
import { isGenesisChatId } from '@/protocol/events/genesis'
import { markChatOpenPhase, startChatOpenTiming } from '../timing'
import type { ChatStoreDeps, CurrentUser, OpenChat } from './types'
import { chatStorePorts } from './ports'
import type { ReadMarks } from './timeline/read-marks'
import { openChatChanged, toOpenChat, openChatRow } from './open-chat-row'
import type { ChatWindowController } from './timeline/chat-window'
import type { LiveFollowSet } from './timeline/live-follow-set'
import type { ChatVisits } from './chat-visits'

const LISTING_WAIT_MS = 10_000

export interface ChatOpeningDeps extends Pick<
  ChatStoreDeps,
  'engine' | 'state' | 'loadParticipants'
> {
  visits: ChatVisits
  marks: ReadMarks
  windows: LiveFollowSet<ChatWindowController>
  rowOf: (chatId: string) => ChatRow | undefined
}

type Speaker = Pick<CurrentUser, 'id' | 'name'>

/** Holds the chat shown in the main pane and implements opening one. */
export function setUpChatOpening(options: ChatOpeningDeps) {
  const { engine: loadEngine, state, visits, marks, windows, rowOf, loadParticipants } = options
  const currentChat = shallowRef<OpenChat | null>(null)
  /** Incremented each time a chat is opened, so that an older attempt stops at its next step. */
  let generation = 0
  /** The chat that is opened or was opened last. Until it has been found, another one is shown. */
  let latestChatId: string | undefined
  let running: { chatId: string; opening: Promise<void> } | undefined
  /** The identity with which the open chat was opened. */
  let lastSpeaker: Speaker | undefined

  /** Finds a chat that is not in the list yet. The list may not have loaded, or the chat may be new. */
  async function findUnlisted(chatId: string) {
    const { storedChat } = chatStorePorts.get()
    if (!storedChat)
      return until(() => rowOf(chatId)).toMatch(Boolean, { timeout: LISTING_WAIT_MS })
    const row = await storedChat(chatId)
    return row && { ...row, title: row.name }
  }

  function show(chat: OpenChat): void {
    const before = currentChat.value?.id
    currentChat.value = chat
    windows.add(chat.id)
    if (before && before !== chat.id) sendReadPosition(before)
  }

  /** Sends the chat's read position to the identity's other devices. */
  function sendReadPosition(chatId = currentChat.value?.id): void {
    if (chatId) void state.readPosition.sendAndClear(chatId)
  }

  async function open(speaker: Speaker, chatId: string, restart = false): Promise<void> {
    // A chat in the other pane continues its visit, so that its "New messages" divider stays put.
    const isBeside = windows.get(chatId) && currentChat.value?.id !== chatId
    const visit = (isBeside && visits.current(chatId)) || visits.begin(chatId)
    lastSpeaker = speaker
    const own = ++generation
    latestChatId = chatId
    const isLatest = () => own === generation
    startChatOpenTiming(chatId)
    chatStorePorts.get().noteOpeningStep?.(chatId, 'store')
    const row = rowOf(chatId) ?? (await findUnlisted(chatId))
    if (!isLatest()) return
    if (!row) throw new RefusedError({ code: 'chat-gone' })
    if (!isGenesisChatId(chatId))
      throw new RefusedError({ code: row.isSystem ? 'storage-chat' : 'outdated-chat' })
    show(toOpenChat(chatId, row))
    markChatOpenPhase(chatId, 'focus')
    try {
      await bringUp(speaker, chatId, { visit, restart, isLatest })
    } catch (error) {
      console.error(`[ChatStore] Chat ${chatId} did not open:`, error)
      if (!isLatest()) return
      state.openingStatus.setChatOpenStatus(failureOf(chatId, speaker, error))
      state.openingStatus.setSyncProgress({ phase: 'idle', progress: 0, details: '' })
    } finally {
      chatStorePorts.get().noteOpeningStep?.(chatId, 'done')
    }
  }

  async function bringUp(
    speaker: Speaker,
    chatId: string,
    { visit, restart, isLatest }: { visit: number; restart: boolean; isLatest: () => boolean },
  ): Promise<void> {
    loadParticipants(chatId)
    const engine = await loadEngine()
    // Close it first, or the engine would return the same stuck attempt.
    if (restart) engine.close(chatId)
    await engine.ready(speaker.id)
    if (!isLatest()) return
    const opened = engine.open(chatId, speaker)
    opened.then(() => markChatOpenPhase(chatId, 'lifecycle')).catch(() => {})
    engine.focus(chatId)
    await engine.loadCursor(chatId)
    if (!isLatest()) return
    markChatOpenPhase(chatId, 'cursor')
    takeSnapshot(chatId, visit)
    engine.subscribe(chatId)
    markChatOpenPhase(chatId, 'subscribe')
    await engine.loadMembers(chatId)
    if (isLatest()) markChatOpenPhase(chatId, 'members')
    await opened
    engine
      .runHousekeeping(chatId, speaker.id)
      .catch((error: unknown) => console.warn(`[ChatStore] Chat ${chatId} is not tidy:`, error))
  }

  function takeSnapshot(chatId: string, visit: number): void {
    if (visits.current(chatId) !== visit || visits.snapshotReady(chatId)) return
    visits.takeSnapshot(chatId, marks.markFor(chatId), visit)
    windows.get(chatId)?.aimAtUnread()
  }

  /** Opens a chat that is shown beside the open chat, without making it the open one. */
  async function openChatPassive(chatId: string): Promise<void> {
    if (!lastSpeaker || (windows.get(chatId) && visits.snapshotReady(chatId))) return
    const visit = (windows.get(chatId) && visits.current(chatId)) || visits.begin(chatId)
    windows.add(chatId)
    const [engine, bound] = await Promise.all([loadEngine(), getAvatarForChat(chatId)])
    // The engine serves one identity at a time, which must remain that of the open chat.
    await engine.ready(lastSpeaker.id)
    const speaker = bound ?? lastSpeaker
    await Promise.all([
      engine.open(chatId, speaker),
      engine.loadCursor(chatId).then(() => takeSnapshot(chatId, visit)),
    ])
    await engine.runHousekeeping(chatId, speaker.id)
  }

  /**
   * Opens a chat in the main pane. Rejects with a `RefusedError` if the chat is not on this device. Other failures are reported through the opening status.
   */
  async function connectToChat(
    avatarId: string,
    chatId: string,
    avatarName: string,
    { restart = false }: { restart?: boolean } = {},
  ): Promise<void> {
    if (running?.chatId === chatId && !restart) return running.opening
    const opening = open({ id: avatarId, name: avatarName }, chatId, restart)
    const own = (running = { chatId, opening })
    await opening.finally(() => {
      if (running === own) running = undefined
    })
  }

  /** Like `connectToChat`, but does nothing if the chat is already open. */
  async function selectChat(chatId: string, avatarId?: string, avatarName = ''): Promise<void> {
    const { status, chatId: triedChat } = state.openingStatus.getChatOpenStatus()
    const hasFailed = status === 'error' && triedChat === chatId
    if (latestChatId === chatId && currentChat.value?.id === chatId && !hasFailed) return
    const speaker = avatarId ? { id: avatarId, name: avatarName } : currentIdentity()
    if (speaker) await open(speaker, chatId)
  }

  /** Starts a new visit of a chat on screen, so that the messages unread right now count as new. */
  function reopenChat(chatId: string): void {
    if (!windows.get(chatId)) return
    visits.takeSnapshot(chatId, marks.markFor(chatId), visits.begin(chatId))
  }

  /** Updates the open chat from a new chat list. */
  function refresh(rows: readonly ChatRow[]): void {
    const open = currentChat.value
    const row = open && openChatRow(rows, open.id)
    if (row && openChatChanged(open, row)) currentChat.value = toOpenChat(open.id, row, open.name)
  }

  /** Closes the chat if it is the open one, and stops its opening if that is still running. */
  function closeChat(chatId: string): void {
    if (currentChat.value?.id !== chatId) return
    if (!running || running.chatId === chatId) generation++
    if (running?.chatId === chatId) running = undefined
    // No read position is sent, because the chat's keys may be erased already.
    currentChat.value = null
  }

  return {
    currentChat,
    sendReadPosition,
    refresh,
    closeChat,
    connectToChat,
    selectChat,
    openChatPassive,
    reopenChat,
  }
}

const failureOf = (chatId: string, { id: avatarId }: Speaker, error: unknown) => ({
  status: 'error' as const,
  chatId,
  avatarId,
  error: errorMessageOf(error) ?? 'Ошибка подключения',
})
