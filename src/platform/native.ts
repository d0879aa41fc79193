/** What the device around the page is. In a browser, nothing of it holds. */
export interface PlatformFacts {
  /** A shell hosts the page, mobile or desktop. */
  readonly isNative: boolean
  readonly isIOS: boolean
  readonly isAndroid: boolean
  readonly isDesktopShell: boolean
  // Only in the mobile shell:
  readonly hasNativeFilePicker: boolean
  readonly hasNativeCallBridge: boolean
  readonly hasNativeNotifications: boolean
}

/** The native shell around the page, if there is one. */
export interface NativePlatform {
  initialize(): Promise<void>
  /** Called with true when the app comes to the foreground, with false when it leaves. */
  onAppStateChange(listener: (isActive: boolean) => void): () => void
  /** The shell's own notifications. Without them, the browser shows them. */
  readonly notifications?: NativeNotifications
}

/** They show only while the app is in the background. */
export interface NativeNotifications {
  /** The app is in the foreground. */
  isActive(): boolean
  request(): Promise<boolean>
  showMessage(chatName: string, senderName: string, body: string, chatId: string): Promise<void>
  /** A tap opens the route. */
  showRoute(title: string, body: string, route: string): Promise<void>
}

/** A browser's answers: it tells of no foreground and no background. */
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
