/*
 * Checks that chat members reach the right state when events arrive late, out of order or not at
 * all. Clients share a test relay on a virtual clock. A test typically withholds traffic from a
 * member, lets the others act, then injects chosen envelopes from someone's log in an order of its
 * own. It waits for the sync to settle between steps, because otherwise a check could see a state
 * that is still changing.
 */
import { expect, it } from 'vitest'
import { sleep } from '@/base/sleep'
import { ChatClient } from '@test/support/chat/chat-client'
import { groupOf } from '@test/support/chat/group'
import { inject, loggedEnvelope, withhold } from '@test/support/chat/hostile'
import { invite, join, rejoin } from '@test/support/chat/joining'
import { testRelay } from '@test/support/relay/relay-client'
import { useVirtualTime } from '@test/support/virtual-time'

/** Longer than every timeout of the sync. On the virtual clock it takes no time. */
const settle = () => sleep(120_000)

/**
 * Sets up an open group of three and waits until it has settled, so that later steps start from a
 * state the members share. The virtual clock is switched on first, before the relay and clients
 * exist.
 */
async function threeMembers(encryptionMode: 'basic' | 'enhanced' = 'basic') {
  useVirtualTime()
  const relay = await testRelay()
  const names = ['anna', 'boris', 'vera'] as const
  const { chat, all } = await groupOf(relay, names, { encryptionMode, inviteMode: 'open' })
  await settle()
  const [anna, boris, vera] = all
  const texts = async (client: ChatClient) => (await client.messages(chat)).map(({ text }) => text)
  /** Hands Boris the only event of a type from Anna's log. */
  const handOver = async (type: string) => {
    // Takes the first match, so it suits only types that occur once in Anna's log. With none, the
    // next line fails.
    const row = await anna.db.rawEvents.filter(({ envelopeType }) => envelopeType === type).first()
    await inject(boris, await loggedEnvelope(anna, row!.id))
  }
  return { relay, chat, anna, boris, vera, texts, handOver }
}

it('takes back what a removed member did later, if it arrived before the removal', async () => {
  const { relay, chat, anna, boris, vera, texts, handOver } = await threeMembers()
  const { service } = vera
  const [edited, deleted] = [await vera.say(chat, 'one'), await vera.say(chat, 'two')]
  await service.editMessage(edited, 'one, edited in time')
  await service.reactionService.addReaction(chat, edited, '👍')
  await settle()
  // Vera must not learn of her removal, or she would not go on writing. Boris must miss it too, so
  // that he accepts what she writes.
  const resumes = ['boris', 'vera'].map((name) => withhold(relay, name))
  await anna.service.removeParticipant(chat, vera.did)
  await settle()
  // Only Boris receives again. The removal itself stays unknown to him until it is handed over
  // below.
  resumes[0]!()

  await service.editMessage(edited, 'one, edited too late')
  await service.deleteMessage(deleted)
  await service.reactionService.removeReaction(chat, edited, '👍')
  await service.reactionService.addReaction(chat, edited, '🍵')
  await vera.say(chat, 'three')
  await settle()
  // Without the removal, Boris applies it all: the edit replaces the text, 'two' is deleted and
  // 'three' is added.
  expect(await texts(boris)).toEqual(['one, edited too late', 'three'])

  await handOver('R')
  await settle()
  // The removal undoes the late edit, deletion, reactions and message alike, while the edit and
  // the 👍 made in time survive. Anna, who knew of the removal all along, must show the same.
  for (const member of [anna, boris]) {
    expect(await texts(member)).toEqual(['one, edited in time', 'two'])
    expect(await member.db.getReactionsForChat(chat)).toMatchObject([{ emoji: '👍' }])
  }
  const { lastMessageId } = (await anna.db.chats.get(chat))!
  // The chat's pointer to its last message has to be rolled back as well, as 'three' is gone.
  expect(await boris.db.chats.get(chat)).toMatchObject({ lastMessageId })
})

