/*
 * Keeps avatars' public keys in a map so that callers can read them without awaiting the database.
 * Entries come from a bulk load or from direct writes, and the getters return null for an avatar
 * or key that is not held. Nothing here follows later database changes, so whoever changes a key
 * must also update or remove its entry.
 */
import { hashPublicKey } from '../crypto/did-crypto'
import type { KeyDatabase } from '../rows'

export interface AvatarPublicKeys {
  hotPublicKey: string
  coldPublicKey?: string
  coldPublicKeyHash?: string
}

/** In-memory cache of the public keys of the user's avatars, for synchronous access. */
export class AvatarKeyCache {
  readonly #keys = new Map<string, AvatarPublicKeys>()

  async loadFromDB(db: KeyDatabase, avatarIds: string[]): Promise<void> {
    for (const avatarId of avatarIds) {
      const avatar = await db.avatars.get(avatarId)
      const hotKey = avatar?.currentHotKeyId && (await db.hotKeys.get(avatar.currentHotKeyId))
      // An avatar without a usable hot key is skipped, and an entry it already has stays as it
      // was.
      if (!avatar || !hotKey || !hotKey.publicKey) continue

      const cold = avatar.coldKeyId ? await db.coldKeys.get(avatar.coldKeyId) : undefined
      const coldPublicKey = cold?.publicKey
      // A failed hash only leaves out the hash; both public keys are still cached.
      const hash = coldPublicKey && (await hashPublicKey(coldPublicKey).catch(() => undefined))
      this.set(avatarId, {
        hotPublicKey: hotKey.publicKey,
        ...(coldPublicKey && { coldPublicKey }),
        ...(hash && { coldPublicKeyHash: hash }),
      })
    }
  }

  /**
   * Replaces the whole entry, so a cold key or hash missing from the new value is dropped.
   */
  set(avatarId: string, keys: AvatarPublicKeys): void {
    this.#keys.set(avatarId, keys)
  }

  getHotPublicKey(avatarId: string): string | null {
    return this.#keys.get(avatarId)?.hotPublicKey ?? null
  }

  getColdPublicKey(avatarId: string): string | null {
    return this.#keys.get(avatarId)?.coldPublicKey ?? null
  }

  getColdPublicKeyHash(avatarId: string): string | null {
    return this.#keys.get(avatarId)?.coldPublicKeyHash ?? null
  }

  remove(avatarId: string): void {
    this.#keys.delete(avatarId)
  }

  has(avatarId: string): boolean {
    return this.#keys.has(avatarId)
  }
}

/** The page-wide instance. */
export const avatarKeyCache = new AvatarKeyCache()
