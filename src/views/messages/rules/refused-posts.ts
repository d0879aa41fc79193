import type { OwnStanding } from '@/stores/chat/use-own-standing'

/**
 * Whether a channel refuses what the user has not sent yet, because they are no longer a co-author. It is sent
 * if they become one again.
 */
export const refusesUnsentPosts = ({ kind, mayPost }: OwnStanding): boolean =>
  kind === 'member' && !mayPost

/**
 * Whether the user may delete a message. They can take back their own also while the members refuse it, because
 * it is sent if they may write there again.
 */
export const mayDeleteMessage = (
  standing: OwnStanding,
  { isOwn, isCreator, status }: { isOwn: boolean; isCreator: boolean; status: string | undefined },
): boolean =>
  standing.mayPost ? isOwn || isCreator : isOwn && status === 'pending' && standing.kind !== 'left'
