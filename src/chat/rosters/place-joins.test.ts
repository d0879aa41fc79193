/*
 * Runs whole chats of several clients over one test relay, in virtual time, to check where a join
 * belongs if a closed chat refused it at first. The scenarios share a course: a link is made, the
 * chat closes, a guest tries to join, and a later opening or invite lets the guest in. Then the
 * devices must agree on the periods, the join's row or the readable messages. Several tests admit
 * Dora last, after the guest has left or been removed, so that she has to work it all out from the
 * history.
 */
import { beforeEach, expect, it } from 'vitest'
import { ChatClient } from '@test/support/chat/chat-client'
import { groupOf, untilAllRead, untilJoined, untilQuiet } from '@test/support/chat/group'
import { invite, join, rejoin } from '@test/support/chat/joining'
import { randomFile } from '@test/support/files/file-members'
import { testRelay } from '@test/support/relay/relay-client'
import { until } from '@test/support/until'
import { useVirtualTime } from '@test/support/virtual-time'
import { sleep } from '@/base/sleep'
import { acceptFileSend } from '../send/files'

beforeEach(useVirtualTime)

/** Vera has asked to join Anna's and Boris' group while it was closed. Dora has not heard of it yet. */
async function refusedGuest() {
  const relay = await testRelay()
  const open = { encryptionMode: 'basic', inviteMode: 'open' } as const
  const { chat, all } = await groupOf(relay, ['anna', 'boris'], open)
  const [anna] = all
  const [vera, dora] = [
    await ChatClient.named('vera', relay),
    await ChatClient.named('dora', relay),
  ]
  // The link is made while the chat is still open, so what refuses Vera later is the closing and
  // not a missing invite.
  const link = await invite(anna.service, anna.avatar, chat)
  await anna.service.setChatInviteMode(chat, 'closed')
  // At the same moment, Vera's own device would count her as in.
  await sleep(1000)
  await join(vera.service, vera.avatar, link)
  await untilQuiet(relay)
  return { relay, chat, all, anna, vera, dora }
}

it('lets a guest whom the closed chat had refused join when invited, on every device', async () => {
  const { chat, all, anna, vera, dora } = await refusedGuest()
  // The link that the chat refused was Anna's.
  const [, boris] = all
  // Boris invites her, not Anna, so that the inviter tells the two attempts apart: a period that
  // still names Anna would come from the refused link.
  await boris.service.announceInvitee(chat, { inviteeDid: vera.did })
  const invited = await boris.db.firstEventOfType(chat, 'I')
  await untilJoined(chat, [...all, vera])
  for (const { service } of [...all, vera])
    await until(() => {
      const { membershipCache } = service.state
      expect(membershipCache.get(chat)?.getInviter(vera.did)).toBe(boris.did)
    })
  // Leaving ends the stay, so the periods checked below must have an exit as well as a start.
  await vera.service.leaveChat(chat)
  // Dora learns of all this from the history.
  await anna.admit(dora, chat)
  await untilJoined(chat, [...all, dora])

  for (const { db, service } of [...all, vera, dora])
    await until(async () => {
      const periods = await service.state.membershipPeriods.getPeriods(chat, db)
      const stays = periods.filter(({ did }) => did === vera.did)
      const inviterDid = boris.did
      // The array has exactly one element, so the refused attempt must not show up as a second
      // stay.
      expect(stays).toEqual([expect.objectContaining({ leftReason: 'left', inviterDid })])
      const lines = await db.messagesView.where({ chatId: chat }).sortBy('pos')
      const at = lines.findIndex(({ id }) => id === invited?.id)
      // The join belongs right after the invite that let her in, not where she first tried. Its
      // `pos` equals the period's `from`, so the timeline and the periods agree on the moment.
      expect(lines[at + 1]).toMatchObject({
        type: 'avatar_introduction',
        technicalData: { avatarDid: vera.did },
        pos: stays[0]!.from,
      })
    })
})

