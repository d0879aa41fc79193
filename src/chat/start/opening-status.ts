import { computed, shallowRef } from 'vue'

/** The stage that opening a chat has reached. */
export type OpeningStage = 'idle' | 'initializing' | 'connecting' | 'syncing' | 'ready' | 'error'

/** The opening status of the focused chat. */
export interface ChatOpenStatus {
  status: OpeningStage
  chatId: string | null
  /** The identity that is opening the chat. */
  avatarId: string | null
  error: string | null
}

export interface ChatSyncProgress {
  phase: 'idle' | 'membership' | 'messages' | 'reactions' | 'complete'
  /** From 0 to 100. */
  progress: number
  details: string
  startedAt: Date | null
}

/** The opening status of one open chat, focused or not. */
export interface ChatSyncStatus {
  chatId: string
  status: OpeningStage
  error: string | null
}

const NO_CHAT: ChatOpenStatus = { status: 'idle', chatId: null, avatarId: null, error: null }
const NO_PROGRESS: ChatSyncProgress = { phase: 'idle', progress: 0, details: '', startedAt: null }

/** Reactive state that screens use to show the progress of opening chats. */
export class OpeningStatus {
  readonly #status = shallowRef(NO_CHAT)
  readonly #progress = shallowRef(NO_PROGRESS)
  readonly #chats = shallowRef<ReadonlyMap<string, ChatSyncStatus>>(new Map())

  getChatOpenStatus = (): ChatOpenStatus => this.#status.value

  setChatOpenStatus = (fields: Partial<ChatOpenStatus>): void => {
    this.#status.value = { ...this.#status.value, ...fields }
  }

  setSyncProgress = (fields: Partial<ChatSyncProgress>): void => {
    this.#progress.value = { ...this.#progress.value, ...fields }
  }

  setChatSyncStatus(chatId: string, status: OpeningStage, error: string | null = null): void {
    this.#chats.value = new Map(this.#chats.value).set(chatId, { chatId, status, error })
  }

  dropChatSyncStatus(chatId: string): void {
    this.#chats.value = new Map([...this.#chats.value].filter(([id]) => id !== chatId))
  }

  resetChatOpenStatus(): void {
    this.#resetFocus()
    this.#chats.value = new Map()
  }

  readonly #isLoading = computed(() => LOADING.has(this.#status.value.status))

  /** The computed values and setters exposed to screens. */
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
    /** Resets the focused chat's status and progress, but not the per-chat statuses. */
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

const messageKeyOf = (stage: OpeningStage, phase: ChatSyncProgress['phase']): string =>
  stage === 'syncing' ? syncPhaseMessageKey(phase) : STAGE_KEYS[stage]

export const syncPhaseMessageKey = (phase: ChatSyncProgress['phase']): string =>
  `chat.sync.phase_${phase}`
