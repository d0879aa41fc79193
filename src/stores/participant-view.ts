/*
 * Builds one flat row from a member entry and a separately supplied presence. The DID, name and
 * keys are taken out of the entry and come back under other names, while its remaining fields are
 * copied unchanged.
 */
import type { MemberEntry, PresenceEntry } from '@/client/contract/types'

/** One current or former member of a chat, with their presence. */
export interface ParticipantView extends Omit<
  MemberEntry,
  'did' | 'name' | 'hotPublicKey' | 'coldPublicKey'
> {
  /**
   * Made of the chat id and the DID, so the same person has a different id in each chat.
   */
  id: string
  chatId: string
  avatarDid: string
  /**
   * An empty string if the entry has no name.
   */
  currentName: string
  currentKeys: Pick<MemberEntry, 'hotPublicKey' | 'coldPublicKey'>
  presence: PresenceEntry['state']
  lastSeen: Date | undefined
  isActive: boolean
  isVerified: boolean
  verificationFailures: number
  introductionCount: number
  /** The member's hot keys, oldest first. */
  introductionHistory?: readonly { timestamp: Date; hotPublicKey: string }[]
}

export type Presence = Pick<ParticipantView, 'presence' | 'lastSeen'>

export const participantView = (
  chatId: string,
  { did, name = '', hotPublicKey, coldPublicKey, ...entry }: MemberEntry,
  presence: Presence,
  isActive: boolean,
): ParticipantView => ({
  ...entry,
  ...presence,
  id: `participant-${chatId}-${did}`,
  chatId,
  avatarDid: did,
  currentName: name,
  currentKeys: { hotPublicKey, coldPublicKey },
  isActive,
  isVerified: false,
  verificationFailures: 0,
  introductionCount: 1,
})