it.each([
  { when: 'at once', isOffline: false },
  { when: 'together with its opening', isOffline: true },
])(
  'dates a guest who learns of the closing $when from the opening on, also on his own device',
  async ({ isOffline }) => {
    const relay = await testRelay()
    const open = { encryptionMode: 'basic', inviteMode: 'open' } as const
    const { chat, all } = await groupOf(relay, ['anna', 'boris'], open)
    const [anna] = all
    const vera = await ChatClient.named('vera', relay)
    const link = await invite(anna.service, anna.avatar, chat)
    await untilQuiet(relay)
    // In the first case the list is empty and both loops over it do nothing. In the second, the
    // lines are cut before the closing and restored after the opening.
    const lines = isOffline ? [relay.client('anna'), relay.client('vera')] : []
    for (const line of lines) line.cut({ outMs: Infinity })
    await anna.service.setChatInviteMode(chat, 'closed')
    await untilQuiet(relay)
    await join(vera.service, vera.avatar, link)
    await untilQuiet(relay)
    // Periods are in microseconds, hence the factor of 1000. The time is taken just before the
    // opening, so a period dated from the refused attempt would start earlier and fail the check.
    const openedAt = Date.now() * 1000
    await anna.service.setChatInviteMode(chat, 'open')
    for (const line of lines) line.cut()
    await untilJoined(chat, [...all, vera])

    for (const { db, service } of [...all, vera])
      await until(async () => {
        const periods = await service.state.membershipPeriods.getPeriods(chat, db)
        expect(periods.find(({ did }) => did === vera.did)?.from).toBeGreaterThanOrEqual(openedAt)
      })
  },
)

it('shows newcomers a guest’s join where the chat let him in, although he was removed and is back since', async () => {
  const relay = await testRelay()
  const open = { encryptionMode: 'basic', inviteMode: 'open' } as const
  const { chat, all } = await groupOf(relay, ['anna'], open)
  const [anna] = all
  const [vera, dora] = [
    await ChatClient.named('vera', relay),
    await ChatClient.named('dora', relay),
  ]
  await anna.admit(vera, chat)
  await untilJoined(chat, [anna, vera])
  await anna.service.removeParticipant(chat, vera.did)
  await until(async () => expect(await vera.members(chat)).toHaveLength(1))
  // A link made before the removal's new key would leave her waiting for it.
  await untilQuiet(relay)
  const link = await invite(anna.service, anna.avatar, chat)
  // The chat closes after the link is made and before Vera uses it, so her second stay can begin
  // only with the opening below.
  await anna.service.setChatInviteMode(chat, 'closed')
  await rejoin(vera.service, vera.avatar, link)
  await untilQuiet(relay)
  await anna.service.setChatInviteMode(chat, 'open')
  await untilJoined(chat, [anna, vera])
  await untilQuiet(relay)
  await anna.service.removeParticipant(chat, vera.did)
  await until(async () => expect(await vera.members(chat)).toHaveLength(1))
  // This begins a third stay. The join that the opening let in now lies between two removals, and
  // Dora has to place it without having seen any of this happen.
  await rejoin(vera.service, vera.avatar, await invite(anna.service, anna.avatar, chat))
  await untilJoined(chat, [anna, vera])
  await untilQuiet(relay)
  await anna.admit(dora, chat)
  await untilJoined(chat, [anna, vera, dora])
  await untilQuiet(relay)

  const lines = async ({ db }: ChatClient) =>
    (await db.getChatMessages(chat)).map(({ type, id }) => `${type} ${id}`)
  // Anna followed the events live and Dora rebuilt them from the history. The comparison covers
  // the type, the id and the order of the rows.
  expect(await lines(dora)).toEqual(await lines(anna))
})

