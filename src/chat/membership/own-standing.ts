import { DEFAULT_MEMBER_ROLE } from '@/protocol/trust/roles'
import { mayPublishDurable, resolveInviteRight } from '@/protocol/trust/rules'

/** The user's position in a chat, and the rights that follow from it. */
export interface OwnStanding {
  /** A "reader" has no seat: they read a public channel, or their join is still pending. */
  kind: 'member' | 'reader' | 'left' | 'removed'
  /** True only while the creator is still in the chat. */
  isCreator: boolean
  mayPost: boolean
  mayInvite: boolean
  /** Whether the user may rotate the chat key. Removing a member needs this right too. */
  mayRotate: boolean
}

export interface StandingFacts {
  form: string | undefined
  isPublic: boolean
  /** Whether the chat is in the trash on this device. It stays there for some seconds after the user has rejoined. */
  isLeft: boolean
  myDid: string | undefined
  creatorDid: string | undefined
  seat:
    | {
        isActive: boolean
        roles?: readonly string[]
        leftReason?: string | undefined
        hotPublicKey?: string | undefined
        awaitedSince?: Date | undefined
      }
    | undefined
  /**
   * Whether the user has joined, but waits to be let in, because they lack the members' key or had left before. It
   * gives no rights, so only the screens need to know it.
   */
  isKeyless?: boolean
  /** Whether the members refuse the link by which the user has joined. */
  isShutOut?: boolean
}

const NO_RIGHTS = { isCreator: false, mayPost: false, mayInvite: false, mayRotate: false }

/** Decides the user's standing in a chat. The screens and the engine's checks both use this rule. */
export function ownStanding(facts: StandingFacts): OwnStanding {
  const { form, isPublic, isLeft, myDid, creatorDid, seat, isKeyless, isShutOut } = facts
  const hasActiveSeat = seat?.isActive === true
  // An invite opens the seat of a former member too, but only their own join brings them back.
  const hasJoined = hasActiveSeat && Boolean(seat.hotPublicKey) && !seat.awaitedSince
  if (isLeft && !hasJoined) return { kind: 'left', ...NO_RIGHTS }
  if (!hasActiveSeat && seat?.leftReason === 'removed')
    return { kind: isKeyless ? 'reader' : 'removed', ...NO_RIGHTS }

  const seatRoles = seat?.roles?.length ? seat.roles : [DEFAULT_MEMBER_ROLE]
  // Outside channels, a newcomer may write before the seat opens. The members may never accept a former member,
  // or somebody without their key or with an outdated link, and then nobody would get the messages.
  const mayPost =
    form === 'channel'
      ? mayPublishDurable(form, { senderDid: myDid, creatorDid, hasActiveSeat, seatRoles })
      : hasActiveSeat || !(seat?.leftReason || isKeyless || isShutOut)
  const isCreator = Boolean(myDid) && myDid === creatorDid
  // Only a channel's authors may reserve a seat there. A former one keeps a role that may invite to a group.
  const mayShareKeys = hasActiveSeat && mayPost && resolveInviteRight(seatRoles).allowed
  return {
    kind: hasActiveSeat ? 'member' : 'reader',
    isCreator,
    mayPost,
    // A direct chat has one free seat, to which its creator brings the other person.
    mayInvite: form === 'direct' ? isCreator && hasActiveSeat : isPublic || mayShareKeys,
    mayRotate: !isPublic && hasActiveSeat && mayPost,
  }
}
