/** The native shell around the page, if there is one. */
export interface NativePlatform {
  initialize(): Promise<void>
  /** Called with true when the app comes to the foreground, with false when it leaves. */
  onAppStateChange(listener: (isActive: boolean) => void): () => void
}

/** A browser's answers: it tells of no foreground and no background. */
export const nativePlatform: NativePlatform = {
  initialize: async () => {},
  onAppStateChange: () => () => {},
}
