/*
 * Issues a link in one client and opens it in another that has no relay, to show that the link
 * alone carries what joining needs. `host` sets up the issuer with a pool and a chat, and the keys
 * and rows stored on both sides are then compared.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { ChatClient } from '../../test/chat-client'
import { testPool } from '../../test/relay-client'
import { setKeySharingPolicy } from '../keys/key-sharing'
import { InviteService } from './service'

const ORIGIN = 'https://kiv.example'
const SERVER = 'wss://relay.example/ws'

beforeEach(() => {
  vi.stubGlobal('location', new URL(ORIGIN))
  setKeySharingPolicy(() => false)
  // Vitest runs the returned function after each test.
  return () => void vi.unstubAllGlobals()
})

/** Somebody without a relay, who can issue links and read them. */
async function person(name: string) {
  // The spread copies only the client's own properties, so its methods are reached through
  // `client`.
  const client = await ChatClient.named(name)
  const router = client.service.wsAdapter.getPoolRouter()
  vi.spyOn(router, 'connectToServer').mockReturnValue(new Promise(() => {})) // accepts, never answers
  return { ...client, client, router, db: client.db, invites: new InviteService(client.service) }
}
type Person = Awaited<ReturnType<typeof person>>

async function host(creation: Parameters<ChatClient['create']>[0] = {}) {
  const anna = await person('anna')
  // The blanks and plus signs here and in the chat's name would be damaged by careless URL
  // encoding.
  const pool = { slug: 'dev', key: 'a key+with blanks' }
  await anna.router.addPool(await testPool(SERVER, pool, { name: 'Home', color: '#12ab9F' }))
  const chatId = await anna.client.create({
    chatName: '50% off + Чай & "co"',
    encryptionMode: 'basic',
    inviteMode: 'open',
    ...creation,
  })
  return { anna, chatId }
}

/**
 * Sorted, because the two databases may return their rows in different orders.
 */
const keysOf = async ({ db }: Person, chatId: string) =>
  (await db.chatKeys.where({ chatId }).toArray()).map(({ id, key }) => [id, key]).sort()

it('opens a link in a client that knows neither pool nor relay, and waits for none', async () => {
  const { anna, chatId } = await host()
  const { url, shortCode } = await anna.invites.generateInviteLink(chatId, { expiresIn: 2 })
  expect(url.startsWith(`${ORIGIN}/invite/${chatId}?code=${shortCode}&key=`)).toBe(true)
  // A query parser reads a bare plus sign as a blank.
  expect(url).not.toContain('+')

  const boris = await person('boris')
  const invite = await boris.invites.parseInviteLink(url)
  expect(invite).toMatchObject({
    chatId,
    chatName: '50% off + Чай & "co"',
    createdBy: anna.client.did,
    poolHints: { serverUrl: SERVER, poolName: 'Home', poolColor: '12ab9F' },
    classHint: { form: 'group', encryption: 'basic', invite: 'open' },
  })
  await boris.invites.joinChatWithInvite(invite, boris.client.avatar)
  expect(await keysOf(boris, chatId)).toEqual(await keysOf(anna, chatId))
  // The link carries the colour without its '#', and joining puts it back.
  expect(boris.router.getPoolBySlug('dev')).toMatchObject({
    id: anna.router.getPoolBySlug('dev')!.id,
    serverUrl: SERVER,
    poolKey: 'a key+with blanks',
    color: '#12ab9F',
  })
  expect(await boris.db.chats.get(chatId)).toMatchObject({
    participantAvatarId: boris.client.avatar.id,
    inviterDid: anna.client.did,
    inviteToken: invite.inviteToken,
    classHint: invite.classHint,
  })
})
