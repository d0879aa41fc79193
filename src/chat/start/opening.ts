/*
 * Opens chats and keeps track of which are open, taking each from its local rows to a finished
 * sync. openChat stores an entry and runs the stages on it in order, and every change of stage
 * goes out through one method to the per-chat status, the screens and, for the focused chat, the
 * shared status. Being open and being focused are separate, so several openings can run while only
 * one drives the progress display. Closing does not interrupt a running stage: it removes the
 * entry, and the opening notices that when the stage returns. Syncs are handed on to SyncRequests.
 */
import type { PoolRouter } from '@/relay/router'
import type { ChatDatabase } from '@/storage/database'
import type { SyncProgress } from '@/sync/context'
import type { ChatOpeningStep, ChatPorts } from '../ports'
import type { ChatState } from '../state'
import { ensureConnection, loadLocalData, type Opening, performSync } from './stages'
import type { ChatSyncProgress, OpeningStage, OpeningStatus } from './status'
import { type HistorySync, type SyncOptions, SyncRequests } from './sync-requests'
import { PresenceWatchList } from './watch-list'

/**
 * The array order is the running order, and each name becomes the entry's status before its
 * function starts. Without the const assertion a name would widen to a plain string and no longer
 * fit OpeningStage.
 */
const STAGES = [
  ['initializing', loadLocalData],
  ['connecting', ensureConnection],
  ['syncing', performSync],
] as const

/**
 * Applies only when the option is left undefined, so an explicit 0 keeps its own meaning.
 */
const STATUS_BAR_AUTO_HIDE_MS = 2000

/** What the person sees of each phase of a sync. */
const SYNC_PHASES: Record<SyncProgress['phase'], Pick<ChatSyncProgress, 'phase' | 'details'>> = {
  announce: { phase: 'membership', details: 'Синхронизация...' },
  request: { phase: 'messages', details: 'Загрузка данных...' },
  complete: { phase: 'complete', details: 'Синхронизация завершена' },
}

/**
 * The identity fields are fixed at opening, while status, error and promise change as the opening
 * proceeds. The object itself also serves as the token of one opening, so it must be mutated, not
 * replaced by a copy.
 */
export interface OpenChatEntry {
  readonly chatId: string
  /** The identity that opened it. */
  readonly avatarId: string
  readonly avatarName: string
  readonly avatarDid: string | null
  readonly openedAt: Date
  status: OpeningStage
  /**
   * Stays null unless the opening failed; then it holds the text shown to the user.
   */
  error: string | null
  /** The opening, running or finished. */
  promise: Promise<void>
}

export interface ChatLifecycleOptions {
  db: ChatDatabase
  poolRouter: PoolRouter
  state: ChatState
  /**
   * A function, asked anew at each use, so ports that are replaced later still take effect.
   */
  ports(): Pick<ChatPorts, 'screens' | 'calls'>
  /** Null until the services have made it. */
  coordinator(): HistorySync | null
  /** How long a finished opening is told of; 0 for ever. */
  statusBarAutoHideMs?: number
}

/** The chats that are open. Each shows its local rows at once, and then what the members know. */
export class ChatLifecycleManager {
  readonly #openChats = new Map<string, OpenChatEntry>()
  readonly #requests: SyncRequests
  readonly #watchList: PresenceWatchList
  #focusedChatId: string | null = null

  constructor(private readonly options: ChatLifecycleOptions) {
    // isOpen can be passed bare because it is an arrow field: it is assigned before this body runs
    // and keeps its own this.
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

  /** All who open a chat share one opening, also a failed one, until the chat is closed. */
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
    // Must come before the call of #open, which runs synchronously up to its first await and looks
    // the entry up in this map. Otherwise the first stage of a chat focused beforehand would not
    // be shown.
    this.#openChats.set(chatId, entry)
    this.#watchList.ownDid = avatarDid ?? ''
    entry.promise = this.#open(entry)
    return entry.promise
  }

  /** Makes it the chat that the status speaks of. */
  focusChat(chatId: string): void {
    // The chat need not be open yet. If it is opened later, its stages show up from the first one
    // on.
    this.#focusedChatId = chatId
    const entry = this.#openChats.get(chatId)
    // A chat without an entry reads as idle, with no identity and no error.
    const { status = 'idle', avatarId = null, error = null } = entry ?? {}
    this.#status.setChatOpenStatus({ status, chatId, avatarId, error })
    if (entry && status === 'ready') this.#showDone(entry)
    void this.#askForCall(chatId)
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
    // Running openings find their entries gone after their current stage and end without reporting
    // anything.
    this.#openChats.clear()
    this.#focusedChatId = null
    this.#status.resetChatOpenStatus()
  }

  // ── Syncs, also of chats that are not open ──

  get syncCoordinator(): HistorySync | null {
    return this.#requests.coordinator
  }

  get isSyncReady(): boolean {
    return this.syncCoordinator !== null
  }

