/*
 * Builds the page's chat service and gives the key, storage and relay modules access to chat data
 * through their ports. All of it happens as the module loads, in a fixed order: key accessors and
 * state, then the ports, and last the service, so the ports are set before its constructor runs.
 * The service and the relay ports share one state object, so both see the same presence.
 */
import { avatarKeyCache } from '@/keys/identity/avatar-key-cache'
import { ChatKeyManager } from '@/keys/epochs/chat-key-manager'
import { getEnvelopeEncryption } from '@/keys/envelopes/envelope-encryption'
import { getColdKeyAccess, getHotKeyAccess } from '@/keys/identity/holder'
import { hotKeyPending } from '@/keys/identity/hot-key-pending'
import { getKeyStore } from '@/keys/sealed/key-store'
import { setKeyPorts } from '@/keys/ports'
import { getWebSocketAdapter } from '@/relay/adapter'
import { relayPorts, setRelayPorts } from '@/relay/ports'
import { db } from '@/storage/database'
import { setStoragePorts } from '@/storage/ports'
import { settingOrDefault } from '@/storage/settings/defaults'
import { initChunkManager } from '@/sync/chunking'
import type { ClientKeys } from './context'
import { getSignatureVerifier, mayDeleteAny } from './membership/sources'
import { chatPorts } from './ports'
import { ChatService } from './service'
import type { ChatLifecycleManager } from './start/opening'
import { chatState } from './state'

// The one file here that makes something when it loads.

const keys: ClientKeys = {
  // The getters look their object up at each access, whereas `keyStore` is fetched once, while
  // this literal is evaluated.
  get chatKeys() {
    return ChatKeyManager.getInstance()
  },
  get envelopes() {
    return getEnvelopeEncryption()
  },
  get hotKeys() {
    return getHotKeyAccess()
  },
  get coldKeys() {
    return getColdKeyAccess()
  },
  avatarKeys: avatarKeyCache,
  hotKeyPending,
  keyStore: getKeyStore(),
}

const state = chatState()

setKeyPorts({
  keysAt: (chatId, did, ts) => getSignatureVerifier(db).resolver.keysAt(chatId, did, ts),
})
setStoragePorts({ mayDeleteAny: (chat, did, at) => mayDeleteAny(db, chat, did, at) })
// The spread comes first, so the current relay ports stay, except for the two named after it.
setRelayPorts({
  ...relayPorts(),
  presence: state.presence,
  presenceMode: () => settingOrDefault(chatPorts().identity.settings(), 'presenceMode'),
})

/** The page's own. It is there before the first relay answers. */
export const sharedChatService = new ChatService({
  db,
  adapter: getWebSocketAdapter(),
  state,
  keys,
  chunkManager: initChunkManager({ db }),
})

export const getChatLifecycleManager = (): ChatLifecycleManager => sharedChatService.opening
