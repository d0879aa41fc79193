import type { Bytes } from '@/protocol/encoding'
import type { EventContent } from '@/protocol/events/envelope'
import type { ContentSignature } from '@/protocol/crypto/signatures'
import type { DidOwnershipProof, KeyProof, ProtocolEvent, WrappedKeyEntry } from '@/protocol/types'
import type { VaultKeyPair } from '@/protocol/crypto/vault-keys'

/** Who holds the keys: this device, or the key-vault extension. */
export type KeyHolder = 'local' | 'lockhold'

/** Every use of an identity's cold key. Private keys never leave the call that needs them. */
export interface ColdKeyAccess extends Partial<ColdKeyLock> {
  readonly source: KeyHolder
  /** "external": held elsewhere, or the extension is not ready. */
  status(avatarId: string): Promise<'present' | 'external' | 'absent'>
  publicKey(avatarId: string): Promise<string | null>
  proveOwnership(avatarId: string, did: string, hotPublicKey: string): Promise<DidOwnershipProof>
  proveHotKeys(avatarId: string, did: string, hotPublicKeys: string[]): Promise<KeyProof[]>
  deriveVaultKeys(avatarId: string): Promise<VaultKeyPair>
  /** The peer's key as a raw point. */
  deriveSharedSecret(avatarId: string, peerPublicKey: Bytes): Promise<CryptoKey>
  /** For the account file: the private key under the file's key, base64 of IV and ciphertext. */
  sealPrivateKeyWith(avatarId: string, fileKey: CryptoKey, password: string): Promise<string>
}

/** What only a key on this device offers. */
export interface ColdKeyLock {
  /** Whether the store is open; for an identity, whether it also opens that one's cold key. */
  isUnlocked(avatarId?: string): Promise<boolean>
  hasUserPassword(avatarId: string): Promise<boolean>
  unlock(avatarId: string, password: string): Promise<void>
  lock(): Promise<void>
  wipeLocalMaterial(avatarId: string): Promise<void>
  changePassword(avatarId: string, from: string, to: string): Promise<void>
}

/** One message's content as it was wrapped for its readers. */
export interface WrappedContent {
  messageId: string
  entry: WrappedKeyEntry
  contentPayload: string
}

/** Every use of an identity's current hot key. */
export interface HotKeyAccess {
  readonly source: KeyHolder
  status(avatarId: string): Promise<'present' | 'absent'>
  publicKey(avatarId: string): Promise<string | null>
  signMetadata(avatarId: string, event: ProtocolEvent): Promise<string>
  signContent(avatarId: string, content: EventContent): Promise<ContentSignature>
  /** Signs a text as it is, and any other value as its plain JSON. */
  signData(avatarId: string, data: unknown): Promise<string>
  signInviteToken(
    avatarId: string,
    chatId: string,
    inviterDid: string,
    /** Milliseconds. */
    options?: { expiresIn?: number },
  ): Promise<string>
  deriveSharedSecret(
    avatarId: string,
    peerPublicKey: Bytes,
    format: 'raw' | 'spki',
  ): Promise<CryptoKey>
  /** Opens a JSON box {epk, iv, enc}. */
  decryptECIES(avatarId: string, box: string): Promise<string>
  openSealed(avatarId: string, blob: string): Promise<string>
  ecdhHandle(avatarId: string): Promise<CryptoKey>
  /** One text for each item, null where the identity cannot read it. */
  openContent(avatarId: string, did: string, items: WrappedContent[]): Promise<(string | null)[]>
  resealUnder(avatarId: string, from: string, to: string): Promise<void>
  /** Brings the key under the open store's salt, so that one derivation serves both keys. */
  adoptVaultSalt(avatarId: string, password: string): Promise<void>
  sealPrivateKeyWith(avatarId: string, fileKey: CryptoKey, password: string): Promise<string>
  /** Seals the private key to a public one of the identity's own. */
  sealCurrentKeyTo(avatarId: string, recipientPublicKey: string): Promise<string>
  /** Only for keys on this device. */
  wipeLocalMaterial?(avatarId: string): Promise<void>
  /** The same with another of the identity's keys. Only for keys on this device. */
  knownAs?(hotPublicKey: string): HotKeyAccess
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
  constructor(readonly avatarId: string) {
    super(`Холодный ключ аватара ${avatarId} заперт паролем: откройте его, прежде чем подписывать`)
  }
}

export class ColdKeyBackupNotPossibleError extends Error {
  override readonly name = 'ColdKeyBackupNotPossibleError'
  constructor(signer: KeyHolder) {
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