  /** Before there is a coordinator, the chat waits for it. */
  requestSync = (chatId: string, options?: SyncOptions): Promise<void> =>
    this.#requests.requestSync(chatId, options)
  /** A few at a time, those that somebody looks at first. */
  requestSyncs = (chatIds: readonly string[]): Promise<void> => this.#requests.requestSyncs(chatIds)
  adoptSyncCoordinator = (): HistorySync | null => this.#requests.adoptSyncCoordinator()
  onSyncCoordinatorReady = (): void => void this.flushPendingSyncs()
  flushPendingSyncs = (): Promise<void> => this.#requests.flushPendingSyncs()
  waitForSyncResponses = (chatId: string, timeoutMs?: number): Promise<void> =>
    this.#requests.waitForSyncResponses(chatId, timeoutMs)
  refreshPresenceWatchList = (): Promise<void> => this.#watchList.refresh()

  // ── One opening ──

  async #open(entry: OpenChatEntry): Promise<void> {
    const { chatId, avatarId, avatarDid } = entry
    const opening: Opening = {
      ...this.options,
      chatId,
      avatarId,
      avatarDid,
      requests: this.#requests,
      // Given as a function because the answer can change during any await of a stage.
      isHeld: () => this.#isHeld(entry),
      show: (phase, progress, details) => {
        // Progress of a chat in the background is dropped, not stored for a later focus.
        if (this.#isShown(entry)) this.#status.setSyncProgress({ phase, progress, details })
      },
    }
    try {
      for (const [stage, run] of STAGES) {
        entry.status = stage
        this.#tell(entry, stage)
        await run(opening)
        // An opening given up here resolves its promise normally, although the chat never became
        // ready.
        if (!this.#isHeld(entry)) return
      }
      entry.status = 'ready'
      this.#tell(entry, 'done')
      this.#showDone(entry)
    } catch (error) {
      // Whoever closed the chat has given this opening up.
      if (!this.#isHeld(entry)) return
      this.#fail(entry, error)
      // Callers hold only the promise, so without this they would take a failed opening for a
      // finished one.
      throw error
    }
  }

  /** A chat that was closed has no entry, or by now another one. */
  #isHeld(entry: OpenChatEntry): boolean {
    // Compares the objects, not the ids. If a chat is closed and reopened while the first opening
    // still waits, the id is present again, but it belongs to the second entry, and the first
    // opening must stop.
    return this.#openChats.get(entry.chatId) === entry
  }

  #isShown(entry: OpenChatEntry): boolean {
    return this.#focusedChatId === entry.chatId && this.#isHeld(entry)
  }

  #fail(entry: OpenChatEntry, failure: unknown): void {
    console.error(`[Lifecycle] openChat failed for ${entry.chatId}:`, failure)
    // Status and error are set before #tell, which reads both from the entry.
    entry.status = 'error'
    entry.error = failure instanceof Error ? failure.message : 'Unknown error'
    this.#tell(entry, 'done')
    if (this.#isShown(entry))
      this.#status.setSyncProgress({ phase: 'idle', progress: 0, details: entry.error })
  }

  /**
   * Expects the entry to be up to date already. The step 'done' only means that the opening has
   * ended; whether it succeeded is told by the status, 'ready' or 'error'.
   */
  #tell(entry: OpenChatEntry, step: ChatOpeningStep): void {
    const { chatId, avatarId, status, error } = entry
    this.#status.setChatSyncStatus(chatId, status, error)
    this.options.ports().screens.noteChatOpeningStep(chatId, step)
    if (this.#isShown(entry)) this.#status.setChatOpenStatus({ status, chatId, avatarId, error })
  }

  /** For a while, unless somebody turns to another chat. */
  #showDone(entry: OpenChatEntry): void {
    if (!this.#isShown(entry)) return
    this.#status.setSyncProgress({ phase: 'complete', progress: 100, details: 'Готово' })
    const { statusBarAutoHideMs = STATUS_BAR_AUTO_HIDE_MS } = this.options
    if (statusBarAutoHideMs <= 0) return
    setTimeout(() => {
      // Checked again because the chat may have been closed, reopened or left during the delay.
      // Clearing the progress then would wipe what another opening is showing.
      if (this.#isShown(entry) && entry.status === 'ready')
        this.#status.setSyncProgress({ phase: 'idle', details: '' })
    }, statusBarAutoHideMs)
  }

  #showSync({ chatId, phase, progress }: SyncProgress): void {
    const entry = this.#openChats.get(chatId)
    if (entry?.status !== 'syncing' || !this.#isShown(entry)) return
    // The sync fills the upper half of the bar: a progress of 40 is shown as 70, and 100 as 100.
    // The cap holds back larger values.
    const shown = Math.min(100, 50 + Math.round(progress / 2))
    this.#status.setSyncProgress({ ...SYNC_PHASES[phase], progress: shown })
  }

  /** A call may be running there. */
  async #askForCall(chatId: string): Promise<void> {
    // focusChat does not await this, so a failure must be caught here or it would become an
    // unhandled rejection.
    try {
      await this.options.ports().calls?.queryCall(chatId)
    } catch (error) {
      console.warn('[Lifecycle] Не удалось спросить про звонок:', error)
    }
  }

  get #status(): OpeningStatus {
    return this.options.state.openingStatus
  }
}
