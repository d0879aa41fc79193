// The contract between this page and the native shells that host it. A shell provides the global
// `kivShell`, its plugins, and in a desktop shell the globals below. The bridges of single features
// are declared beside their code: files in `src/files/shell/`, the player in `src/media/shell/`,
// calls in `src/calls/native-calls.ts`, the local node in `src/client/node/node-shell.ts` and
// `session/device.ts` beside it.
//
// A link, tap or update event that comes before the page listens for it must be kept and delivered
// to the first listener.

/** The global `kivShell`, through which a native shell offers its plugins. */
export interface ShellBridge {
  readonly platform: 'android' | 'ios' | 'desktop'
  /** Returns undefined if the shell has no plugin of that name. */
  plugin(name: string): object | undefined
  /** Converts a path on the device into a URL that the page can fetch. */
  fileUrl(path: string): string
}

/** Resolves once the listener is registered. */
type PluginListener = Promise<{ remove(): unknown }>

// ── Plugins of every shell ──

/** The plugin "App". */
export interface AppPlugin {
  addListener(
    event: 'appStateChange',
    listener: (state: { isActive: boolean }) => void,
  ): PluginListener
  /** The system has opened the app with an address. */
  addListener(event: 'appUrlOpen', listener: (opened: { url: string }) => void): PluginListener
  /** The app has returned to the foreground. */
  addListener(event: 'resume', listener: () => void): PluginListener
  exitApp(): Promise<void>
}

/** The plugin "Browser", which shows a web page outside the app. */
export interface BrowserPlugin {
  open(options: { url: string }): Promise<void>
}

/** The plugin "Http", which fetches without CORS. It must not follow a redirect to plain http. */
export interface HttpPlugin {
  get(options: {
    url: string
    headers?: Record<string, string>
    connectTimeout?: number
    readTimeout?: number
    responseType?: 'text' | 'json'
  }): Promise<{ status: number; data: unknown }>
}

// ── Plugins of the phone shells ──

/** The plugin "LocalNotifications". */
export interface LocalNotificationsPlugin {
  requestPermissions(): Promise<{ display: string }>
  /** Android shows notifications only on a channel that exists. */
  createChannel(channel: {
    id: string
    name: string
    description: string
    importance: number
  }): Promise<void>
  schedule(options: { notifications: LocalNotification[] }): Promise<unknown>
  addListener(
    event: 'localNotificationActionPerformed',
    listener: (action: { notification: { extra?: unknown } }) => void,
  ): PluginListener
}

export interface LocalNotification {
  id: number
  title: string
  body: string
  channelId: string
  /** Returned unchanged when the user taps the notification. */
  extra: object
}

/** The plugin "Badge": the number on the app's icon. */
export interface BadgePlugin {
  set(options: { count: number }): Promise<void>
  clear(): Promise<void>
}

/** The plugin "Keyboard". */
export interface KeyboardPlugin {
  setStyle(options: { style: 'DARK' | 'LIGHT' }): Promise<void>
}

/** The plugin "KivUpdate", which downloads a package and hands it to the system's installer. */
export interface KivUpdatePlugin {
  addListener(event: 'progress', listener: (progress: { percent: number }) => void): PluginListener
  /** Returns `needsPermission` if the system must first allow installs from this source. */
  install(options: { url: string; version: string }): Promise<{ needsPermission?: boolean }>
}

/** The shell's copy of a file that was picked, or shared into the app. */
export interface SharedFile {
  path: string
  name: string
  mime: string
  size: number
}

/** The plugin "SharedFiles". */
export interface SharedFilesPlugin {
  pick(options: { multiple: boolean; types?: string[] }): Promise<{ files?: SharedFile[] }>
  /** Deletes the copy. */
  release(options: { path: string }): Promise<void>
  /** Returns the files shared since the last call. Each file is returned once. */
  consumePending(): Promise<{ found: boolean; files?: SharedFile[] }>
  addListener(event: 'sharedFilesReceived', listener: () => void): PluginListener
}

// ── Globals of the desktop shell ──

/** The global `remoteConfig`. */
export interface RemoteConfigBridge {
  /** Returns the text of the deployment's configuration, whose address the shell knows. */
  fetch(): Promise<string>
}

/** The global `dock`. */
export interface DockBridge {
  setBadge(count: number): unknown
}

/** The global `shellUpdater`. The shell downloads updates by itself. */
export interface ShellUpdater {
  getAppVersion(): Promise<string>
  onUpdateDownloaded(listener: (version: string) => void): void
  onUpdateFailed?(listener: (reason: string) => void): void
  restartApp(): unknown
}

/** The global `kivPlatform`. */
export interface PlatformFactsBridge {
  /** `translated` is true if the processor translates a build made for another one. */
  facts(): Promise<{ translated: boolean }>
}

/** The global `kivWindow`. */
export interface WindowBridge {
  visible(): Promise<boolean>
  onVisibleChanged(listener: (visible: boolean) => void): () => void
  show(): Promise<boolean>
}
