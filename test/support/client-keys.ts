/*
 * Builds the key services of a client over one database and one key store, in the order in which
 * they depend on each other. Envelope encryption comes last, as it needs the signer, the chat keys
 * and the membership sources.
 */
import type { ClientKeys } from '@/chat/chat-context'
import { MembershipSources } from '@/chat/membership/membership-sources'
import { AvatarKeyCache } from '@/keys/identity/avatar-key-cache'
import { ChatKeyManager } from '@/keys/epochs/chat-key-manager'
import { EnvelopeEncryptionService } from '@/keys/envelopes/envelope-encryption'
import { HotKeyPending } from '@/keys/identity/hot-key-pending'
import type { KeyStore } from '@/keys/sealed/key-store'
import { createLocalColdKeySigner } from '@/keys/identity/local-cold-key'
import { createLocalHotKeySigner } from '@/keys/identity/local-hot-key'
import type { ChatDatabase } from '@/storage/database'

/** Creates a separate set of key services for one test client. */
export function createClientKeys(db: ChatDatabase, keyStore: KeyStore): ClientKeys {
  const hotKeys = createLocalHotKeySigner(db, keyStore)
  const chatKeys = new ChatKeyManager(db)
  const hotKeyPending = new HotKeyPending()
  const sources = new MembershipSources(db, chatKeys)
  const envelopes = new EnvelopeEncryptionService(chatKeys, hotKeys, {
    pending: hotKeyPending,
    // Looks up the resolver at each call and keeps it as the receiver of `keysAt`, which passing
    // the bare method would lose.
    keysAt: (...sender) => sources.verifier.resolver.keysAt(...sender),
  })
  // `envelopes` was built with these same instances, so replacing a field of the result does not
  // change what it was given.
  return {
    hotKeys,
    chatKeys,
    hotKeyPending,
    envelopes,
    sources,
    keyStore,
    coldKeys: createLocalColdKeySigner(db, keyStore),
    avatarKeys: new AvatarKeyCache(),
  }
}
