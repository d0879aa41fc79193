/** The reason a chat key is being exported from this device. */
export type KeySharingPurpose =
  | 'invite'
  | 'buddy-link'
  | 'direct-knock'
  | 'sticker-pack'
  | 'own-copy'
  | 'keeper'
  | 'participation'
  | 'chatkey-answer'

export interface KeySharingOptions {
  purpose: KeySharingPurpose
  /** True if the user has approved this particular export. */
  confirmed?: boolean
}

/**
 * Purposes that give the key to someone outside the chat, and so may need the user's confirmation.
 */
export const KEY_SHARING_CONFIRM_PURPOSES: readonly KeySharingPurpose[] = [
  'invite',
  'buddy-link',
  'direct-knock',
  'sticker-pack',
]

export class KeySharingNotConfirmedError extends Error {
  override readonly name = 'KeySharingNotConfirmedError'

  constructor(readonly purpose: KeySharingPurpose) {
    super(`Выдача ключа чата (${purpose}) не подтверждена человеком: настройка askBeforeKeySharing`)
  }
}

let mustAsk = (): boolean => true

/** Sets the callback that decides whether the user must confirm sharing a key. */
export function setKeySharingPolicy(predicate: () => boolean): void {
  mustAsk = predicate
}

export const mustAskBeforeKeySharing = (): boolean => mustAsk()

export function assertKeySharingConfirmed({ purpose, confirmed }: KeySharingOptions): void {
  if (confirmed === true || !KEY_SHARING_CONFIRM_PURPOSES.includes(purpose)) return
  if (mustAskBeforeKeySharing()) throw new KeySharingNotConfirmedError(purpose)
}
