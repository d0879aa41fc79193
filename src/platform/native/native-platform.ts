import { logError } from '@/base/errors'
import { Listeners } from '@/base/listeners'
import type { AppPlugin } from './bridge'
import { getShellBridge, shellPlugin } from './plugins'

/** Notifications of a phone's system, which are shown only while the app is in the background. */
export interface NativeNotifications {
  request(): Promise<boolean>
  /** Shows a notification that opens the chat when tapped. */
  showMessage(title: string, body: string, chatId: string): Promise<void>
  /** Shows a notification that opens `route` when tapped. */
  showRoute(title: string, body: string, route: string): Promise<void>
}

/** What a native shell offers the app as a whole. In a browser, all facts are false. */
export class NativePlatform {
  #isActive = true
  #isInitialized = false
  #watching: Promise<void> | undefined
  readonly #stateListeners = new Listeners<[isActive: boolean]>(
    '[NativePlatform] State handler error:',
  )

  /** Whether a phone or desktop shell hosts the page. */
  get isNative(): boolean {
    return getShellBridge() !== undefined
  }
  get isIOS(): boolean {
    return getShellBridge()?.platform === 'ios'
  }
  get isAndroid(): boolean {
    return getShellBridge()?.platform === 'android'
  }
  get isDesktopShell(): boolean {
    return getShellBridge()?.platform === 'desktop'
  }
  get hasNativeFilePicker(): boolean {
    return this.isIOS || this.isAndroid
  }
  get hasNativeCallBridge(): boolean {
    return this.isIOS || this.isAndroid
  }
  get hasNativeNotifications(): boolean {
    return this.isIOS || this.isAndroid
  }

  /** Whether the app is in the foreground, as far as the shell has reported. */
  get isActive(): boolean {
    return this.#isActive
  }

  /** The phone's notifications. Undefined if the shell lacks them, and elsewhere: then the browser's are used. */
  get notifications(): NativeNotifications | undefined {
    const isThere = this.hasNativeNotifications && shellPlugin('LocalNotifications')
    return isThere ? phoneNotifications : undefined
  }

  async initialize(): Promise<void> {
    if (this.#isInitialized || !this.isNative) return
    this.#isInitialized = true
    console.log(`[NativePlatform] Initializing on ${getShellBridge()?.platform}`)
    await this.watchAppState()
    void this.notifications?.request()
  }

  /** Starts following whether the app is in the foreground. Repeated calls do nothing. */
  watchAppState(): Promise<void> {
    const app = shellPlugin<AppPlugin>('App')
    return (this.#watching ??= app ? this.#listenTo(app) : undefined) ?? Promise.resolve()
  }

  /**
   * Calls the listener with true when the app enters the foreground, and with false when it leaves.
   */
  onAppStateChange(listener: (isActive: boolean) => void): () => void {
    void this.watchAppState()
    return this.#stateListeners.add(listener)
  }

  async #listenTo(app: AppPlugin): Promise<void> {
    const onChange = ({ isActive }: { isActive: boolean }): void => {
      console.log(`[NativePlatform] App state → ${isActive ? 'foreground' : 'background'}`)
      this.#isActive = isActive
      this.#stateListeners.emit(isActive)
    }
    await app
      .addListener('appStateChange', onChange)
      .catch(logError('[NativePlatform] App state is not followed:'))
  }
}

export const nativePlatform = new NativePlatform()

const loadNotifications = () => import('./local-notifications')

const phoneNotifications: NativeNotifications = {
  request: async () => (await loadNotifications()).requestNotificationPermissions(),
  async showMessage(title, body, chatId) {
    if (nativePlatform.isActive) return
    const { notificationChatTarget, showLocalNotification } = await loadNotifications()
    await showLocalNotification(title, body, notificationChatTarget(chatId))
  },
  async showRoute(title, body, route) {
    if (nativePlatform.isActive) return
    const { notificationRouteTarget, showLocalNotification } = await loadNotifications()
    await showLocalNotification(title, body, notificationRouteTarget(route))
  },
}
