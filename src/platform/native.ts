/** Facts about the native shell that hosts the page. All are false in a browser. */
export interface PlatformFacts {
  /** Whether a mobile or desktop shell hosts the page. */
  readonly isNative: boolean
  readonly isIOS: boolean
  readonly isAndroid: boolean
  readonly isDesktopShell: boolean
  // The remaining flags can be true only in the mobile shell.
  readonly hasNativeFilePicker: boolean
  readonly hasNativeCallBridge: boolean
  readonly hasNativeNotifications: boolean
}

/** The API of the native shell that hosts the page. */
export interface NativePlatform {
  initialize(): Promise<void>
  /**
   * Calls the listener with true when the app enters the foreground, and with false when it leaves.
   */
  onAppStateChange(listener: (isActive: boolean) => void): () => void
  /** The shell's notification API. If absent, browser notifications are used. */
  readonly notifications?: NativeNotifications
}

/** Native notifications, which are shown only while the app is in the background. */
export interface NativeNotifications {
  /** Whether the app is in the foreground. */
  isActive(): boolean
  request(): Promise<boolean>
  showMessage(chatName: string, senderName: string, body: string, chatId: string): Promise<void>
  /** Shows a notification that opens `route` when tapped. */
  showRoute(title: string, body: string, route: string): Promise<void>
}

/** The browser implementation, which never reports foreground or background changes. */
export const nativePlatform: NativePlatform = {
  initialize: async () => {},
  onAppStateChange: () => () => {},
}

export const platformFacts: PlatformFacts = {
  isNative: false,
  isIOS: false,
  isAndroid: false,
  isDesktopShell: false,
  hasNativeFilePicker: false,
  hasNativeCallBridge: false,
  hasNativeNotifications: false,
}
