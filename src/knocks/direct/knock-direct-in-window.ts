/*
 * Turns a chat id and a DID into an offer that has been sent. It settles which identity speaks,
 * obtains the person's card, and only then, with consent to share, exports the chat's keys into
 * the offer. If a join is already awaited, the knock is repeated and an outcome after the first
 * sending is just logged; otherwise a refusal is thrown to the caller. A failure on either path
 * skips the closing `noteReturnRequest`.
 */
import { errorMessageOf } from '@/base/errors'
import type { ChatContext } from '@/chat/chat-context'
import type { OwnIdentity } from '@/chat/ports'
import { keySharingConfirmed } from '@/keys/epochs/sharing-consent'
import { ChatKeysMissingError, generateChatKey } from '@/keys/epochs/chat-key-records'
import { KeySharingNotConfirmedError, type KeySharingOptions } from '@/keys/epochs/key-sharing'
import { type PeerCard, verifyParticipantCard } from '@/protocol/contact/cards'
import { participationOf } from '@/sync/participation'
import { KnockRefused } from '../beacon'
import {
  awaitedJoin,
  type DirectKnockParams,
  knockForDirect,
  knockUntilJoined,
} from '../direct-knocks'
import type { KnockSendParams } from '../feed'
import { noteReturnRequest } from '../inbox/return-request'
import { waitForCard } from './wait-for-card'

export class NoMailboxError extends Error {
  override readonly name = 'NoMailboxError'
  readonly code = 'not-found'
}

/**
 * Knocks at a person's mailbox to offer them a direct chat, and resolves with the chat's id once the
 * first knock has gone out. Knocks repeat in the background until the person has joined.
 */
export async function knockDirectInWindow(
  context: ChatContext,
  params: KnockSendParams,
  speaker?: OwnIdentity,
): Promise<string> {
  const { to, chat: chatId } = params
  if (!chatId) throw new Error('A knock needs a direct chat that it can offer')
  // The person must not learn that the current identity belongs to the same user.
  const identity = speaker ?? (await context.identities.seatIdentityOf(chatId))
  if (!identity?.did) throw new Error('No identity is chosen to knock with')
  // A supplied card skips the lookup, so it is matched against `to` and verified here. Without
  // one, the lookup may wait, by default up to 3000 ms, and gives undefined if no card turns up.
  const card = params.card
    ? await checkPeerCard(params.card, to)
    : await waitForCard(context, { chatId, targetDid: to })
  if (!card) throw new NoMailboxError('The person has no private mailbox to knock at')
  console.log('[DirectChatInvite] The card is there, knocking')
  const offer = await directOffer(context, identity, card, { ...params, chat: chatId })

  if (await awaitedJoin(context.db, chatId, identity.did, to)) await knockUntilSent(context, offer)
  else {
    const result = await knockForDirect(context, offer)
    // Any other verdict counts as sent, just as `knockUntilSent` accepts 'unknown'.
    if (result.verdict === 'refused') throw new KnockRefused(result.refusalCode)
  }
  await noteReturnRequest(context.db, chatId, identity.did, to)
  return chatId
}

async function checkPeerCard(card: PeerCard, did: string): Promise<PeerCard> {
  // Verification alone would let a genuine card of another person through, and the chat's keys
  // would then be offered to them.
  if (card.did !== did) throw new Error('The card belongs to somebody else')
  const check = await verifyParticipantCard(card)
  if (!check.ok) throw new Error(`The card is not valid: ${check.reason}`)
  return card
}

async function directOffer(
  { db, keys }: ChatContext,
  { id: avatarId, did: avatarDid, name: avatarName }: OwnIdentity,
  card: PeerCard,
  { chat: chatId, name = '', text: note, ...params }: KnockSendParams & { chat: string },
): Promise<DirectKnockParams> {
  const purpose = 'direct-knock'
  // False counts like an unset flag: both fall through to `keySharingConfirmed`. This stands
  // before the exports, so without consent no key is touched.
  const confirmed = params.confirmed || (await keySharingConfirmed(purpose, chatId))
  if (!confirmed) throw new KeySharingNotConfirmedError(purpose)
  const { encryptionMode: mode, classHint, participation } = (await db.chats.get(chatId)) ?? {}
  const isErased = participationOf(participation) === 'departed'
  const sharing = { purpose, confirmed } as const
  const chatKeys = isErased
    ? await exportKeysOfErased(keys, chatId, sharing)
    : await keys.chatKeys.exportDualKeys(chatId, sharing)
  // The hint only fills in for a mode that is null or undefined. A stored 'none' is kept, and
  // cancels the knock even if the hint says 'enhanced'.
  const encryptionMode = mode ?? classHint?.encryption
  if (encryptionMode !== 'basic' && encryptionMode !== 'enhanced')
    throw new Error('Knock cancelled: a chat of this class cannot be offered')
  const chat = { chatId, chatName: name, ...chatKeys, encryptionMode }
  return { avatarId, avatarDid, avatarName, card, ...chat, note }
}

/**
 * Exports keys for a request to return to a chat whose content key was erased, a week after the
 * user left. A request must carry both keys, so this makes a new content key. It is never used: a
 * member who accepts the request sends the chat's present keys.
 */
async function exportKeysOfErased(
  { chatKeys }: ChatContext['keys'],
  chatId: string,
  sharing: KeySharingOptions,
) {
  const meta = await chatKeys.getCurrentMetaKey(chatId)
  if (!meta) throw new ChatKeysMissingError(chatId, 'The metadata key is missing')
  // Exported below with the version of the metadata key, so that the two go out as a pair.
  const content = await generateChatKey()
  return {
    metaKey: await chatKeys.exportChatKey(meta, sharing),
    contentKey: await chatKeys.exportRawKey(content, chatId, meta.version, 'content'),
  }
}

/**
 * The promise of `knockUntilJoined` settles only when the knocking is over, so this one resolves
 * from the callback of the first knock that gets through. Until `isSent` is set, an error or an
 * end without a join rejects. Afterwards the caller has moved on, and the same outcomes are
 * logged: if the first knock is accepted and a later one fails, the call stays resolved and a
 * warning appears.
 */
function knockUntilSent(context: ChatContext, offer: DirectKnockParams): Promise<void> {
  return new Promise((resolve, reject) => {
    let isSent = false
    const onKnockAccepted = (verdict: 'accepted' | 'unknown') => {
      if (!isSent && verdict === 'unknown')
        console.warn('[DirectChatInvite] The relay gave no verdict, so the knock counts as sent')
      isSent = true
      resolve()
    }
    knockUntilJoined(context, { ...offer, onKnockAccepted }).then(
      (hasJoined) => {
        if (hasJoined) return resolve()
        if (isSent) console.log('[DirectChatInvite] The person did not answer the knock')
        else reject(new Error('No knock could be sent'))
      },
      (error: unknown) => {
        if (isSent) console.warn('[DirectChatInvite] Knocking stopped:', describe(error))
        else reject(error as Error)
      },
    )
  })
}

const describe = (error: unknown) =>
  error instanceof KnockRefused ? error.code : errorMessageOf(error)
