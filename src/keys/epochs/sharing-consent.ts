import { type KeySharingPurpose, mustAskBeforeKeySharing } from './key-sharing'

export type KeySharingAsker = (purpose: KeySharingPurpose, chatId: string) => Promise<boolean>

let askUser: KeySharingAsker | undefined

/** Sets the callback that asks the user to confirm sharing a chat key. */
export function setKeySharingAsker(asker: KeySharingAsker): void {
  askUser = asker
}

export function resetKeySharingAsker(): void {
  askUser = undefined
}

/**
 * Whether a chat key may be shared outside the chat. Asks the user first if their settings require
 * it.
 */
export async function keySharingConfirmed(
  purpose: KeySharingPurpose,
  chatId: string,
): Promise<boolean> {
  if (!mustAskBeforeKeySharing()) return true
  if (askUser) return askUser(purpose, chatId)
  console.warn(
    `[keySharing] Выдача ключа (${purpose}) отклонена: человек просил спрашивать, а экран вопроса не подключён`,
  )
  return false
}
