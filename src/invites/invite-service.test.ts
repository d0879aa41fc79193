/*
 * Runs invites through `InviteService` from issuing to joining, with a separate client and
 * database for each person. `host` gives Anna a pool and a chat, `person` makes the guests, and a
 * link or its `inviteData` is all that passes between them. No client reaches a relay, so what a
 * guest ends up with comes from the invite and local storage. The sharing policy, the sharing
 * asker and the clock offsets are shared by the tests, so a test that changes one relies on the
 * setup or its own cleanup to put it back.
 */
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { ChatClient } from '@test/support/chat/chat-client'
import { makeIdentity } from '@test/support/identity'
import { testPool } from '@test/support/relay/relay-client'
import { sleep } from '@/base/sleep'
import { resetKeySharingAsker, setKeySharingAsker } from '@/keys/epochs/sharing-consent'
import { setKeySharingPolicy } from '@/keys/epochs/key-sharing'
import { parseInviteToken } from '@/protocol/contact/invites'
import { computeMailboxChatId, computeVaultSlug } from '@/protocol/crypto/vault-keys'
import { nowMicroseconds } from '@/protocol/time'
import { PoolSlugTakenError } from '@/relay/pool-registry'
import { clockOffsets } from '@/storage/messages/relay-clock'
import { parseBootstrap } from './bootstrap'
import type { InviteData } from './link'
import { encryptWithPassword, isCutInvite } from './password-encryption'
import { InviteService } from './invite-service'

const ORIGIN = 'https://kiv.example'
const SERVER = 'wss://relay.example/ws'
const HOUR_MS = 3_600_000

beforeEach(() => {
  // Issued links take their origin from the global `location`, and a `URL` object has the fields
  // needed to stand in for it.
  vi.stubGlobal('location', new URL(ORIGIN))
  // With this policy nobody is asked before a key is shared. The test about declining turns it on,
  // and this line turns it off again for the next one.
  setKeySharingPolicy(() => false)
  return () => void vi.unstubAllGlobals()
})

/** Creates a client with no working relay that can issue and parse links. */
async function person(name: string) {
  const client = await ChatClient.named(name)
  // The connection is stubbed before the client is used, so a join that awaited it would hang
  // until the test times out.
  const router = client.service.wsAdapter.getPoolRouter()
  // The connection attempt never settles.
  vi.spyOn(router, 'connectToServer').mockReturnValue(new Promise(() => {}))
  return { client, router, db: client.db, invites: new InviteService(client.service) }
}
type Person = Awaited<ReturnType<typeof person>>

/**
 * Fields in `creation` replace the defaults below, so a test can ask for a channel or an
 * unencrypted chat and still get the same pool.
 */
