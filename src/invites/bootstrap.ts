import { isNonEmptyString } from '@/base/values'
import type { ChatContext } from '@/chat/chat-context'
import { BOOTSTRAP_ENVELOPE_MAX_CHARS, ingestBootstrapEnvelopes } from '@/chat/membership/assembly'
import { storedEventOf } from '@/chat/membership/membership-storage'
import { isRecord } from '@/protocol/encoding'
import { decodePayload } from '@/protocol/events/envelope'

/**
 * A chat's first events, so that a newcomer can verify and open the chat before syncing with its
 * members.
 */
export interface InviteBootstrap {
  /** The genesis envelope as a JSON string. */
  g: string
  /** The envelope of the creator's newest join event. */
  j: string
}

const ENCODED_BOOTSTRAP_MAX_CHARS = 768 * 1024

/** Returns the chat's first events, or undefined if one is missing or too large for an invite. */
export async function collectBootstrap(
  { db, keys, membership }: Pick<ChatContext, 'db' | 'keys' | 'membership'>,
  chatId: string,
): Promise<InviteBootstrap | undefined> {
  try {
    const creatorDid = (await membership.getGenesisFacts(chatId))?.creatorDid
    const events = creatorDid ? await db.eventsOfTypes(chatId, ['G', 'J']) : []
    const genesis = events.find(({ envelopeType }) => envelopeType === 'G')
    if (!genesis) return undefined
    const joins = events.filter(({ envelopeType }) => envelopeType === 'J')
    for (const { envelope } of joins.sort((a, b) => b.timestamp - a.timestamp)) {
      if ((await storedEventOf(chatId, envelope, keys.chatKeys))?.S !== creatorDid) continue
      return readBootstrap({ g: genesis.envelope, j: envelope })
    }
  } catch (error) {
    console.warn("[InvSvc] The chat's first events could not be read:", error)
  }
  return undefined
}

/** Decodes the bootstrap in a link's query. */
export function parseBootstrap(text: string | undefined): InviteBootstrap | undefined {
  if (!text) return undefined
  if (text.length > ENCODED_BOOTSTRAP_MAX_CHARS) {
    console.warn(`[InvSvc] Bootstrap dropped: ${text.length} characters`)
    return undefined
  }
  try {
    return readBootstrap(decodePayload(text))
  } catch {
    return undefined
  }
}

/** Returns the value if it is a bootstrap of acceptable size. Its envelopes are not verified yet. */
export function readBootstrap(value: unknown): InviteBootstrap | undefined {
  if (!isRecord(value)) return undefined
  const { g, j } = value
  if (!isNonEmptyString(g) || !isNonEmptyString(j)) return undefined
  if (Math.max(g.length, j.length) <= BOOTSTRAP_ENVELOPE_MAX_CHARS) return { g, j }
  console.warn('[InvSvc] Bootstrap dropped: an envelope is too large')
  return undefined
}

/** Verifies and stores the chat's first events. Without them, history sync delivers them later. */
export async function ingestBootstrap(
  context: ChatContext,
  chatId: string,
  { g, j }: InviteBootstrap,
): Promise<void> {
  try {
    const taken = await ingestBootstrapEnvelopes(context, chatId, [
      { type: 'G', envelope: g },
      { type: 'J', envelope: j },
    ])
    console.log(`[InvSvc] Bootstrap events taken: ${taken}`)
  } catch (error) {
    console.warn('[InvSvc] The bootstrap was not taken:', error)
  }
}
