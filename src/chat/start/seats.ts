import type { ChatContext } from '../context'

type SeatsContext = Pick<
  ChatContext,
  'db' | 'state' | 'permissions' | 'currentAvatarId' | 'settleKeyRotationLater'
>

/** Lets the stored seats follow what the page tells of the members. */
export function setupEventStore(context: SeatsContext): void {
  const { db, state, permissions } = context
  const { eventStore, membershipPeriods } = state
  const forget = (chatId: string, did: string): void => {
    permissions.invalidateParticipant(chatId, did)
    membershipPeriods.invalidate(chatId)
  }
  /** A seat that was opened again since then stays open. */
  const close = async (
    chatId: string,
    did: string,
    exit: { leftAt: Date; leftReason: 'left' | 'removed'; removedBy?: string },
  ): Promise<void> => {
    await db.chatIntroductions
      .where({ avatarDid: did })
      .filter((seat) => seat.chatId === chatId && seat.isActive && seat.introducedAt <= exit.leftAt)
      .modify({ isActive: false, ...exit })
    forget(chatId, did)
  }

  if (context.currentAvatarId) eventStore.setActorId(context.currentAvatarId)
  eventStore.onAsync('PARTICIPANT_LEFT', async ({ aggregateId, payload }) => {
    const { participantDid, leftAt = new Date() } = payload
    await close(aggregateId, participantDid, { leftAt, leftReason: 'left' })
  })
  eventStore.onAsync('PARTICIPANT_REMOVED', async ({ aggregateId, payload }) => {
    const { participantDid, removedBy, removedAt: leftAt = new Date() } = payload
    const exit = { leftAt, leftReason: 'removed', ...(removedBy && { removedBy }) } as const
    await close(aggregateId, participantDid, exit)
    context.settleKeyRotationLater(aggregateId)
  })
  eventStore.onAsync('PARTICIPANT_INVITED', async ({ aggregateId, payload }) => {
    forget(aggregateId, payload.participantDid)
    context.settleKeyRotationLater(aggregateId)
  })
}
