import { errorCodeOf, errorMessageOf } from '@/base/errors'
import type { ChatContext } from '@/chat/chat-context'
import type { OwnIdentity } from '@/chat/ports'
import {
  buildSealedKnock,
  type KnockFrame,
  type KnockMessage,
  type KnockSender,
} from '@/protocol/contact/knocks'
import { utf8 } from '@/protocol/encoding'
import { accountTimeNow } from '@/storage/messages/relay-clock'
import { KnockNotPossible, KnockRefused } from './beacon'

/** Recipients drop a knock whose message is larger, counted in UTF-8 bytes of its JSON. */
export const KNOCK_CONTENT_MAX_BYTES = 4096

export const knockContentBytes = (content: unknown): number => utf8(JSON.stringify(content)).length

export type KnockContext = Pick<ChatContext, 'db' | 'keys' | 'ports' | 'wsAdapter'>

export interface KnockOrder {
  sender: Pick<OwnIdentity, 'id' | 'did'>
  mailboxChatId: string
  /** The recipient's hot key, to which the knock is encrypted. */
  hotPublicKey: string
  content: KnockMessage
  /** Called with the number of attempts at the proof of work so far. */
  onProgress?: ((tried: number) => void) | undefined
  signal?: AbortSignal | undefined
}

/**
 * Signs and encrypts a knock, and pays the relay's current price for it.
 *
 * @throws KnockNotPossible if the sender's keys are missing or locked
 * @throws KnockRefused if the relay's price cannot be paid
 */
export async function buildKnock(context: KnockContext, order: KnockOrder): Promise<KnockFrame> {
  const { mailboxChatId, hotPublicKey, content, onProgress, signal } = order
  const sender = await knockSender(context, order.sender)
  const terms = await context.wsAdapter.getPoolRouter().askKnockPrice(mailboxChatId)
  signal?.throwIfAborted()
  try {
    return await buildSealedKnock({
      sender,
      content,
      // Recipients drop a knock that is ten minutes off, and this device's clock may be wrong.
      ts: accountTimeNow(),
      lobbyChatId: mailboxChatId,
      recipientHotPublicKey: hotPublicKey,
      async solvePow(frameHashHex) {
        onProgress?.(0)
        const { solveKnockPow } = await import('./pow/solve-knock-pow')
        return solveKnockPow({ terms, frameHashHex, onProgress, signal })
      },
    })
  } catch (error) {
    if (errorCodeOf(error) === 'knock_underpaid') throw new KnockRefused('knock_underpaid')
    throw error
  }
}

async function knockSender(
  { keys }: KnockContext,
  { id, did }: KnockOrder['sender'],
): Promise<KnockSender> {
  const { hotKeys, coldKeys } = keys
  const hotPublicKey = await hotKeys.publicKey(id)
  if (!hotPublicKey || (await hotKeys.status(id)) !== 'present')
    throw new KnockNotPossible('the identity has no hot key')
  try {
    const proof = await coldKeys.proveOwnership(id, did, hotPublicKey)
    return { did, hotPublicKey, proof, sign: (text) => hotKeys.signData(id, text) }
  } catch (error) {
    throw new KnockNotPossible(`the identity has no cold key: ${errorMessageOf(error)}`)
  }
}
