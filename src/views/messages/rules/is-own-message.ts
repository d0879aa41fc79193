import type { TimelineProps } from '../component-types'

/** Whether the user sent a message. Its sender is their local avatar id or their DID. */
export const isOwnMessage = (
  { senderAvatarId }: { senderAvatarId: string },
  { currentUserId, currentUserDid }: Pick<TimelineProps, 'currentUserId' | 'currentUserDid'>,
): boolean => Boolean(senderAvatarId) && [currentUserId, currentUserDid].includes(senderAvatarId)
