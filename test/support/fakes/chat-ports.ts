import type { ChatPorts, KnocksPort, ScreensPort } from '@/chat/ports'
import type { SyncHooks } from '@/chat/start/sync-hooks'

/** A UI that shows no chat and translates each key to itself. */
export const NO_SCREENS: ScreensPort = {
  chatsOnScreen: () => [],
  text: (key) => key,
  noteChatOpeningStep() {},
}

/** Adds the required ports that `ports` leaves out: no selected identity, and no screens. */
export const testPorts = (ports: Partial<ChatPorts> = {}): Partial<ChatPorts> => ({
  identity: { current: () => null, settings: () => ({}) },
  screens: NO_SCREENS,
  ...ports,
})

/** Accepts no knock and sends none, except as overridden. */
export const fakeKnocks = (overrides: Partial<KnocksPort>): KnocksPort => ({
  take: async () => null,
  configure() {},
  seal: async () => false,
  ...overrides,
})

/** A history sync that does nothing, except as overridden. */
export const fakeSync = (overrides: Partial<SyncHooks>): SyncHooks => ({
  sessionOf: () => ({ tag: undefined, hasOpenRequest: false, busyReceiving: false }),
  initiateSync: async () => {},
  requestSync: async () => {},
  notifyMembershipChanged() {},
  handleSyncEnvelope: async () => {},
  noteOthersResponse() {},
  cleanupChat() {},
  ...overrides,
})
