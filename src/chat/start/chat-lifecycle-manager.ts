import type { PoolRouter } from '@/relay/router'
import type { ChatDatabase } from '@/storage/database'
import type { SyncProgress } from '@/sync/sync-context'
import type { ChatOpeningStep, ChatPorts } from '../ports'
import type { ChatState } from '../chat-state'
import type { OwnIdentities } from '../own-identities'
import { ensureConnection, loadLocalData, type ChatOpening, performSync } from './opening-stages'
import type { ChatSyncProgress, OpeningStage, OpeningStatus } from './opening-status'
import { type HistorySync, type SyncOptions, SyncRequests } from './sync-requests'
import { PresenceWatchList } from './presence-watch-list'

const STAGES = [
  ['initializing', loadLocalData],
  ['connecting', ensureConnection],
  ['syncing', performSync],
] as const

const STATUS_BAR_AUTO_HIDE_MS = 2000

/** The phase and text shown to the user for each sync phase. */
const SYNC_PHASES: Record<SyncProgress['phase'], Pick<ChatSyncProgress, 'phase' | 'details'>> = {
  announce: { phase: 'membership', details: 'Синхронизация...' },
  request: { phase: 'messages', details: 'Загрузка данных...' },
  // The requests have been sent. Their responses are still to come.
  complete: { phase: 'messages', details: 'Загрузка данных...' },
}

export interface OpenChatEntry {
  readonly chatId: string
  /** The identity that opened the chat. */
  readonly avatarId: string
  readonly avatarName: string
  readonly avatarDid: string | null
  readonly openedAt: Date
  status: OpeningStage
  error: string | null
  /** Settles when the chat has finished opening. */
  promise: Promise<void>
}

export interface ChatLifecycleDeps {
  db: ChatDatabase
  identities: Pick<OwnIdentities, 'current'>
  poolRouter: PoolRouter
  state: ChatState
  ports(): Pick<ChatPorts, 'screens' | 'calls' | 'account'>
  /** Returns null until the services have created the coordinator. */
  coordinator(): HistorySync | null
  /** How long the status bar shows that opening has finished. 0 never hides it. */
  statusBarAutoHideMs?: number
}

/** Tracks the open chats. Opening one shows its local data first, then connects and syncs. */
export class ChatLifecycleManager {
  readonly #openChats = new Map<string, OpenChatEntry>()
  readonly #requests: SyncRequests
  readonly #watchList: PresenceWatchList
  #focusedChatId: string | null = null

