import type { AcceptedKnock, KnocksPort, MailboxRules } from '@/chat/ports'
import { separatePorts } from '@/chat/ports'
import type { KeyStore } from '@/keys/sealed/key-store'
import { sealedPool } from '@/keys/sealed/sealed-keys'
import {
  computeMailboxChatId,
  computeVaultPoolId,
  computeVaultSlug,
  generateVaultKeyPair,
  type VaultKeyPair,
} from '@/protocol/crypto/vault-keys'
import type { ChatDatabase } from '@/storage/database'

/** A mailbox that takes every knock at its door, opened or not. */
export class TestMailbox {
  rules: MailboxRules | null = null
  readonly answered: string[] = []
  readonly chatId: string
  readonly poolId: string

  private constructor(readonly keys: VaultKeyPair) {
    this.chatId = computeMailboxChatId(keys.publicKey)
    this.poolId = computeVaultPoolId(keys.publicKey)
  }

  static async make(): Promise<TestMailbox> {
    return new TestMailbox(await generateVaultKeyPair())
  }

  /** Stores the pool, as an earlier run of the page would have. */
  async store(db: ChatDatabase, keyStore: KeyStore, serverUrl = ''): Promise<void> {
    const { publicKey, privateKey } = this.keys
    const pool = {
      id: this.poolId,
      slug: computeVaultSlug(publicKey),
      name: 'Vault',
      type: 'vault',
      serverUrl,
      poolKey: '',
      vaultPublicKey: publicKey,
      vaultPrivateKey: privateKey,
      createdAt: new Date(),
    } as const
    await db.pools.put(await sealedPool(pool, db, keyStore))
  }

  port(db: () => ChatDatabase): KnocksPort {
    return {
      ...separatePorts({}).knocks,
      ensureMailboxPool: async () => (await db().pools.get(this.poolId)) ?? null,
      configure: (rules) => {
        this.rules = rules
        return rules ? this.chatId : ''
      },
      take: async ({ id, c }): Promise<AcceptedKnock | null> =>
        this.rules && c === this.chatId ? { id, senderDid: 'did:stranger', kind: 'hello' } : null,
      answer: async (knockId) => void this.answered.push(knockId),
    }
  }
}
