import type { ChatService } from '@/chat/chat-service'
import type { ChatPorts, IdentityPort, KnocksPort, OwnIdentity, ScreensPort } from '@/chat/ports'
import type { SyncHooks } from '@/chat/start/sync-hooks'

/** A UI that shows no chat and translates each key to itself. */
export const NO_SCREENS: ScreensPort = {
  chatsOnScreen: () => [],
  text: (key) => key,
  noteChatOpeningStep() {},
}

export type TestPorts = Partial<Omit<ChatPorts, 'identity'>> & { identity?: Partial<IdentityPort> }

/** Adds the required ports that `ports` leaves out: the selected identity, and no screens. */
export const testPorts = (
  selected: OwnIdentity | null,
  { identity, ...ports }: TestPorts = {},
): Partial<ChatPorts> => ({
  identity: { current: () => selected, settings: () => ({}), ...identity },
  screens: NO_SCREENS,
  ...ports,
})

/** Selects an identity on screen, and starts the services for it. */
export async function switchIdentity(service: ChatService, identity: OwnIdentity): Promise<void> {
  service.ports.identity.current = () => identity
  await service.ensureReady(identity.id)
}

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
