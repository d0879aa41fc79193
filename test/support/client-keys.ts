import type { ClientKeys } from '../../src/chat/context'
import { getSignatureVerifier } from '../../src/chat/membership/sources'
import { AvatarKeyCache } from '../../src/keys/identity/avatar-key-cache'
import { ChatKeyManager } from '../../src/keys/epochs/chat-key-manager'
import { EnvelopeEncryptionService } from '../../src/keys/envelopes/envelope-encryption'
import { HotKeyPending } from '../../src/keys/identity/hot-key-pending'
import type { KeyStore } from '../../src/keys/sealed/key-store'
import { createLocalColdKeySigner } from '../../src/keys/identity/local-cold-key'
import { createLocalHotKeySigner } from '../../src/keys/identity/local-hot-key'
import type { ChatDatabase } from '../../src/storage/database'

/** Everything that works with the keys of one client among several. */
export function keysOf(db: ChatDatabase, keyStore: KeyStore): ClientKeys {
  const hotKeys = createLocalHotKeySigner(db, keyStore)
  const chatKeys = new ChatKeyManager(db)
  const hotKeyPending = new HotKeyPending()
  const envelopes = new EnvelopeEncryptionService(chatKeys, hotKeys, {
    pending: hotKeyPending,
    keysAt: (...sender) => getSignatureVerifier(db).resolver.keysAt(...sender),
  })
  return {
    hotKeys,
    chatKeys,
    hotKeyPending,
    envelopes,
    keyStore,
    coldKeys: createLocalColdKeySigner(db, keyStore),
    avatarKeys: new AvatarKeyCache(),
  }
}