// Each string is an order in which Boris receives the event types. The outcome must not depend on
// it.
it.each(['M E J R CK AC', 'R CK J E M AC', 'J M R AC CK E', 'R CK AC M E J'])(
  'ignores what a removed member wrote before opening an old link to a chat that was closed since (%s)',
  async (order) => {
    const { relay, chat, anna, boris, vera, texts } = await threeMembers()
    // The link is made while the chat is still open, and used only after the chat is closed.
    const link = await invite(anna.service, anna.avatar, chat)
    const edited = await vera.say(chat, 'one')
    await settle()
    // Boris is never resumed, so what he learns from here on is what the loop injects.
    withhold(relay, 'boris')
    const resume = withhold(relay, 'vera')
    await anna.service.removeParticipant(chat, vera.did)
    await anna.service.setChatInviteMode(chat, 'closed')
    await settle()
    await vera.say(chat, 'two')
    await vera.service.editMessage(edited, 'one, edited too late')
    await settle()
    resume()
    relay.client('vera').cut()
    await settle()
    await rejoin(vera.service, vera.avatar, link)
    await settle()

    for (const type of order.split(' ')) {
      // Vera wrote the M, E and J events, so they are taken from her log, and the others from
      // Anna's.
      const author = ['M', 'E', 'J'].includes(type) ? vera : anna
      const events = await author.db.eventsOfTypes(chat, [type])
      // The newest event of a type is the one wanted: for M that is 'two', not 'one', which Boris
      // has already.
      const last = events.sort((a, b) => a.timestamp - b.timestamp).at(-1)!
      await inject(boris, await loggedEnvelope(author, last.id))
      // Settling after each event makes Boris judge it with only the earlier ones known.
      await settle()
    }
    for (const member of [anna, boris]) expect(await texts(member)).toEqual(['one'])
  },
)

it('shows what a removed member went on writing only once she has returned, not as soon as she is invited', async () => {
  const { relay, chat, anna, boris, vera, texts } = await threeMembers()
  const resume = withhold(relay, 'vera')
  await anna.service.removeParticipant(chat, vera.did)
  await settle()
  // Vera still receives nothing, so she writes as if she were a member.
  await vera.say(chat, 'Hello?')
  await settle()
  resume()
  // She learns of the removal.
  relay.client('vera').cut()
  await settle()
  const invitation = await invite(anna.service, anna.avatar, chat)
  await anna.service.announceInvitee(chat, { inviteeDid: vera.did })
  await settle()
  // The invitation alone does not bring the message back. Her join below does.
  for (const member of [anna, boris]) expect(await texts(member)).toEqual([])

  await join(vera.service, vera.avatar, invitation)
  await settle()
  for (const member of [anna, boris, vera]) expect(await texts(member)).toEqual(['Hello?'])
})

it('shows newcomers what a member wrote between a removal and her return, although she was removed again', async () => {
  const { relay, chat, anna, boris, vera, texts } = await threeMembers()
  const link = await invite(anna.service, anna.avatar, chat)
  /** Vera goes on writing until she learns of it. */
  const removeUnnoticed = async (text: string) => {
    // Withholding has to precede the removal, or Vera would learn of it before she writes.
    const resume = withhold(relay, 'vera')
    await anna.service.removeParticipant(chat, vera.did)
    await settle()
    await vera.say(chat, text)
    await settle()
    resume()
    relay.client('vera').cut()
    await settle()
  }
  await removeUnnoticed('before her return')
  await rejoin(vera.service, vera.avatar, link)
  await settle()
  await removeUnnoticed('after her last removal')

  // Dora joins after everything has happened, so she has to judge it from the history she is
  // given, not from live arrivals.
  const dora = await ChatClient.named('dora', relay)
  await anna.admit(dora, chat)
  await settle()
  // The first text counts because Vera returned after it. The second has no return after it and
  // stays hidden from old and new members alike.
  for (const member of [anna, boris, dora])
    expect(await texts(member), member.avatar.name).toEqual(['before her return'])
})

it.each([
  { when: 'at once', delayMs: 0, shown: [] },
  { when: 'an hour late', delayMs: 3_600_000, shown: ['one'] },
])("judges an inviter's removal that arrives $when, after the guest has left", async (story) => {
  const { relay, chat, anna, boris, texts } = await threeMembers()
  const gleb = await ChatClient.named('gleb', relay)
  await boris.admit(gleb, chat)
  await settle()
  // Boris stays offline for good, so his removal reaches Anna only when the test injects it.
  relay.client('boris').cut({ outMs: Infinity })
  await boris.service.removeParticipant(chat, gleb.did)
  // Moves the virtual clock on, so that the message gets a later time than the removal.
  await sleep(10)
  await gleb.say(chat, 'one')
  await sleep(10)
  await gleb.service.leaveChat(chat)
  await sleep(1000 + story.delayMs)
  // Anna knows nothing of the removal yet, so she shows the message in both cases.
  expect(await texts(anna)).toEqual(['one'])

  const [removal] = await boris.db.eventsOfTypes(chat, ['R'])
  await inject(anna, await loggedEnvelope(boris, removal!.id))
  await settle()
  // The removal predates the message in both cases. Arriving at once, it takes the message back;
  // an hour late, it no longer does.
  expect(await texts(anna)).toEqual(story.shown)
})

