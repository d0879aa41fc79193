/** What a chat key leaves this device for. */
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
  /** The person has said yes to this very hand-out. */
  confirmed?: boolean
}

/** Hand-outs to somebody outside the chat. */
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

/** Installs what says whether the person must confirm a hand-out. */
export function setKeySharingPolicy(predicate: () => boolean): void {
  mustAsk = predicate
}

export const mustAskBeforeKeySharing = (): boolean => mustAsk()

export function assertKeySharingConfirmed({ purpose, confirmed }: KeySharingOptions): void {
  if (confirmed === true || !KEY_SHARING_CONFIRM_PURPOSES.includes(purpose)) return
  if (mustAskBeforeKeySharing()) throw new KeySharingNotConfirmedError(purpose)
}
