import type { ChatService } from '@/chat/chat-service'
import { joinChatWithInvite } from '@/invites/join'
import type { AvatarRow } from '@/keys/rows'
import { newChatRow } from '@/storage/new-chat-row'
import type { ClassHint } from '@/storage/schema'

/** Everything needed to join a chat, as carried by an invite. */
export interface Invitation {
  chatId: string
  classHint: ClassHint
  inviterDid: string
  inviteToken: string
  keys: { metaKey: string; contentKey: string } | null
  /** The genesis and the creator's join event. */
  bootstrap: { type: 'G' | 'J'; envelope: string }[]
}

/** Creates an invitation. In a closed chat, first grants a seat to `guestDid` if given. */
export async function invite(
  service: ChatService,
  inviter: AvatarRow,
  chatId: string,
  guestDid?: string,
): Promise<Invitation> {
  const { db, keys } = service
  const chat = (await db.chats.get(chatId))!
  const seats = await db.getActiveIntroductions(chatId)
  const isSeated = seats.some(({ avatarDid }) => avatarDid === guestDid)
  const recipientDid = chat.inviteMode === 'closed' ? guestDid : undefined
  if (recipientDid && !isSeated) await service.announceInvitee(chatId, { inviteeDid: recipientDid })
  const { type: form, encryptionMode: encryption, inviteMode: invite } = chat
  const options = { purpose: 'invite', confirmed: true } as const
  const first = await db.eventsOfTypes(chatId, ['G', 'J'])
  return {
    chatId,
    classHint: { form, encryption, invite } as ClassHint,
    inviterDid: inviter.did,
    inviteToken: await keys.hotKeys.signInviteToken(inviter.id, chatId, inviter.did, {
      recipientDid,
    }),
    keys: encryption === 'none' ? null : await keys.chatKeys.exportDualKeys(chatId, options),
    bootstrap: first
      .sort((a, b) => a.timestamp - b.timestamp)
      .slice(0, 2)
      .map(({ envelopeType, envelope }) => ({ type: envelopeType as 'G' | 'J', envelope })),
  }
}

export async function join(
  service: ChatService,
  me: AvatarRow,
  invitation: Invitation,
): Promise<void> {
  await openInvitation(service, me, invitation)
  await service.ensureIntroduced(me, invitation.chatId)
}

/** Opens an invitation to a chat that the user has left. */
export async function rejoin(
  service: ChatService,
  me: AvatarRow,
  { chatId, keys, inviteToken, inviterDid: createdBy }: Invitation,
): Promise<void> {
  const { metaKey, contentKey: chatKey } = keys!
  const invite = { chatId, metaKey, chatKey, inviteToken, createdBy }
  await joinChatWithInvite(service, { ...invite, chatName: '', createdAt: new Date() }, me)
  await service.ensureIntroduced(me, chatId)
}

/** Sets up an invitation's chat without sending a join event. */
export async function openInvitation(
  service: ChatService,
  me: AvatarRow,
  invitation: Invitation,
): Promise<void> {
  const { chatId, classHint, inviterDid, inviteToken, keys, bootstrap } = invitation
  if (keys) await service.keys.chatKeys.importDualKeys(chatId, keys.metaKey, keys.contentKey)
  const chat = newChatRow(chatId, {
    participantAvatarId: me.id,
    assemblyMissing: 'genesis',
    lacksHistory: true,
    classHint,
    inviterDid,
    inviteToken,
  })
  await service.db.chats.put(chat)
  await service.ingestBootstrapEnvelopes(chatId, bootstrap)
  service.subscribeAndSyncChats([chatId])
}

/** Returns the active members in the chat's roster, sorted by DID. */
export async function membersOf({ db, state }: ChatService, chatId: string) {
  const roster = await state.membershipCache.ensureLoaded(chatId, db)
  return roster
    .getActive()
    .map(({ did, name, roles, isCreator }) => ({ did, name, roles, isCreator }))
    .sort((a, b) => (a.did < b.did ? -1 : 1))
}

/** Returns the chat's text and forwarded messages in a form that is comparable across clients. */
export async function readMessages({ db }: ChatService, chatId: string) {
  const stored = await db.getChatMessages(chatId, { limit: 10_000 })
  const own = new Map((await db.avatars.toArray()).map(({ id, did }) => [id, did]))
  return stored
    .filter(({ type }) => ['text', 'forward'].includes(type))
    .map(({ id, senderAvatarId, content, quote, isEdited, status, undecrypted }) => ({
      id,
      from: own.get(senderAvatarId) ?? senderAvatarId,
      text: content,
      ...(quote && { quote }),
      ...(isEdited && { isEdited }),
      ...(status === 'pending' && { status }),
      ...(undecrypted && { undecrypted }),
    }))
}
