/*
 * Checks what becomes of joins that a closed chat refuses: they have to succeed once the chat is
 * open again, but must not undo a removal. The tests close and open a chat through Anna while a
 * guest or former member holds a link, and use relay rules and cuts to control which news that
 * person has heard. Waiting for a quiet relay comes before the checks that something did not
 * happen, since an unwanted join would need time to arrive.
 */
import { expect, it } from 'vitest'
import { watch } from 'vue'
import { ChatClient } from '@test/support/chat/chat-client'
import {
  openGroupOf,
  groupOf,
  untilAllRead,
  untilJoined,
  untilQuiet,
} from '@test/support/chat/group'
import { invite, join, rejoin } from '@test/support/chat/joining'
import { testRelay } from '@test/support/relay/relay-client'
import { until } from '@test/support/until'
import { useVirtualTime } from '@test/support/virtual-time'
import { sleep } from '@/base/sleep'
import type { TransportEnvelope } from '@/protocol/types'

it.each(['closed', 'open'] as const)(
  'does not bring a member back from a removal that he has not heard of (chat created %s)',
  async (inviteMode) => {
    useVirtualTime()
    const relay = await testRelay()
    const { chat, all } = await groupOf(relay, ['anna', 'boris'], {
      encryptionMode: 'basic',
      inviteMode,
    })
    const [anna, boris] = all
    // Boris needs his full history before his envelopes are dropped. Otherwise the missing part
    // could explain why he sends no join.
    await until(async () => expect((await boris.db.chats.get(chat))?.lacksHistory).toBe(false))
    relay.rule({ client: 'boris', type: 'envelope' }, 'drop')
    await anna.service.removeParticipant(chat, boris.did)
    // An open chat has to be closed first, or setting it to open below would change nothing and
    // yield no new event to hand to Boris.
    if (inviteMode === 'open') await anna.service.setChatInviteMode(chat, 'closed')
    const earlier = (await anna.db.eventsOfTypes(chat, ['AC'])).map(({ id }) => id)
    await anna.service.setChatInviteMode(chat, 'open')
    const changes = await anna.db.eventsOfTypes(chat, ['AC'])
    // Picks the one change that was not there before the opening, without relying on the order in
    // which events are returned.
    const opening = changes.find(({ id }) => !earlier.includes(id))
    const envelope = JSON.parse(opening!.envelope) as TransportEnvelope
    // Gives Boris the keys he may lack since the removal, and drops the cached ones so that the
    // new rows are used. He can then read the opening while still not knowing that he was removed.
    await boris.db.chatKeys.bulkPut(await anna.db.chatKeys.toArray())
    boris.service.keys.chatKeys.invalidateChat(chat)
    // Passes the event in directly, because the relay rule drops whatever would come to him over
    // the connection.
    await boris.service.ingestTransport(envelope, 'live')
    await until(async () => expect((await boris.db.chats.get(chat))?.inviteMode).toBe('open'))

    await untilQuiet(relay)
    // Two joins are those of Anna and Boris from the start. A third would be Boris repeating his
    // join because the chat looks open to him.
    expect(await boris.db.eventsOfTypes(chat, ['J'])).toHaveLength(2)
  },
)

it('counts what a guest wrote to a chat that was closed since as unsent, until it is open again', async () => {
  const { relay, chat, all } = await openGroupOf(['anna'])
  const [anna] = all
  const link = { ...(await invite(anna.service, anna.avatar, chat)), bootstrap: [] }
  await anna.service.setChatInviteMode(chat, 'closed')
  const vera = await ChatClient.named('vera', relay)
  await join(vera.service, vera.avatar, link)
  const id = await vera.say(chat, 'Anybody?')
  const status = async () => (await vera.db.messagesView.get(id))?.status
  await untilQuiet(relay)
  // The message waits along with the refused join instead of counting as sent. Vera does nothing
  // further: the opening alone has to change its status.
  expect(await status()).toBe('pending')

  await anna.service.setChatInviteMode(chat, 'open')
  await until(async () => expect(await status()).toBe('sent'))
  await untilAllRead(chat, [anna, vera], ['Anybody?'])
})