async function host(creation: Parameters<ChatClient['create']>[0] = {}) {
  const anna = await person('anna')
  // The key holds a plus and a blank because a query can confuse them: a bare `+` is read back as
  // a blank, which would turn this into "a key with blanks".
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
 * Sorting by id makes two lists comparable whatever order the rows were stored in. Equal lists
 * mean that no key was added, removed or replaced, and that two devices use the same ids for the
 * same keys.
 */
const keysOf = async ({ db }: Person, chatId: string) =>
  (await db.chatKeys.where({ chatId }).sortBy('id')).map(({ id, key }) => [id, key])

it('joins by link in a client that has neither the pool nor the relay, without waiting to connect', async () => {
  const { anna, chatId } = await host()
  const { url, shortCode } = await anna.invites.generateInviteLink(chatId, { expiresIn: 2 })
  expect(url.startsWith(`${ORIGIN}/invite/${chatId}?code=${shortCode}&key=`)).toBe(true)
  // Blanks must be written as %20 and the plus signs in the name and pool key as %2B, so that
  // readers who take `+` literally and those who take it for a blank get the same text.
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
  // The connection attempt is still pending here, so the join has to finish from the link's data
  // alone.
  await boris.invites.joinChatWithInvite(invite, boris.client.avatar)
  expect(await keysOf(boris, chatId)).toEqual(await keysOf(anna, chatId))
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

it('refuses a link to a pool whose slug another pool has, and lets no link set up a mailbox pool', async () => {
  const { anna, chatId } = await host()
  const invite = (await anna.invites.generateInviteLink(chatId)).inviteData
  const boris = await person('boris')
  const join = (data: Partial<InviteData>) =>
    boris.invites.joinChatWithInvite({ ...invite, ...data }, boris.client.avatar)

  // The next two joins succeed, but must not register a pool that would serve the friend's
  // mailbox. The first gives the mailbox's slug as the pool's slug, the second as the pool's name.
  const friendKey = 'public key of a friend'
  const poolSlug = computeVaultSlug(friendKey)
  await join({ poolSlug, poolHints: { serverUrl: SERVER } })
  await join({ poolSlug: 'box', poolHints: { serverUrl: SERVER, poolName: poolSlug } })
  expect(boris.router.getPoolForChat(computeMailboxChatId(friendKey))).toBeUndefined()

  // This join claims the slug "dev" with another key and server. The genuine invite then conflicts
  // with it, even when it names no server, and works only after that pool is removed.
  await join({ poolKey: 'first come', poolHints: { serverUrl: 'wss://other.example/ws' } })
  await expect(join({})).rejects.toThrow(PoolSlugTakenError)
  await expect(join({ poolHints: {} })).rejects.toThrow(PoolSlugTakenError)
  await boris.router.removePool(boris.router.getPoolBySlug('dev')!.id)
  await join({})
  expect(boris.router.getPoolForChat(chatId)).toMatchObject({ serverUrl: SERVER })
})

it('encrypts the whole invite with a password, exposing none of it in the link', async () => {
  const { anna, chatId } = await host()
  const { url, inviteData } = await anna.invites.generateInviteLink(chatId, { password: 'tea' })
  const again = await anna.invites.generateInviteLink(chatId, { password: 'tea' })
  const { pathname, searchParams } = new URL(url)
  expect(pathname).toBe('/invite/locked')
  expect([...searchParams.keys()]).toEqual(['enc'])
  expect(again.url).not.toBe(url)

  const parse = (link: string, password?: string) => anna.invites.parseInviteLink(link, password)
  const opened = await parse(url, 'tea')
  // `encrypted` is computed from the payload, so it cannot be part of it. The bootstrap is left
  // out of the comparison too.
  const { encrypted: _, bootstrap: __, ...issued } = inviteData
  expect(opened).toMatchObject({
    ...issued,
    chatKey: issued.chatKey,
    poolHints: {},
    password: true,
  })
  await expect(parse(url)).rejects.toThrow(/^Password required$/)
  await expect(parse(url, 'coffee')).rejects.toThrow(/^Invalid password$/)
  // A link that lost its end gives the same message as a wrong password. `isCutInvite` tells the
  // two apart, but only for somebody who has the right password.
  await expect(parse(url.slice(0, -9), 'tea')).rejects.toThrow(/^Invalid password$/)
  const cut = inviteData.encrypted!.slice(0, -8)
  expect(await isCutInvite(cut, 'tea')).toBe(true)
  expect(await isCutInvite(cut, 'coffee')).toBe(false)
})

it('rejects broken links with a descriptive error', async () => {
  const { anna, chatId } = await host()
  const { url } = await anna.invites.generateInviteLink(chatId)
  const linkWith = (name: string, value: string) => {
    const changed = new URL(url)
    changed.searchParams.set(name, value)
    return changed.href
  }
  // The rows go from text that is no URL to links that lack one necessary part. "%E0%A4%A" is a
  // broken percent escape, whose decoding error must surface as an invalid link. The last two are
  // cut off: one ends 20 characters before `&metaKey=`, the other keeps 86 characters of the
  // token, as `&it=` takes 4 of the 90.
  const refused: [link: string, message: RegExp][] = [
    ['', /URL is required/],
    ['not a link', /Invalid URL format/],
    ['https://', /Invalid URL format/],
    [`${ORIGIN}/chat/${chatId}?key=1`, /^Invalid invite link$/],
    [`${ORIGIN}/join/?key=1`, /^Invalid invite link$/],
    [`${ORIGIN}/join/${'x'.repeat(300)}?key=1`, /^Invalid invite link$/],
    [`${ORIGIN}/join/%E0%A4%A?key=1`, /^Invalid invite link$/],
    [`${ORIGIN}/join/${chatId}?name=Tea`, /no key or code provided/],
    [`${ORIGIN}/join/${chatId}?code=ABCDEFGH`, /Invalid invite code/],
    [linkWith('exp', '2020-01-01T00:00:00.000Z'), /Invite has expired/],
    [`${ORIGIN}/join/${chatId}?key=none&encMode=enhanced`, /no encryption key/],
    [url.slice(0, url.indexOf('&metaKey=') - 20), /no seat token/],
    [url.slice(0, url.indexOf('&it=') + 90), /no seat token/],
  ]
  // The link is also passed as the assertion's message, so a failure shows which row it belongs
  // to.
  for (const [link, message] of refused)
    await expect(anna.invites.parseInviteLink(link), link).rejects.toThrow(message)

  // A link is accepted without its scheme and with a path segment before /join/, as it may look
  // after being copied by hand.
  const bare = url.replace('https://', '').replace('/invite/', '/app/join/')
  expect((await anna.invites.parseInviteLink(bare)).chatId).toBe(chatId)
  // An expiry that is no date is dropped and the link still opens, unlike the valid date in the
  // past above, which is refused.
  expect(await anna.invites.parseInviteLink(linkWith('exp', 'soon'))).not.toHaveProperty(
    'expiresAt',
  )
})

it('does not count a link as expired before a relay has told a device with a fast clock the time', async () => {
  const { anna, chatId } = await host()
  const { url } = await anna.invites.generateInviteLink(chatId, { expiresIn: 2 })
  const aheadMs = 3 * HOUR_MS
  // The link lives 2 hours and the clock jumps 3 ahead, so by the device's own time it ended an
  // hour ago. Only `Date` is faked, as `sleep` below needs real timers.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + aheadMs })
  onTestFinished(() => {
    vi.useRealTimers()
    clockOffsets.reset()
  })
  // Not awaited yet, because parsing has to wait for a relay's time, which arrives only below. The
  // short sleep lets it get that far.
  const reading = anna.invites.parseInviteLink(url)
  await sleep(10)
  // The relay's time is 3 hours behind the device's. As t1 equals t4 and t2 equals t3, the
  // exchange took no time and the difference between the clocks is all that the sample tells.
  const [t1, t2] = [nowMicroseconds(), nowMicroseconds() - aheadMs * 1000]
  clockOffsets.noteRelaySample({ t1, t2, t3: t2, t4: t1 }, SERVER, ['dev'])
  expect((await reading).chatId).toBe(chatId)
})

it("lets a link expire by the relays' clock if that of its author is slow", async () => {
  const { anna, chatId } = await host()
  const now = Date.now() + 3 * HOUR_MS
  // Here the relay is 3 hours ahead, so an invite for 2 hours must end 5 hours from now by the
  // author's clock.
  const [t1, t2] = [nowMicroseconds(), now * 1000]
  clockOffsets.noteRelaySample({ t1, t2, t3: t2, t4: t1 }, SERVER, ['dev'])
  onTestFinished(() => clockOffsets.reset())
  const { inviteData } = await anna.invites.generateInviteLink(chatId, { expiresIn: 2 })
  const ends = [inviteData.expiresAt, parseInviteToken(inviteData.inviteToken!)?.exp]
  // Both the invite's field and the signed token must end 2 hours after the relay's time. Reckoned
  // by the author's clock, they would be 3 hours off. A missing end becomes NaN, which fails the
  // comparison too.
  for (const end of ends) expect(Math.abs(Number(end) - now - 2 * HOUR_MS)).toBeLessThan(60_000)
})

it('drops unsafe and invalid fields from plain and password-protected invites', async () => {
  const { anna, chatId } = await host()
  // These replace all four hints of the pool, so one that is absent after parsing was dropped. The
  // name stays, without its control characters.
  const hostile = {
    serverUrl: 'javascript:alert(1)',
    poolName: 'Ho\u0000me\n',
    poolIcon: 'javascript:alert(1)',
    poolColor: 'red;x',
  }
  const { url, inviteData } = await anna.invites.generateInviteLink(chatId, { poolHints: hostile })
  expect((await anna.invites.parseInviteLink(url)).poolHints).toEqual({ poolName: 'Home' })
  const payload = { ...inviteData, invitedAtKey: -1, classHint: { form: 'x' }, expiresAt: 'soon' }
  // Encrypts the payload directly, because the issuing code would not produce these values.
  const linkTo = async (fields: object) => {
    const sealed = await encryptWithPassword(JSON.stringify({ ...payload, ...fields }), 'tea')
    return `${ORIGIN}/join/locked?enc=${encodeURIComponent(sealed)}`
  }
  const opened = await anna.invites.parseInviteLink(await linkTo({}), 'tea')
  expect(opened.poolHints).toEqual({ poolName: 'Home' })
  for (const field of ['invitedAtKey', 'classHint', 'expiresAt'])
    expect(opened).not.toHaveProperty(field)

  // An overlong name is cut to 256 characters, but an overlong chat id is refused, since a
  // shortened id would no longer name the same chat.
  const long = 'x'.repeat(1_000_000)
  const named = await anna.invites.parseInviteLink(await linkTo({ chatName: long }), 'tea')
  expect(named.chatName).toHaveLength(256)
  // U+202E reverses the text after it on screen, so this name would be shown as "Teapng".
  const turned = await anna.invites.parseInviteLink(
    await linkTo({ chatName: 'Tea\u202Egnp' }),
    'tea',
  )
  expect(turned.chatName).toBe('Teagnp')
  await expect(anna.invites.parseInviteLink(await linkTo({ chatId: long }), 'tea')).rejects.toThrow(
    'malformed',
  )
})

it("a link cannot replace the keys of a joined chat or import another chat's keys", async () => {
  const { anna, chatId } = await host()
  const other = await anna.client.create({ encryptionMode: 'basic', inviteMode: 'open' })
  const mallory = await person('mallory')
  // Mallory makes her own keys under the id of Anna's chat. They are well-formed and belong to
  // that id, so nothing but the keys Anna already holds speaks against them.
  const { chatKeys } = mallory.client.service.keys
  await chatKeys.generateKeyOfType(chatId, 'meta', 9)
  await chatKeys.generateKeyOfType(chatId, 'content', 9)
  const { metaKey, contentKey } = await chatKeys.exportDualKeys(chatId, { purpose: 'invite' })

  const invite = (await anna.invites.generateInviteLink(chatId)).inviteData
  const hostile = { ...invite, metaKey, chatKey: contentKey, createdBy: 'did:kiv:mallory' }
  const [before, row] = [await keysOf(anna, chatId), await anna.db.chats.get(chatId)]
  await anna.invites.joinChatWithInvite(hostile, anna.client.avatar)
  expect(await anna.db.chats.get(chatId)).toEqual(row)
  // A second identity on the same device joins a chat whose keys are already stored, so this path
  // must keep them as well.
  const second = await makeIdentity(anna.db, 'second', anna.client.service.keys.keyStore)
  await anna.invites.joinChatWithInvite(hostile, second)
  expect(await keysOf(anna, chatId)).toEqual(before)

  // A copy of the account restores a chat without its members.
  await anna.db.chatIntroductions.where({ chatId }).delete()
  await anna.db.chats.update(chatId, { assemblyMissing: 'genesis', inviteToken: undefined })
  await anna.invites.joinChatWithInvite(hostile, anna.client.avatar)
  expect(await keysOf(anna, chatId)).toEqual(before)

  const otherKeys = await keysOf(anna, other)
  // The keys were exported for `chatId` but are offered for `other`. The join fails both for Anna,
  // who has that chat, and for Boris, who does not and must be left without a chat row. The
  // expected text is Russian for "of another chat".
  const crossed = { ...hostile, chatId: other }
  const boris = await person('boris')
  for (const { invites, client } of [anna, boris])
    await expect(invites.joinChatWithInvite(crossed, client.avatar)).rejects.toThrow('другого чата')
  expect(await keysOf(anna, other)).toEqual(otherKeys)
  expect(await boris.db.chats.count()).toBe(0)
})

it("refuses to issue a link if the chat's mode forbids it or the user declines", async () => {
  const { anna, chatId } = await host()
  const closed = await anna.client.create({ encryptionMode: 'basic', inviteMode: 'closed' })
  const enhanced = await anna.client.create({ encryptionMode: 'enhanced' })
  const linkTo = (chat: string) => anna.invites.generateInviteLink(chat)
  await expect(linkTo(closed)).rejects.toThrow('invite mode is closed')
  await expect(linkTo(enhanced)).rejects.toThrow('requires a personal invite')

  // Now the user is asked. Consent is settled while the invite's content is put together, before
  // `storeInvite`, so declining leaves no row behind.
  setKeySharingPolicy(() => true)
  setKeySharingAsker(async () => false)
  await expect(linkTo(chatId)).rejects.toThrow('askBeforeKeySharing')
  expect(await anna.db.invites.count()).toBe(0)
  setKeySharingAsker(async () => true)
  await linkTo(chatId)
  // The asker outlives the test, and `beforeEach` resets only the policy.
  resetKeySharingAsker()

  // Stored invites contain chat keys, so they are erased with the chat's data.
  await anna.db.retireChatData(chatId)
  expect(await anna.db.invites.count()).toBe(0)
})

it('invites to an unencrypted channel, and resolves a short code on the issuing device', async () => {
  const { anna, chatId } = await host({ chatType: 'channel', encryptionMode: 'none' })
  const { url, shortCode } = await anna.invites.generateInviteLink(chatId)
  const boris = await person('boris')
  await boris.invites.joinChatWithInvite(
    await boris.invites.parseInviteLink(url),
    boris.client.avatar,
  )
  expect(await boris.db.chats.get(chatId)).toMatchObject({ classHint: { encryption: 'none' } })
  expect(await boris.db.chatKeys.count()).toBe(0)

  // This link has a code but no key, so the invite comes from the row that Anna's device stored.
  // Only this lookup counts as a use, as Boris's link carried everything itself.
  const byCode = await anna.invites.parseInviteLink(`${ORIGIN}/join/${chatId}?code=${shortCode}`)
  expect(byCode.chatId).toBe(chatId)
  expect(await anna.db.invites.toArray()).toMatchObject([{ usedCount: 1 }])
})

it("gives a history bot the metadata key and the chat's first events, but no content key", async () => {
  const { anna, chatId } = await host()
  const { url, inviteData } = await anna.invites.generateBuddyInviteLink(chatId)
  const { pathname, searchParams } = new URL(url)
  expect(pathname).toBe(`/join/${chatId}`)
  const pool = ['pool', 'poolKey', 'server', 'poolName', 'poolColor']
  expect([...searchParams.keys()]).toEqual(
    ['code', 'metaKey', 'name', 'by', ...pool, 'it', 'bs'], // in the order that bots were given
  )

  // The first events are enough to set the chat up while nobody is online.
  const bot = await person('bot')
  // The first events are read back from the link's `bs` parameter and replace those in
  // `inviteData`, so the join depends on what survives the URL.
  const bootstrap = parseBootstrap(searchParams.get('bs')!)!
  await bot.invites.joinChatWithInvite({ ...inviteData, bootstrap }, bot.client.avatar)
  const chat = await bot.db.chats.get(chatId)
  expect(chat).toMatchObject({ type: 'group', encryptionMode: 'basic' })
  // Nothing is left to wait for: the genesis and the creator's join event came with the link,
  // which itself states neither the chat's type nor its encryption mode.
  expect(chat?.assemblyMissing).toBeUndefined()
  expect((await bot.db.chatKeys.toArray()).map(({ keyType }) => keyType)).toEqual(['meta'])
})
