import type { ChatContext } from '@/chat/chat-context'
import { untilMembership } from '@/chat/membership/membership-changed'
import { type PeerCard, isPeerCard, verifyParticipantCard } from '@/protocol/contact/cards'
import { getStickerService } from '@/relay/runtime-config'
import type { SeatRow } from '@/storage/schema'
import { cardOfMember, cardOfSeat } from '../direct-knocks'

export const CARD_WAIT_MS = 3000

export interface CardQuery {
  /** The direct chat. If we have left it, its own card of the person may be outdated. */
  chatId: string
  targetDid: string
  /** Looks only in this chat. */
  lookupChatId?: string
  capMs?: number
}

/** Finds a person's contact card in the chats shared with them, waiting briefly for one to arrive. */
export async function waitForCard(
  { db }: Pick<ChatContext, 'db'>,
  { chatId, targetDid, lookupChatId, capMs = CARD_WAIT_MS }: CardQuery,
): Promise<PeerCard | undefined> {
  const configured = await configuredCard(targetDid)
  if (configured) return configured

  const card = await untilMembership(async () => {
    if (lookupChatId) return cardOfMember(db, lookupChatId, targetDid)
    const seats = await db.chatIntroductions.where({ avatarDid: targetDid }).toArray()
    seats.sort((one, other) => Number(other.introducedAt) - Number(one.introducedAt))
    const isCurrent = (seat: SeatRow) => seat.isActive && seat.chatId !== chatId
    // Somebody who has left all shared chats can still be reached with the card from their former seat.
    const others = seats.filter((seat) => !isCurrent(seat))
    for (const seat of [...seats.filter(isCurrent), ...others]) {
      const found = await cardOfSeat(seat)
      if (found) return found
    }
    return null
  }, capMs)
  if (card) return card
  const end = targetDid.slice(-12)
  console.warn(`[DirectChatInvite] No card of …${end} after ${capMs} ms: the invite goes by link`)
  return undefined
}

/** Returns the card of the deployment's sticker service, if that is who is asked for. */
async function configuredCard(did: string): Promise<PeerCard | undefined> {
  const card = getStickerService()
  if (!isPeerCard(card) || card.did !== did) return undefined
  const check = await verifyParticipantCard(card)
  if (check.ok) return card
  console.warn(`[DirectChatInvite] The card of the sticker service is not valid: ${check.reason}`)
  return undefined
}
