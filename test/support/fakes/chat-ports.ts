import type { ChatService } from '@/chat/chat-service'
import type { ChatPorts, IdentityPort, KnocksPort, OwnIdentity, ScreensPort } from '@/chat/ports'
import { Listeners } from '@/base/listeners'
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
  identity: Object.assign(new SelectedIdentity(selected), identity),
  screens: NO_SCREENS,
  ...ports,
})

/** The identity selected on screen. */
export class SelectedIdentity implements IdentityPort {
  readonly #switched = new Listeners('[SelectedIdentity] A listener failed:')
  current: () => OwnIdentity | null

  constructor(selected: OwnIdentity | null) {
    this.current = () => selected
  }

  settings = (): Record<string, unknown> | null => ({})
  onChanged = (listener: () => void): (() => void) => this.#switched.add(listener)

  select(identity: OwnIdentity): void {
    this.current = () => identity
    this.#switched.emit()
  }
}

/** Selects an identity on screen, and starts the services for it. */
export async function switchIdentity(service: ChatService, identity: OwnIdentity): Promise<void> {
  const port = service.ports.identity
  if (!(port instanceof SelectedIdentity)) throw new Error('The identity port is not testPorts()')
  port.select(identity)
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
  noteUnreadable() {},
  cleanupChat() {},
  ...overrides,
})