it('shows a former member on her own device, too, that an invite let her in, although her own link had not', async () => {
  const relay = await testRelay()
  const open = { encryptionMode: 'basic', inviteMode: 'open' } as const
  const { chat, all } = await groupOf(relay, ['anna', 'boris', 'vera'], open)
  const [anna, , vera] = all
  // Vera makes this link herself while she is a member. By the time she uses it, she has been
  // removed and the chat is closed.
  const worthless = await invite(vera.service, vera.avatar, chat)
  await anna.service.setChatInviteMode(chat, 'closed')
  await anna.service.removeParticipant(chat, vera.did)
  await untilQuiet(relay)
  await rejoin(vera.service, vera.avatar, worthless)
  await untilQuiet(relay)
  // She learns of the invite only after she has joined by its link.
  const resume = relay.rule({ client: 'vera', type: 'envelope' }, 'drop')
  // The invite names Vera, but the rule above drops envelopes for her client until `resume` is
  // called, so it is issued while she cannot hear of it.
  const link = await invite(anna.service, anna.avatar, chat, vera.did)
  await untilQuiet(relay)
  resume()
  await rejoin(vera.service, vera.avatar, link)
  await untilJoined(chat, all)
  await untilQuiet(relay)

  const joins = await anna.db.messagesView.where({ chatId: chat }).sortBy('pos')
  for (const { db, service } of all) {
    // The last join on Anna's device is looked up by its id on each device. Vera's own must hold
    // the same row, not just some join of hers.
    expect(await db.messagesView.get(joins.at(-1)!.id)).toMatchObject({
      type: 'avatar_introduction',
      technicalData: { avatarDid: vera.did },
    })
    const periods = await service.state.membershipPeriods.getPeriods(chat, db)
    // Periods are ordered by their start, so the last one is her return. It must name Anna:
    // `foldMembershipPeriods` drops an inviter who is the member herself, so a stay begun with
    // Vera's own link would name nobody.
    expect(periods.at(-1)).toMatchObject({ did: vera.did, inviterDid: anna.did })
  }
})

it('shows newcomers what a guest wrote while the closed chat refused her, although she was removed since', async () => {
  const { relay, chat, all, anna, vera, dora } = await refusedGuest()
  await vera.say(chat, 'Hello?')
  await untilQuiet(relay)
  // This makes sure that the chat did refuse her: Anna sees nothing of the message until the
  // opening.
  expect(await anna.messages(chat)).toEqual([])
  await anna.service.setChatInviteMode(chat, 'open')
  await untilAllRead(chat, [...all, vera], ['Hello?'])
  await anna.service.removeParticipant(chat, vera.did)
  await untilQuiet(relay)

  // Vera is out again when Dora arrives, so her current seat cannot vouch for the message. It
  // counts because it lies between her first attempt to join and her last exit, the span that
  // `seatedForEvent` accepts.
  await anna.admit(dora, chat)
  await untilAllRead(chat, [...all, dora], ['Hello?'])
})

it.each<[string, (vera: ChatClient, chatId: string) => Promise<unknown>]>([
  ['wrote', (vera, chatId) => vera.say(chatId, 'Hello?')],
  [
    'sent with a file',
    ({ service }, chatId) =>
      acceptFileSend(service, { chatId, text: 'Hello?', files: [randomFile(10)] }),
  ],
])(
  'shows newcomers what somebody %s before locked keys could sign her join, although she has left since',
  async (_, write) => {
    const relay = await testRelay()
    const open = { encryptionMode: 'basic', inviteMode: 'open' } as const
    const { chat, all } = await groupOf(relay, ['anna', 'boris'], open)
    const [anna] = all
    const vera = await ChatClient.named('vera', relay)
    const dora = await ChatClient.named('dora', relay)
    const link = await invite(anna.service, anna.avatar, chat)
    const unlock = await vera.lockKeys()
    // With the keys locked the join fails, so whatever she writes next is older than any join of
    // hers.
    await expect(join(vera.service, vera.avatar, link)).rejects.toThrow()
    await write(vera, chat)
    await unlock()
    // The join is made up for only now, after the message. Those who receive both must accept a
    // message dated before the join.
    await vera.service.ensureIntroduced(vera.avatar, chat)
    await untilAllRead(chat, [...all, vera], ['Hello?'])
    // She leaves before Dora is admitted, so Dora has to judge the early message by a stay that is
    // already over.
    await vera.service.leaveChat(chat)
    await untilQuiet(relay)

    await anna.admit(dora, chat)
    await untilAllRead(chat, [...all, dora], ['Hello?'])
  },
)
