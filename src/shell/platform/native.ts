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
