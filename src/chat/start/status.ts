/*
 * Keeps the reactive state that screens show while chats open: a record for the chat in focus, one
 * for the progress of its sync, and a map with a stage per chat. Setters replace a ref's whole
 * value with a changed copy, and the computed views derive flags and message keys from the refs.
 * The focus and the map are written separately, so a chat's own stage can change while another
 * chat is in focus.
 */
import { computed, shallowRef } from 'vue'

/** How far a chat is on its way to the screen. */
export type OpeningStage = 'idle' | 'initializing' | 'connecting' | 'syncing' | 'ready' | 'error'

/** The chat in focus. */
export interface ChatOpenStatus {
  status: OpeningStage
  chatId: string | null
  /** The identity that opens it. */
  avatarId: string | null
  error: string | null
}

export interface ChatSyncProgress {
  phase: 'idle' | 'membership' | 'messages' | 'reactions' | 'complete'
  /** Percent. */
  progress: number
  details: string
  startedAt: Date | null
}

/** Any chat that is open or being opened. */
export interface ChatSyncStatus {
  chatId: string
  status: OpeningStage
  error: string | null
}

const NO_CHAT: ChatOpenStatus = { status: 'idle', chatId: null, avatarId: null, error: null }
const NO_PROGRESS: ChatSyncProgress = { phase: 'idle', progress: 0, details: '', startedAt: null }

/** What screens show of the opening of chats. */
export class OpeningStatus {
  readonly #status = shallowRef(NO_CHAT)
  readonly #progress = shallowRef(NO_PROGRESS)
  readonly #chats = shallowRef<ReadonlyMap<string, ChatSyncStatus>>(new Map())

  getChatOpenStatus = (): ChatOpenStatus => this.#status.value

  setChatOpenStatus = (fields: Partial<ChatOpenStatus>): void => {
    // Fields that are left out keep their values, so moving on to another stage does not clear an
    // earlier error unless the caller passes it as null.
    this.#status.value = { ...this.#status.value, ...fields }
  }

  setSyncProgress = (fields: Partial<ChatSyncProgress>): void => {
    this.#progress.value = { ...this.#progress.value, ...fields }
  }

  setChatSyncStatus(chatId: string, status: OpeningStage, error: string | null = null): void {
    // A shallow ref notices only a new value, not a change inside the map, hence the copy. Unlike
    // the focus, a new stage without an error clears the earlier one.
    this.#chats.value = new Map(this.#chats.value).set(chatId, { chatId, status, error })
  }

  dropChatSyncStatus(chatId: string): void {
    this.#chats.value = new Map([...this.#chats.value].filter(([id]) => id !== chatId))
  }

  resetChatOpenStatus(): void {
    this.#resetFocus()
    this.#chats.value = new Map()
  }

  /**
   * Must stand before the views, which read this field while they are initialized. LOADING is
   * declared further down, which works because a computed runs its function only when it is first
   * read.
   */
  readonly #isLoading = computed(() => LOADING.has(this.#status.value.status))

  /** What screens read and set. */
  readonly views = {
    state: computed(() => this.#status.value),
    syncStatus: computed(() => this.#progress.value),
    isLoading: this.#isLoading,
    isReady: computed(() => this.#status.value.status === 'ready'),
    hasError: computed(() => this.#status.value.status === 'error'),
    isSyncing: computed(() => this.#status.value.status === 'syncing'),
    showStatusBar: this.#isLoading,
    statusKey: computed(() => messageKeyOf(this.#status.value.status, this.#progress.value.phase)),
    openChatsMap: computed(() => this.#chats.value),
    openChatCount: computed(() => this.#chats.value.size),
    setStatus: this.setChatOpenStatus,
    setProgress: this.setSyncProgress,
    /** Leaves the chats' own stages alone. */
    reset: () => this.#resetFocus(),
  }

  #resetFocus(): void {
    this.#status.value = NO_CHAT
    this.#progress.value = NO_PROGRESS
  }
}

const LOADING: ReadonlySet<OpeningStage> = new Set(['initializing', 'connecting', 'syncing'])

const STAGE_KEYS = {
  idle: '',
  initializing: 'chat.sync.loading',
  connecting: 'chat.sync.connecting',
  ready: 'chat.sync.ready',
  error: 'chat.sync.error',
}

/**
 * While syncing, the phase picks the message: 'membership' gives 'chat.sync.phase_membership'. In
 * the other stages the phase is ignored, so 'error' gives 'chat.sync.error' whatever the progress
 * says.
 */
const messageKeyOf = (stage: OpeningStage, phase: ChatSyncProgress['phase']): string =>
  stage === 'syncing' ? syncPhaseMessageKey(phase) : STAGE_KEYS[stage]

export const syncPhaseMessageKey = (phase: ChatSyncProgress['phase']): string =>
  `chat.sync.phase_${phase}`
