import type { KeySharingPurpose } from '../../keys/key-sharing'
import { notBuilt } from '../not-built'

export type KeySharingAsker = (purpose: KeySharingPurpose, chatId: string) => Promise<boolean>

/** Whether a chat key may leave for somebody outside the chat; asks the person if they want that. */
export const keySharingConfirmed: (purpose: KeySharingPurpose, chatId: string) => Promise<boolean> =
  notBuilt

export const setKeySharingAsker: (asker: KeySharingAsker) => void = notBuilt
export const resetKeySharingAsker: () => void = notBuilt
