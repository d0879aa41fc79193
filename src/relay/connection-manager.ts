/*
 * Ties a pool router to the life of the page: it opens the connections at start-up and afterwards
 * turns browser and native app events into calls on the router. Start-up initializes the router,
 * adds the page listeners, connects, and finally subscribes to app state. Visible, online and
 * resume events all end in `ensureConnected`, while the app state also sets the ping interval.
 * `destroy` undoes this, after which `initialize` can run again. The page shares one manager,
 * created on first use.
 */
import { shallowRef } from 'vue'
import { nativePlatform, type NativePlatform } from '@/platform/native/native-platform'
import { getPoolRouter, type PoolRouter } from './router'
import { FOREGROUND_PING_MS } from './router-state'

const BACKGROUND_PING_MS = 60_000

/** The event sources that signal that reconnecting may now succeed. */
export interface ConnectionManagerDeps {
  document: Pick<Document, 'visibilityState' | 'addEventListener' | 'removeEventListener'>
  window: Pick<Window, 'addEventListener' | 'removeEventListener'>
  platform: Pick<NativePlatform, 'initialize' | 'onAppStateChange'>
}

/**
 * Being a function, this reads the page's globals when a manager is constructed rather than when
 * the module loads.
 */
const pageDeps = (): ConnectionManagerDeps => ({ document, window, platform: nativePlatform })

/**
 * Connects all pools at start-up, and reconnects when the tab becomes visible, the network returns
 * or the app resumes.
 */
export class ConnectionManager {
  /**
   * Refs behind the getters let Vue track both flags; `#isBackground` is a plain field, so changes
   * to it trigger no updates.
   */
  readonly #initialized = shallowRef(false)
  readonly #connecting = shallowRef(false)
  #isBackground = false
  /**
   * Set only while a start is running, so that concurrent `initialize` calls share it.
   */
  #initialization: Promise<void> | undefined
  /**
   * Does nothing until start-up has subscribed to app state, so `destroy` may be called earlier.
   */
  #stopAppState = (): void => {}

  constructor(
    private readonly router: PoolRouter = getPoolRouter(),
    private readonly deps: ConnectionManagerDeps = pageDeps(),
  ) {}

  get isInitialized(): boolean {
    return this.#initialized.value
  }

  /** Whether the initial connection to all pools is in progress. */
  get isConnecting(): boolean {
    return this.#connecting.value
  }

  get isBackground(): boolean {
    return this.#isBackground
  }

  getPoolRouter = (): PoolRouter => this.router

  async initialize(): Promise<void> {
    if (this.isInitialized) return
    if (this.#initialization)
      console.log('[ConnectionManager] Initialization in progress, waiting...')
    // Clearing the promise in `finally` means that a start that rejected can be tried again by the
    // next call.
    this.#initialization ??= this.#start().finally(() => (this.#initialization = undefined))
    await this.#initialization
  }

  /** Checks the open connections, and reconnects the others without waiting. */
  ensureConnected = (): void => this.router.networkMayBeBack()

  destroy(): void {
    const { document, window } = this.deps
    document.removeEventListener('visibilitychange', this.#onVisibility)
    window.removeEventListener('online', this.#onOnline)
    window.removeEventListener('offline', this.#onOffline)
    this.#stopAppState()
    this.router.disconnectAll()
    this.#initialized.value = false
  }

  async #start(): Promise<void> {
    console.log('[ConnectionManager] Initializing...')
    await this.router.initialize()
    const { document, window, platform } = this.deps
    // Listen before connecting: without a network that takes long, and these events end the wait as
    // soon as the network is back.
    document.addEventListener('visibilitychange', this.#onVisibility)
    window.addEventListener('online', this.#onOnline)
    window.addEventListener('offline', this.#onOffline)
    // A failed connection does not reject here, so the manager still becomes initialized with no
    // relay in reach, and later events can reconnect.
    await this.#connect()
    await platform.initialize()
    this.#stopAppState = platform.onAppStateChange(this.#onAppState)
    this.#initialized.value = true
    console.log('[ConnectionManager] Initialization complete')
  }

  /**
   * Logs a connection error instead of passing it on. With no pools it returns before
   * `isConnecting` is ever set.
   */
  async #connect(): Promise<void> {
    const count = this.router.getPools().length
    if (!count) return console.log('[ConnectionManager] No pools configured, skipping connection')
    console.log(`[ConnectionManager] Connecting to ${count} pool(s)...`)
    this.#connecting.value = true
    try {
      await this.router.connectAll()
      console.log('[ConnectionManager] Connected to all pools')
    } catch (error) {
      console.error('[ConnectionManager] Failed to connect:', error)
    } finally {
      // Runs after failure as well, so `isConnecting` cannot stay true.
      this.#connecting.value = false
    }
  }

  /**
   * The handlers are arrow functions in fields: they keep `this` when the page calls them, and
   * each is a single function object, which `removeEventListener` needs to find it again.
   */
  readonly #onVisibility = (): void => {
    if (this.deps.document.visibilityState !== 'visible') return
    console.log('[ConnectionManager] App became visible, checking connection...')
    this.ensureConnected()
  }

  readonly #onOnline = (): void => {
    console.log('[ConnectionManager] Network online, reconnecting...')
    this.ensureConnected()
  }

  readonly #onOffline = (): void => {
    console.log('[ConnectionManager] Network offline')
    this.router.networkIsGone()
  }

  /**
   * Going to the background only slows the pings to one a minute. Returning restores the
   * foreground interval and also checks the connections.
   */
  readonly #onAppState = (isActive: boolean): void => {
    this.#isBackground = !isActive
    console.log(
      isActive
        ? '[ConnectionManager] App returned to foreground'
        : '[ConnectionManager] App went to background',
    )
    this.router.setPingInterval(isActive ? FOREGROUND_PING_MS : BACKGROUND_PING_MS)
    if (isActive) this.ensureConnected()
  }
}

let pageManager: ConnectionManager | undefined

export const getConnectionManager = (): ConnectionManager =>
  (pageManager ??= new ConnectionManager())