/** Vera waits to be let into a closed chat, with a link from before its key was changed. */
async function waitingGuest(members: ['anna', 'boris', ...string[]]) {
  const { relay, chat, all } = await openGroupOf(members)
  const [anna, boris] = all
  const link = { ...(await invite(anna.service, anna.avatar, chat)), bootstrap: [] }
  // With the link's key, the guest cannot read that the chat is opened again.
  await anna.service.removeParticipant(chat, boris.did)
  relay.client('boris').cut({ outMs: Infinity })
  // The link was made while the chat was open, and the chat closes before Vera uses it, so her
  // join is refused.
  await anna.service.setChatInviteMode(chat, 'closed')
  const vera = await ChatClient.named('vera', relay)
  await join(vera.service, vera.avatar, link)
  await untilQuiet(relay)
  return { relay, chat, anna, vera, link }
}

it('lets a guest in who opens the same link again after the chat was closed for a while', async () => {
  const { relay, chat, anna, vera, link } = await waitingGuest(['anna', 'boris'])
  // Otherwise, Anna would tell her to join again.
  relay.client('vera').cut({ outMs: Infinity })
  await anna.service.setChatInviteMode(chat, 'open')
  await untilQuiet(relay)
  // Anna is still alone: the opening did not let Vera in while she was disconnected, so what
  // follows is due to opening the link again.
  expect(await anna.members(chat)).toHaveLength(1)

  relay.client('vera').cut()
  await rejoin(vera.service, vera.avatar, link)
  await until(async () => expect(await vera.members(chat)).toHaveLength(2))
})

it('never counts a guest as a member before the members do, if the chat was closed for a while', async () => {
  const { relay, chat, anna, vera } = await waitingGuest(['anna', 'boris', 'clara'])

  const { membershipCache } = vera.service.state
  const seen: boolean[] = []
  const isMember = () => {
    // The returned version is not used. Reading it makes the watcher depend on the chat's
    // membership, so that isMember runs again when it changes.
    membershipCache.versionOf(chat)
    return membershipCache.get(chat)?.isActive(vera.did) ?? false
  }
  // With the sync flush each change is recorded at once. A short switch to member and back would
  // otherwise be merged and go unnoticed.
  watch(isMember, (is) => void seen.push(is), { flush: 'sync' })
  await anna.service.setChatInviteMode(chat, 'open')
  await until(async () => expect(await anna.members(chat)).toHaveLength(3))
  await untilQuiet(relay)
  // The initial false is not recorded, as the watcher does not run immediately. Being counted too
  // early and then corrected would give true, false, true.
  expect(seen).toEqual([true])
})

it.each([
  ['left', 'old', 'knowingly'],
  ['removed', 'old', 'knowingly'],
  ['removed', 'new', 'knowingly'],
  ['removed', 'new', 'unknowingly'],
])(
  'lets a former member in who joined again while the chat was closed, once it is open (%s, %s link, %s)',
  async (exit, linkAge, way) => {
    useVirtualTime()
    const relay = await testRelay()
    const open = async (name: string) => (await ChatClient.named(name, relay)).openMailbox(relay)
    const all = [await open('anna'), await open('felix')] as const
    const [anna, felix] = all
    const chat = await anna.create({ encryptionMode: 'basic', inviteMode: 'open' })
    await anna.admit(felix, chat)
    await untilJoined(chat, all)
    const makeLink = () => invite(anna.service, anna.avatar, chat)
    // Made before the exit, so it stands for a link the former member still has. The new one is
    // made only after both sides have seen him go.
    const oldLink = await makeLink()
    if (exit === 'left') await felix.service.leaveChat(chat)
    else await anna.service.removeParticipant(chat, felix.did)
    for (const client of all)
      await until(async () => expect(await client.members(chat)).toHaveLength(1))
    const link = linkAge === 'old' ? oldLink : await makeLink()
    // Holds back one envelope for a second, so Felix does not know yet that the chat is closed
    // when he joins about 10 ms later. In the other cases he hears of it first.
    if (way === 'unknowingly')
      relay.rule({ client: 'felix', type: 'envelope', times: 1 }, { delay: 1000 })
    await anna.service.setChatInviteMode(chat, 'closed')
    await sleep(10)
    await rejoin(felix.service, felix.avatar, link)
    await untilQuiet(relay)
    expect(await anna.members(chat)).toHaveLength(1)
    // Otherwise the screen goes on saying that he has left, as if he had not opened the link.
    expect(felix.service.state.returns.has(chat)).toBe(true)

    // Felix does not open the link a second time. His earlier attempt has to be enough for him to
    // become a member now.
    await anna.service.setChatInviteMode(chat, 'open')
    await untilJoined(chat, all)
  },
)
