import { type KeySharingPurpose, mustAskBeforeKeySharing } from '@/keys/epochs/key-sharing'

export type KeySharingAsker = (purpose: KeySharingPurpose, chatId: string) => Promise<boolean>

let askPerson: KeySharingAsker | undefined

/** The page's question to the person. */
export function setKeySharingAsker(asker: KeySharingAsker): void {
  askPerson = asker
}

export function resetKeySharingAsker(): void {
  askPerson = undefined
}

/** Whether a chat key may leave for somebody outside the chat; asks the person if they want that. */
export async function keySharingConfirmed(
  purpose: KeySharingPurpose,
  chatId: string,
): Promise<boolean> {
  if (!mustAskBeforeKeySharing()) return true
  if (askPerson) return askPerson(purpose, chatId)
  console.warn(
    `[keySharing] Выдача ключа (${purpose}) отклонена: человек просил спрашивать, а экран вопроса не подключён`,
  )
  return false
}
