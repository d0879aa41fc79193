import { chatPorts, setChatPorts } from '../../src/chat/ports'
import { sharedChatService as service } from '../../src/chat/shared'
import { LocalClient } from '../../src/client/local/client'
import { rawEventOf } from '../../src/chat/receive/log'
import { avatarKeyCache } from '../../src/keys/avatar-key-cache'
import type { AvatarRow } from '../../src/keys/ports'
import { buildMessageEnvelope } from '../../src/protocol/builders'
import { opaqueId } from '../../src/protocol/encoding'
import { nowMicroseconds } from '../../src/protocol/time'
import { getConnectionManager } from '../../src/relay/connection-manager'
import { db } from '../../src/storage/database'
import { contractDeps } from '../contract'
import { makeIdentity } from '../identity'
import { type Invitation, invite, join, membersOf, messagesIn } from '../joining'

// This page offers the engine to tests, without any screen. They call it from outside.

declare global {
  var engine: typeof offered
}

let current: AvatarRow | null = null
const settings: Record<string, unknown> = {}
let chatsOnScreen: string[] = []
const notices: object[] = []

setChatPorts({
  identity: { current: () => current, settings: () => settings },
  screens: {
    ...chatPorts().screens,
    chatsOnScreen: () => chatsOnScreen,
    showNotice: (notice) => void notices.push(notice),
  },
})

const offered = {
  service,
  client: new LocalClient(contractDeps(service, () => current)),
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

  /** Logs and shows own messages that no relay has seen. */
  async write(chatId: string, count: number): Promise<void> {
    const rows = await Promise.all(
      Array.from({ length: count }, async (_, at) => {
        const event = buildMessageEnvelope(current!.did, `message ${at}`)
        const ts = nowMicroseconds()
        return rawEventOf(await service.sealOwnTransport(event, chatId, opaqueId(), ts), event)
      }),
    )
    await service.handleSyncedEvents(chatId, await db.logRawEventsIfAbsent(rows))
  },

  invite: (chatId: string, guestDid: string) => invite(service, current!, chatId, guestDid),
  join: (invitation: Invitation) => join(service, current!, invitation),
  members: (chatId: string) => membersOf(service, chatId),
  messages: (chatId: string) => messagesIn(service, chatId),
}

globalThis.engine = offered
