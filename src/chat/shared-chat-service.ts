import { avatarKeyCache } from '@/keys/identity/avatar-key-cache'
import { ChatKeyManager } from '@/keys/epochs/chat-key-manager'
import { getEnvelopeEncryption } from '@/keys/envelopes/envelope-encryption'
import { getColdKeyAccess, getHotKeyAccess } from '@/keys/identity/key-source'
import { hotKeyPending } from '@/keys/identity/hot-key-pending'
import { getKeyStore } from '@/keys/sealed/key-store'
import { getWebSocketAdapter } from '@/relay/adapter'
import { db } from '@/storage/database'
import type { ClientKeys } from './chat-context'
import { ChatService } from './chat-service'
import type { ChatLifecycleManager } from './start/chat-lifecycle-manager'
import { chatState } from './chat-state'
import { MembershipSources } from './membership/membership-sources'

// Importing this file creates the page's chat service. No other file in this folder does that on
// import.

const keys: ClientKeys = {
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
  sources: new MembershipSources(db, ChatKeyManager.getInstance()),
}

/** The page's chat service. Created on import, so that it exists before any relay responds. */
export const sharedChatService = new ChatService({
  db,
  adapter: getWebSocketAdapter(),
  state: chatState(),
  keys,
})

export const getChatLifecycleManager = (): ChatLifecycleManager => sharedChatService.opening
