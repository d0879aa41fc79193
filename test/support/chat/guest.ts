/*
 * Takes a guest into a chat in separate steps, so that a test decides when and in what order
 * events arrive. The host creates the chat, bootstrapGuest hands over keys and first events, and
 * `join` needs the token it returns. After that, `deliver` carries sent envelopes from one writer
 * to another by hand.
 */
import { defer } from '@/chat/membership/membership-context'
import { logUnappliedEnvelope } from '@/chat/receive/event-log'
import { buildJoinEnvelope } from '@/protocol/events/builders'
import { opaqueId } from '@/protocol/encoding'
import type { TransportEnvelope } from '@/protocol/types'
import { newChatRow } from '@/storage/new-chat-row'
import { invite } from './joining'
import type { Writer } from './writer'

type Creation = Parameters<Writer['service']['createChatWithGenesis']>[0]

/**
 * The creator is set last, so `creation` can change anything except the host.
 */
export async function createChat(host: Writer, creation: Partial<Creation> = {}): Promise<string> {
  const { chatId } = await host.service.createChatWithGenesis({
    chatName: 'Tea',
    chatType: 'group',
    encryptionMode: 'basic',
    inviteMode: 'open',
    poolSlug: 'dev',
    ...creation,
    creatorAvatarId: host.avatar.id,
  })
  return chatId
}

/** Gives a guest a chat's keys and logs its first events unapplied. Returns the invite token. */
export async function bootstrapGuest(host: Writer, guest: Writer, chatId: string): Promise<string> {
  const { keys, bootstrap, inviteToken } = await invite(host.service, host.avatar, chatId)
  const { db, service, avatar } = guest
  if (keys) await service.keys.chatKeys.importDualKeys(chatId, keys.metaKey, keys.contentKey)
  // The events below are only logged, so the chat's row says that its genesis is still missing.
  const facts = { participantAvatarId: avatar.id, assemblyMissing: 'genesis' }
  await db.chats.put(newChatRow(chatId, facts))
  for (const { type, envelope } of bootstrap)
    await logUnappliedEnvelope(service, JSON.parse(envelope) as TransportEnvelope, {
      T: type,
      S: '',
    })
  return inviteToken
}

/** Sends the guest's join event, leaving it unapplied in the guest's own log. */
export async function join(guest: Writer, chatId: string, inviteToken: string): Promise<void> {
  const { service, avatar } = guest
  const { hotKeys, coldKeys } = service.keys
  const hotKey = (await hotKeys.publicKey(avatar.id))!
  // The proof must cover the same hot key that the join event names.
  const didProof = await coldKeys.proveOwnership(avatar.id, avatar.did, hotKey)
  const event = buildJoinEnvelope(avatar.did, hotKey, avatar.name, { didProof, inviteToken })
  await service.publishOwnEnvelope(event, chatId, opaqueId(), async () => defer('not yet'))
}

/** Delivers everything `from` has sent since the last call to `to`. `arrange` may reorder it. */
export async function deliver(
  to: Writer,
  from: Writer,
  arrange: (sent: TransportEnvelope[]) => TransportEnvelope[] = (sent) => sent,
): Promise<void> {
  // splice(0) empties the sender's list, so an envelope that `arrange` leaves out is not offered
  // again. Each one is ingested before the next, which keeps the arranged order.
  for (const envelope of arrange(from.relay.sent.splice(0)))
    await to.service.ingestTransport(envelope, 'live')
}
