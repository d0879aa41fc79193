import { errorMessageOf } from '@/base/errors'
import { SingleFlight } from '@/base/single-flight'
import { keySharingConfirmed } from '@/keys/epochs/sharing-consent'
import { once } from '@/client/contract/once'
import { KeySharingNotConfirmedError } from '@/keys/epochs/key-sharing'
import { translate } from '@/locales'
import { RefusedError } from '@/locales/refusal-words'
import { readLocalStorage, writeLocalStorage } from '@/platform/local-storage'
import { isPeerCard, type PeerCard, verifyParticipantCard } from '@/protocol/contact/cards'
import { getStickerService } from '@/relay/runtime-config'
import { chatContract } from './chat/chat-contract'
import { createDirectChat } from './chat/invite-commands'
import { sendDirectRequest } from './knocks/direct-chat-invite'

/** Holds the id of the chat that the service has not been invited to yet. */
const OWED_KNOCK = 'kiv:sticker-service-knock'

export interface ServiceChatOrder {
  avatarId: string
  /** The slug of the pool in which a new chat is created. */
  poolSlug: string
  avatarName?: string
}

interface ServiceChat {
  chatId: string
  existed: boolean
  /** Set if the knock has not been sent yet. It follows by itself. */
  isWaiting?: true
}

const openings = new SingleFlight<object, ServiceChat>()

/**
 * Returns the direct chat with the sticker service. A new chat is offered to the service with a
 * knock; one that was refused or declined is sent again at the next call.
 */
export const openStickerServiceChat = (order: ServiceChatOrder) =>
  openings.share(openings, 'open', async () => {
    const card = await readServiceCard()
    const found = await findServiceChat(card.did)
    const isOwed = found !== undefined && readLocalStorage(OWED_KNOCK) === found
    if (found && !isOwed) return { chatId: found, existed: true }

    const chatId = found ?? (await createServiceChat(card, order))
    writeLocalStorage(OWED_KNOCK, chatId)
    const isSent = await knock(card, chatId, order.avatarName)
    writeLocalStorage(OWED_KNOCK, undefined)
    return { chatId, existed: false, ...(!isSent && { isWaiting: true }) }
  })

async function readServiceCard(): Promise<PeerCard> {
  const card = getStickerService()
  if (!card) throw new Error('Служба стикеров в этой развёртке не настроена')
  const check = await verifyParticipantCard(card)
  if (check.ok && isPeerCard(card)) return card
  const reason = check.ok ? 'malformed' : check.reason
  throw new Error(`Визитка службы стикеров не проверена: ${reason}`)
}

async function findServiceChat(did: string): Promise<string | undefined> {
  try {
    const chats = await once(chatContract(), 'chats', {})
    return chats.find(({ peer }) => peer === did)?.id
  } catch (error) {
    console.warn('[StickerService] Не удалось поискать прежний чат:', errorMessageOf(error))
    return undefined
  }
}

async function createServiceChat(
  { did: targetDid, name }: PeerCard,
  { avatarId: creatorAvatarId, poolSlug }: ServiceChatOrder,
): Promise<string> {
  const answer = await createDirectChat({
    name: name || translate('folder.system.sticker-packs'),
    poolSlug,
    creatorAvatarId,
    targetDid,
  })
  if (answer.ok) return answer.value.chatId
  throw new RefusedError(answer, 'чат со службой не заведён')
}

/** Returns false if the knock could not be sent in time. It is repeated then, also by later pages. */
async function knock(card: PeerCard, chat: string, name?: string): Promise<boolean> {
  const purpose = 'sticker-pack'
  if (!(await keySharingConfirmed(purpose, chat))) throw new KeySharingNotConfirmedError(purpose)
  const { refusal } = await sendDirectRequest({ to: card.did, chat, card, ...(name && { name }) })
  if (refusal && refusal.code !== 'request-waits')
    throw new RefusedError(refusal, 'стук службе не ушёл')
  return !refusal
}