  constructor(private readonly options: ChatLifecycleDeps) {
    this.#requests = new SyncRequests({
      ...options,
      isOpen: this.isOpen,
      showProgress: (progress) => this.#showSync(progress),
    })
    this.#watchList = new PresenceWatchList(options)
  }

  get focusedChatId(): string | null {
    return this.#focusedChatId
  }

  get openChatIds(): string[] {
    return [...this.#openChats.keys()]
  }

  isOpen = (chatId: string): boolean => this.#openChats.has(chatId)
  getOpenChat = (chatId: string): OpenChatEntry | undefined => this.#openChats.get(chatId)

  /**
   * Opens a chat. Until it is closed, all callers get the same promise, even if it was rejected.
   */
  openChat(
    chatId: string,
    avatarId: string,
    avatarName: string,
    avatarDid: string | null = null,
  ): Promise<void> {
    const known = this.#openChats.get(chatId)
    if (known) {
      console.log(
        `[Lifecycle] openChat: ${chatId} already open (status: ${known.status}), returning existing promise`,
      )
      return known.promise
    }
    console.log(`[Lifecycle] openChat: ${chatId}, avatar: ${avatarId}`)
    const entry: OpenChatEntry = {
      chatId,
      avatarId,
      avatarName,
      avatarDid,
      openedAt: new Date(),
      status: 'initializing',
      error: null,
      promise: Promise.resolve(),
    }
    this.#openChats.set(chatId, entry)
    entry.promise = this.#open(entry)
    return entry.promise
  }

  /** Makes this the chat that the status bar describes. */
  focusChat(chatId: string): void {
    this.#focusedChatId = chatId
    const entry = this.#openChats.get(chatId)
    const { status = 'idle', avatarId = null, error = null } = entry ?? {}
    this.#status.setChatOpenStatus({ status, chatId, avatarId, error })
    if (entry && status === 'ready') this.#showDone(entry)
    this.#askForCall(chatId)
    console.log(`[Lifecycle] focusChat: ${chatId}`)
  }

  closeChat(chatId: string): void {
    if (!this.#openChats.delete(chatId)) return
    console.log(`[Lifecycle] closeChat: ${chatId}`)
    this.#status.dropChatSyncStatus(chatId)
    if (this.#focusedChatId !== chatId) return
    this.#focusedChatId = null
    this.#status.resetChatOpenStatus()
  }

  cleanup(): void {
    this.#watchList.stop()
    this.#requests.cleanup()
    this.#openChats.clear()
    this.#focusedChatId = null
    this.#status.resetChatOpenStatus()
  }

  // ── Syncing, including chats that are not open ──

  get syncCoordinator(): HistorySync | null {
    return this.#requests.coordinator
  }

  get isSyncReady(): boolean {
    return this.syncCoordinator !== null
  }

  /** Syncs a chat, or queues the request until the coordinator exists. */
  requestSync = (chatId: string, options?: SyncOptions): Promise<void> =>
    this.#requests.requestSync(chatId, options)
  /** Syncs chats a few at a time, open chats first. */
  requestSyncs = (chatIds: readonly string[]): Promise<void> => this.#requests.requestSyncs(chatIds)
  adoptSyncCoordinator = (): HistorySync | null => this.#requests.adoptSyncCoordinator()
  onSyncCoordinatorReady = (): void => void this.flushPendingSyncs()
  flushPendingSyncs = (): Promise<void> => this.#requests.flushPendingSyncs()
  waitForSyncResponses = (chatId: string, timeoutMs?: number): Promise<boolean> =>
    this.#requests.waitForSyncResponses(chatId, timeoutMs)
  /** Shows the other members that the current identity is online, and watches whether they are. */
  showOnline = (): void => this.#watchList.refreshSoon()
  refreshPresenceWatchList = (): Promise<void> => this.#watchList.refresh()

  // ── Opening a chat ──

  async #open(entry: OpenChatEntry): Promise<void> {
    const { chatId } = entry
    const opening: ChatOpening = {
      ...this.options,
      chatId,
      requests: this.#requests,
      isCurrent: () => this.#isCurrent(entry),
      watchInviter: (did) => this.#watchList.watchInviter(chatId, did),
      show: (phase, progress, details) => {
        if (this.#isShown(entry)) this.#status.setSyncProgress({ phase, progress, details })
      },
    }
    try {
      for (const [stage, run] of STAGES) {
        entry.status = stage
        this.#reportStep(entry, stage)
        await run(opening)
        if (!this.#isCurrent(entry)) return
      }
      entry.status = 'ready'
      this.#reportStep(entry, 'done')
      this.#showDone(entry)
    } catch (error) {
      // The chat was closed in the meantime, so the error no longer matters.
      if (!this.#isCurrent(entry)) return
      this.#fail(entry, error)
      throw error
    }
  }

  /** False once the chat has been closed, even if it has since been reopened with a new entry. */
  #isCurrent(entry: OpenChatEntry): boolean {
    return this.#openChats.get(entry.chatId) === entry
  }

  #isShown(entry: OpenChatEntry): boolean {
    return this.#focusedChatId === entry.chatId && this.#isCurrent(entry)
  }

  #fail(entry: OpenChatEntry, failure: unknown): void {
    console.error(`[Lifecycle] openChat failed for ${entry.chatId}:`, failure)
    entry.status = 'error'
    entry.error = failure instanceof Error ? failure.message : 'Unknown error'
    this.#reportStep(entry, 'done')
    if (this.#isShown(entry))
      this.#status.setSyncProgress({ phase: 'idle', progress: 0, details: entry.error })
  }

  #reportStep(entry: OpenChatEntry, step: ChatOpeningStep): void {
    const { chatId, avatarId, status, error } = entry
    this.#status.setChatSyncStatus(chatId, status, error)
    this.options.ports().screens.noteChatOpeningStep(chatId, step)
    if (this.#isShown(entry)) this.#status.setChatOpenStatus({ status, chatId, avatarId, error })
  }

  /** Shows the finished status, and hides it after a delay if the chat is still in focus. */
  #showDone(entry: OpenChatEntry): void {
    if (!this.#isShown(entry)) return
    this.#status.setSyncProgress({ phase: 'complete', progress: 100, details: 'Готово' })
    const { statusBarAutoHideMs = STATUS_BAR_AUTO_HIDE_MS } = this.options
    if (statusBarAutoHideMs <= 0) return
    setTimeout(() => {
      if (this.#isShown(entry) && entry.status === 'ready')
        this.#status.setSyncProgress({ phase: 'idle', details: '' })
    }, statusBarAutoHideMs)
  }

  #showSync({ chatId, phase, progress }: SyncProgress): void {
    const entry = this.#openChats.get(chatId)
    if (entry?.status !== 'syncing' || !this.#isShown(entry)) return
    const shown = Math.min(100, 50 + Math.round(progress / 2))
    this.#status.setSyncProgress({ ...SYNC_PHASES[phase], progress: shown })
  }

  /** Asks the chat's members whether a call is in progress. */
  #askForCall(chatId: string): void {
    this.options.ports().calls?.queryCall(chatId)
  }

  get #status(): OpeningStatus {
    return this.options.state.openingStatus
  }
}
