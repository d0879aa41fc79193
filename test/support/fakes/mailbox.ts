/*
 * Derives a mailbox's chat id and pool id from one generated key pair, and answers the mailbox and
 * knock ports from them. The pool is found only once its row is in the database, which `store`
 * takes care of, and knocks are accepted only after `configure` has supplied rules.
 */
import { buildVaultPool } from '@/account/build-vault-pool'
import type { AcceptedKnock, ChatPorts, MailboxRules } from '@/chat/ports'
import type { KeyStore } from '@/keys/sealed/key-store'
import { sealPoolKey } from '@/keys/sealed/sealed-keys'
import {
  computeMailboxChatId,
  computeVaultPoolId,
  generateVaultKeyPair,
  type VaultKeyPair,
} from '@/protocol/crypto/vault-keys'
import type { ChatDatabase } from '@/storage/database'
import { fakeKnocks } from './chat-ports'

/** A fake mailbox that accepts every knock addressed to it without decrypting it. */
export class TestMailbox {
  rules: MailboxRules | null = null
  readonly chatId: string
  readonly poolId: string

  private constructor(readonly keys: VaultKeyPair) {
    this.chatId = computeMailboxChatId(keys.publicKey)
    this.poolId = computeVaultPoolId(keys.publicKey)
  }

  static async make(): Promise<TestMailbox> {
    return new TestMailbox(await generateVaultKeyPair())
  }

  /** Stores the mailbox pool, as an earlier run of the page would have. */
  async store(db: ChatDatabase, keyStore: KeyStore, serverUrl = ''): Promise<void> {
    const pool = buildVaultPool(this.keys, serverUrl)
    await db.pools.put(await sealPoolKey(pool, db, keyStore))
  }

  ports(db: () => ChatDatabase): Pick<ChatPorts, 'mailbox' | 'knocks'> {
    return {
      mailbox: {
        // Calls `db` on each lookup, so `ports` can be built before the database is open. A
        // missing row becomes null, and no pool is created.
        ensureMailboxPool: async () => (await db().pools.get(this.poolId)) ?? null,
        mailboxKey: async () => undefined,
      },
      knocks: fakeKnocks({
        configure: (rules) => void (this.rules = rules),
        // Yields null while `rules` is null, even if `c` matches.
        take: async ({ id, c }): Promise<AcceptedKnock | null> =>
          this.rules && c === this.chatId ? { id, senderDid: 'did:stranger', kind: 'hello' } : null,
      }),
    }
  }
}
