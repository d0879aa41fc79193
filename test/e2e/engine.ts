import { chatPorts, setChatPorts } from '@/chat/ports'
import { sharedChatService as service } from '@/chat/shared'
import { LocalClient } from '@/client/local/client'
import { avatarKeyCache } from '@/keys/identity/avatar-key-cache'
import type { AvatarRow } from '@/keys/ports'
import { getConnectionManager } from '@/relay/connection-manager'
import type { TransportEnvelope } from '@/protocol/types'
import { db } from '@/storage/database'
import type { ChunkResponse } from '@/sync/frames'
import { eventsIn } from '@/sync/serving'
import { contractDeps } from '../support/chat/contract'
import { makeIdentity } from '../support/identity'
import { type Invitation, invite, join, membersOf, messagesIn } from '../support/chat/joining'
import { writeUnsent } from '../support/chat/long-talk'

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

  write: (chatId: string, count: number) => writeUnsent(service, chatId, count),
  /** What an answer of the history sync carries. */
  async measure(sealed: string): Promise<{ events: number; size: number }> {
    const transport = JSON.parse(sealed) as TransportEnvelope
    const { metadata } = await service.keys.envelopes.decryptEnvelope(transport, transport.c)
    return { events: eventsIn(metadata as ChunkResponse), size: JSON.stringify(metadata).length }
  },

  invite: (chatId: string, guestDid: string) => invite(service, current!, chatId, guestDid),
  join: (invitation: Invitation) => join(service, current!, invitation),
  members: (chatId: string) => membersOf(service, chatId),
  messages: (chatId: string) => messagesIn(service, chatId),
}

globalThis.engine = offered
