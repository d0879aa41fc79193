import type { Bytes } from '@/protocol/encoding'
import type { EventContent } from '@/protocol/events/envelope'
import type { InviteTokenOptions } from '@/protocol/contact/invites'
import type { ContentSignature } from '@/protocol/crypto/signatures'
import type { DidOwnershipProof, KeyProof, ProtocolEvent, WrappedKeyEntry } from '@/protocol/types'
import type { VaultKeyPair } from '@/protocol/crypto/vault-keys'
import type { DamagedContentError } from '@/protocol/crypto/boxes'

/** Where the private keys are kept: on this device or in the Lockhold extension. */
export type KeySource = 'local' | 'lockhold'

/** All operations that use an avatar's cold key. None of them returns the private key. */
export interface ColdKeyAccess extends Partial<ColdKeyLock> {
  readonly source: KeySource
  /** Returns "external" if the key is kept elsewhere or the extension is not ready. */
  status(avatarId: string): Promise<'present' | 'external' | 'absent'>
  publicKey(avatarId: string): Promise<string | null>
  proveOwnership(avatarId: string, did: string, hotPublicKey: string): Promise<DidOwnershipProof>
  proveHotKeys(avatarId: string, did: string, hotPublicKeys: string[]): Promise<KeyProof[]>
  deriveVaultKeys(avatarId: string): Promise<VaultKeyPair>
  /** Derives an ECDH key. `peerPublicKey` is a raw curve point. */
  deriveSharedSecret(avatarId: string, peerPublicKey: Bytes): Promise<CryptoKey>
  /**
   * Encrypts the private key with an account file's key. Returns base64 of the IV and ciphertext.
   */
  sealPrivateKeyWith(avatarId: string, fileKey: CryptoKey, password: string): Promise<string>
}

/** Password and lock operations, available only for cold keys stored on this device. */
export interface ColdKeyLock {
  /**
   * Whether the key store is unlocked and, if an avatar is given, can decrypt that avatar's cold
   * key.
   */
  isUnlocked(avatarId?: string): Promise<boolean>
  hasUserPassword(avatarId: string): Promise<boolean>
  unlock(avatarId: string, password: string): Promise<void>
  lock(): Promise<void>
  wipeLocalMaterial(avatarId: string): Promise<void>
  changePassword(avatarId: string, from: string, to: string): Promise<void>
}

/** A message's encrypted content, with the message key wrapped for one recipient. */
export interface ContentOpenRequest {
  messageId: string
  entry: WrappedKeyEntry
  contentPayload: string
}

/**
 * A message's plaintext, or null if none of our keys unwraps its message key. If one does and the
 * content still does not decrypt, the error says so.
 */
export type OpenedContent = string | null | DamagedContentError

/** All operations that use an avatar's current hot key. */
export interface HotKeyAccess {
  readonly source: KeySource
  status(avatarId: string): Promise<'present' | 'absent'>
  publicKey(avatarId: string): Promise<string | null>
  signMetadata(avatarId: string, event: ProtocolEvent): Promise<string>
  signContent(avatarId: string, content: EventContent): Promise<ContentSignature>
  /** Signs a string unchanged, and any other value as its `JSON.stringify` output. */
  signData(avatarId: string, data: unknown): Promise<string>
  signInviteToken(
    avatarId: string,
    chatId: string,
    inviterDid: string,
    options?: InviteTokenOptions,
  ): Promise<string>
  deriveSharedSecret(
    avatarId: string,
    peerPublicKey: Bytes,
    format: 'raw' | 'spki',
  ): Promise<CryptoKey>
  /** Decrypts an ECIES box given as the JSON string `{epk, iv, enc}`. */
  decryptECIES(avatarId: string, box: string): Promise<string>
  openSealed(avatarId: string, blob: string): Promise<string>
  ecdhHandle(avatarId: string): Promise<CryptoKey>
  openContent(avatarId: string, did: string, items: ContentOpenRequest[]): Promise<OpenedContent[]>
  resealUnder(avatarId: string, from: string, to: string): Promise<void>
  /**
   * Reseals the hot key with the unlocked store's salt, so that one key derivation unlocks both the
   * cold and the hot key.
   */
  adoptVaultSalt(avatarId: string, password: string): Promise<void>
  sealPrivateKeyWith(avatarId: string, fileKey: CryptoKey, password: string): Promise<string>
  /** Encrypts the current private key to another of the avatar's public keys. */
  sealCurrentKeyTo(avatarId: string, recipientPublicKey: string): Promise<string>
  /** Deletes the avatar's private hot keys. Available only for keys stored on this device. */
  wipeLocalMaterial?(avatarId: string): Promise<void>
  /**
   * Returns an accessor for a specific hot key instead of the current one. Available only for keys
   * stored on this device.
   */
  forPublicKey?(hotPublicKey: string): HotKeyAccess
}

export class ColdKeyUnavailableError extends Error {
  override readonly name = 'ColdKeyUnavailableError'
  constructor(
    readonly state: 'absent' | 'external',
    readonly avatarId: string,
    message: string,
  ) {
    super(message)
  }
}

export class ColdKeyDidMismatchError extends Error {
  override readonly name = 'ColdKeyDidMismatchError'
  constructor(
    readonly avatarId: string,
    readonly claimedDid: string,
    readonly derivedDid: string,
  ) {
    super(
      `Холодный ключ аватара ${avatarId} не выводит заявленный DID: заявлен ${claimedDid}, ключ даёт ${derivedDid}`,
    )
  }
}

export class ColdKeyLockedError extends Error {
  override readonly name = 'ColdKeyLockedError'
  readonly code = 'keys-locked'
  constructor(readonly avatarId: string) {
    super(`Холодный ключ аватара ${avatarId} заперт паролем: откройте его, прежде чем подписывать`)
  }
}

export class ColdKeyBackupNotPossibleError extends Error {
  override readonly name = 'ColdKeyBackupNotPossibleError'
  constructor(signer: KeySource) {
    super(
      `Подписант ${signer} не отдаёт материал ключа: резервная копия делается средствами самого держателя ключа`,
    )
  }
}

export class HotKeyUnavailableError extends Error {
  override readonly name = 'HotKeyUnavailableError'
  constructor(readonly avatarId: string) {
    super(`У аватара ${avatarId} нет горячего ключа: подписать событие нечем`)
  }
}

export class HotKeyLockedError extends Error {
  override readonly name = 'HotKeyLockedError'
  readonly code = 'keys-locked'
  constructor(readonly avatarId: string) {
    super(`Горячий ключ аватара ${avatarId} заперт паролем: откройте хранилище`)
  }
}

export class HotKeyNotInVaultError extends Error {
  override readonly name = 'HotKeyNotInVaultError'
  constructor(operation: string) {
    super(
      `Хранилище не выполняет «${operation}»: ключ из него не выходит, а эта операция требует материал или ручку ключа на стороне страницы`,
    )
  }
}
