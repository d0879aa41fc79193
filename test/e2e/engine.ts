import { setChatPorts } from '../../src/chat/ports'
import { sharedChatService as service } from '../../src/chat/shared'
import { avatarKeyCache } from '../../src/keys/avatar-key-cache'
import { ChatKeyManager } from '../../src/keys/chat-key-manager'
import { getHotKeyAccess } from '../../src/keys/holder'
import type { AvatarRow } from '../../src/keys/ports'
import type { ClassHint } from '../../src/storage/schema'
import { getConnectionManager } from '../../src/relay/connection-manager'
import { db } from '../../src/storage/database'
import { makeIdentity } from '../identity'

// This page offers the engine to tests, without any screen. They call it from outside.

declare global {
  var engine: typeof offered
}

/** All that somebody needs to join a chat, as an invite will carry it. */
export interface Invitation {
  chatId: string
  classHint: ClassHint
  inviterDid: string
  inviteToken: string
  keys: { metaKey: string; contentKey: string } | null
  /** Genesis and the creator's join. */
  bootstrap: { type: 'G' | 'J'; envelope: string }[]
}

let current: AvatarRow | null = null
const settings: Record<string, unknown> = {}
let chatsOnScreen: string[] = []
const notices: object[] = []

setChatPorts({
  identity: { current: () => current, settings: () => settings },
  screens: {
    chatsOnScreen: () => chatsOnScreen,
    showNotice: (notice) => void notices.push(notice),
    nickname: () => undefined,
    text: (key) => key,
    ownJoinsMayBeStale() {},
  },
})

const offered = {
  service,
  db,
  settings,
  notices,

  /** Opens the client as this person, who is made at the first time. */
  async start(name: string): Promise<{ id: string; did: string }> {
    const known = await db.avatars.where({ name }).first()
    current = known ?? (await makeIdentity(db, name))
    await avatarKeyCache.loadFromDB(db, [current.id])
    await service.ensureReady(current.id)
    for (const { id } of await db.getRelayChats()) service.wsAdapter.subscribe(id)
    await getConnectionManager().initialize()
    return current
  },

  show(...chatIds: string[]): void {
    chatsOnScreen = chatIds
  },

  async create(
    creation: Omit<Parameters<typeof service.createChatWithGenesis>[0], 'creatorAvatarId'>,
  ): Promise<string> {
    const creatorAvatarId = service.currentAvatarId
    const { chatId } = await service.createChatWithGenesis({
      poolSlug: 'dev',
      ...creation,
      creatorAvatarId,
    })
    return chatId
  },

  async invitation(chatId: string): Promise<Invitation> {
    const chat = (await db.chats.get(chatId))!
    const { type: form, encryptionMode: encryption, inviteMode: invite } = chat
    const inviter = current!
    const isSealed = encryption !== 'none'
    const first = await db.eventsOfTypes(chatId, ['G', 'J'])
    return {
      chatId,
      classHint: { form, encryption, invite } as ClassHint,
      inviterDid: inviter.did,
      inviteToken: await getHotKeyAccess().signInviteToken(inviter.id, chatId, inviter.did),
      keys: isSealed
        ? await ChatKeyManager.getInstance().exportDualKeys(chatId, {
            purpose: 'invite',
            confirmed: true,
          })
        : null,
      bootstrap: first
        .sort((a, b) => a.timestamp - b.timestamp)
        .slice(0, 2)
        .map(({ envelopeType, envelope }) => ({ type: envelopeType as 'G' | 'J', envelope })),
    }
  },

  async join(invitation: Invitation): Promise<void> {
    const { chatId, classHint, inviterDid, inviteToken, keys, bootstrap } = invitation
    const me = current!
    if (keys)
      await ChatKeyManager.getInstance().importDualKeys(chatId, keys.metaKey, keys.contentKey)
    await db.chats.put({
      id: chatId,
      name: '',
      createdAt: new Date(),
      lastActivity: new Date(),
      unreadCount: 0,
      isArchived: false,
      isPinned: false,
      participantAvatarId: me.id,
      assemblyMissing: 'genesis',
      classHint,
      inviterDid,
      inviteToken,
    })
    await service.ingestBootstrapEnvelopes(chatId, bootstrap)
    service.wsAdapter.subscribe(chatId)
    await service.ensureIntroduced(me, chatId)
  },

  /** The members as the chat's roster lists them. */
  async members(chatId: string) {
    const roster = await service.state.membershipCache.ensureLoaded(chatId, db)
    return roster
      .getActive()
      .map(({ did, name, roles, isCreator }) => ({ did, name, roles, isCreator }))
      .sort((a, b) => (a.did < b.did ? -1 : 1))
  },

  /** What the chat shows of what people wrote. */
  async messages(chatId: string) {
    const stored = await db.getChatMessages(chatId)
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
  },
}

globalThis.engine = offered