it('seats a guest who cannot read the genesis and was closed before her join went out', async () => {
  const { relay, chat, anna, vera } = await threeMembers('enhanced')
  await anna.service.removeParticipant(chat, vera.did)
  const gleb = await ChatClient.named('gleb', relay)
  // The outage outlasts the one-second pause below, so Gleb is admitted while still offline and
  // restarts before his join can go out.
  relay.client('gleb').cut({ outMs: 10_000 })
  await sleep(1000)
  await anna.admit(gleb, chat)
  const restarted = await gleb.restart()
  await settle()
  // Read from the restarted client, so Gleb must both count himself in and know that Vera is out.
  const names = (await restarted.members(chat)).map(({ name }) => name)
  expect(names.sort()).toEqual(['anna', 'boris', 'gleb'])
})

it("takes a new chat key that overtook its sender's new hot key", async () => {
  const { relay, chat, anna, boris, vera, texts, handOver } = await threeMembers()
  const resume = withhold(relay, 'boris')
  await anna.rotateHotKey()
  await sleep(10)
  await anna.service.removeParticipant(chat, vera.did)
  await settle()
  // The removed member would still serve the rotation under the old key.
  vera.fuse.blow()
  resume()

  // The reverse of the order in which Anna made them: the chat key arrives before the hot key it
  // depends on.
  for (const type of ['CK', 'K']) await handOver(type)
  // Sent after the chat key changed, so Boris can read it only if he accepted the early key.
  await anna.say(chat, 'among us')
  await settle()
  expect(await texts(boris)).toEqual(['among us'])
})

it('learns of a second hot key change that overtook the first, after a new chat key', async () => {
  const { relay, chat, anna, boris, vera, texts } = await threeMembers()
  const resume = withhold(relay, 'boris')
  for (const _ of [1, 2]) await anna.rotateHotKey()
  await sleep(10)
  await anna.service.removeParticipant(chat, vera.did)
  await settle()
  // The removed member would still serve the changes under the old key.
  vera.fuse.blow()
  resume()

  const changes = await anna.db.eventsOfTypes(chat, ['K'])
  // Newest first, so the second change reaches Boris before the first.
  for (const { envelope } of changes.sort((a, b) => b.timestamp - a.timestamp)) {
    relay.client('boris').send(envelope)
    await sleep(100)
  }
  await anna.say(chat, 'among us')
  await settle()
  expect(await texts(boris)).toEqual(['among us'])
})

it("in enhanced mode, recovers a message received before its sender's new hot key", async () => {
  const { relay, chat, anna, boris, texts, handOver } = await threeMembers('enhanced')
  const resume = withhold(relay, 'boris')
  await anna.rotateHotKey()
  await sleep(10)
  await anna.say(chat, 'one')
  await settle()
  resume()

  // The message comes before the hot key that Anna was using when she sent it, so Boris has to
  // recover it once the key arrives.
  for (const type of ['M', 'K']) await handOver(type)
  await settle()
  expect(await texts(boris)).toEqual(['one'])
})

it('repeats a request for history that got no answer', async () => {
  const { relay, chat, anna, boris, texts } = await threeMembers()
  const resume = withhold(relay, 'boris')
  await anna.say(chat, 'one')
  await settle()
  resume()

  // Those who could answer receive nothing, though they can still send. Boris's request is
  // therefore lost.
  const resumes = ['anna', 'vera'].map((name) => withhold(relay, name))
  // Anna's sync lets Boris notice that he lacks a message.
  await anna.service.sync!.initiateSync(chat)
  await sleep(5000)
  // Nobody starts another sync here, so the message can reach Boris only if his side asks again.
  for (const each of resumes) each()
  await settle()
  expect(await texts(boris)).toEqual(['one'])
})
