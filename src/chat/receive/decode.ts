import { isNewSyncEnvelope, isLoggedType } from '@/protocol/codes'
import { dropsSyncFrame, frameClass, type SplitEvent } from '@/protocol/events/envelope'
import { errorMessageOf } from '@/base/errors'
import { isKnockTransport } from '@/protocol/contact/knocks'
import type { ProtocolEvent, TransportEnvelope } from '@/protocol/types'
import type { ChatContext } from '../context'
import { acceptByChatForm } from '../membership/channels'
import { holdUntilEpochKey } from '../rotation/epochs'
import { askForChatKey } from '../rotation/key-requests'
import { takeKnock } from './knocks'
import type { DecodedEnvelope } from './lanes'
import { isSealed, openPacked, openSealed } from './opener'
import type { Arrival } from './outcomes'
import { noteDelivered } from './sent'

/** Opens a new envelope. Nothing for one that is dropped, handed on or held. */
export async function decodeTransport(
  context: ChatContext,
  transport: TransportEnvelope,
  arrival: Arrival,
): Promise<DecodedEnvelope | undefined> {
  try {
    if (isUnaskedAnswer(context, transport)) return undefined
    if (isKnockTransport(transport)) return receiveKnock(context, transport)
    if (transport.c.includes(':__debug-')) return undefined

    const needsDecryption = await isSealed(context, transport)
    const event = await (needsDecryption ? unseal : openPacked)(context, transport)
    return event && { transport, ...event, arrival, needsDecryption }
  } catch (error) {
    console.error(`[ChatService] Failed to process V3 envelope: ${errorMessageOf(error)}`, error)
    return undefined
  }
}

/** Whether an envelope was taken before. Asked for all that arrive, so nothing else waits for it. */
export async function wasTaken(
  context: ChatContext,
  transport: TransportEnvelope,
): Promise<boolean> {
  const isNeverLogged = isKnockTransport(transport) || frameClass(transport)
  if (isNeverLogged || !(await isLogged(context, transport))) return false
  await Promise.all([endWait(context, transport), noteDelivered(context, transport)])
  return true
}

function isUnaskedAnswer({ ports }: ChatContext, transport: TransportEnvelope): boolean {
  const session = ports.sync.sessionOf(transport.c)
  if (!session) return false
  return dropsSyncFrame(transport, session.tag, session.hasOpenRequest, session.busyReceiving)
}

/** Answering a knock may take as long as the network does, so nobody waits for it here. */
function receiveKnock(context: ChatContext, transport: TransportEnvelope): undefined {
  takeKnock(context, transport).catch((error: unknown) => {
    console.error('[ChatService] Стук не принят:', error)
  })
}

/** Without reading the row, which holds a whole envelope. */
const isLogged = async ({ db }: ChatContext, { id }: TransportEnvelope): Promise<boolean> =>
  (await db.rawEvents.where({ id }).count()) > 0

async function endWait({ quarantine }: ChatContext, { id }: TransportEnvelope): Promise<undefined> {
  if (quarantine.has(id)) await quarantine.release(id)
}

async function unseal(
  context: ChatContext,
  transport: TransportEnvelope,
): Promise<SplitEvent | undefined> {
  const { id, c: chatId } = transport
  const [opened] = await openSealed(context, chatId, [transport])
  if (opened!.error !== undefined) {
    if (opened!.epochKeyUnknown) return waitForKey(context, transport)
    throw new Error(opened!.error)
  }
  const { metadata, content, senderBlocked } = opened!
  if (senderBlocked) {
    const [frame, sender] = [id.slice(-8), metadata.S.slice(-12)]
    console.log(`[ChatService] Чёрный список: кадр ${frame} от ${sender} не всасываем`)
    return undefined
  }
  // It waited for its key, and by now it means nothing to anybody.
  if (context.quarantine.has(id) && !isKept(metadata)) return endWait(context, transport)
  return (await acceptByChatForm(context, chatId, metadata)) ? { metadata, content } : undefined
}

const isKept = (event: ProtocolEvent): boolean => isLoggedType(event.T) || isNewSyncEnvelope(event)

async function waitForKey(context: ChatContext, transport: TransportEnvelope): Promise<undefined> {
  const { id, c: chatId } = transport
  const kind = frameClass(transport)
  if (!kind) {
    await holdUntilEpochKey(context, transport)
    return
  }
  // Sync frames and file chunks are asked for anew: they are not worth keeping.
  const chat = chatId.slice(-12)
  console.log(
    `[ChatService] Кадр переговоров не открылся (${kind}): в карантин ему нельзя — ${id} в ${chat}`,
  )
  askForChatKey(context, chatId)
}
