import {
  type CardCheck,
  cardFromLink,
  type PeerCard,
  verifyParticipantCard,
} from '@/protocol/contact/cards'

/** What a shared link leads to, and how to follow it. */
export interface LandingLink {
  /** The chat or the person that the link names. Not verified for a chat. */
  name?: string
  /** Only a password reveals the chat's name. */
  isLocked?: boolean
  /** Whether the chat is not encrypted. */
  isPublic?: boolean
  /** The inviter's DID. */
  inviter?: string
  /** The same link for the native app. */
  appUrl: string
  /** The same link inside this page. */
  route: string
}

/**
 * Reads an invite's URL, given as path, query and fragment. The query is passed on exactly as
 * written: encoding it again would turn the blanks of a pool key into plus signs.
 */
export function readInviteLink(path: string): LandingLink | undefined {
  const invite = /^\/invite\/([^#]+)/.exec(path)?.[1]
  if (!invite) return undefined
  const query = new URLSearchParams(invite.replace(/^[^?]*/, ''))
  const name = query.get('name')
  const inviter = query.get('by')
  return {
    appUrl: `kiv://join/${invite}`,
    route: `/join/${invite}`,
    ...(name ? { name } : query.get('enc') && { isLocked: true }),
    ...(inviter && { inviter }),
    ...(query.get('encMode') === 'none' && { isPublic: true }),
  }
}

/** Reads a "write me" link. Returns the reason if its card is not valid. */
export async function readWriteMeLink(fragment: string): Promise<LandingLink | CardProblem> {
  const card = await readCard(fragment)
  if (typeof card === 'string') return card
  const name = card.name || shortInviter(card.did)
  return { name, inviter: card.did, appUrl: `kiv://me${fragment}`, route: `/me/write${fragment}` }
}

type CardProblem = 'not_a_card' | Extract<CardCheck, { ok: false }>['reason']

/** Reads and verifies the contact card in a link's fragment. */
export async function readCard(fragment: string): Promise<PeerCard | CardProblem> {
  const card = cardFromLink(`${location.origin}/me${fragment}`)
  if (!card) return 'not_a_card'
  try {
    const check = await verifyParticipantCard(card)
    return check.ok ? card : check.reason
  } catch {
    return 'malformed'
  }
}

export const shortInviter = (did: string): string =>
  did.length > 20 ? `${did.slice(0, 12)}…${did.slice(-6)}` : did
