/*
 * Checks whether a removed member gets back in when links, removals and broken connections come in
 * different orders. The clients share a test relay, and the tests hold one of them back by cutting
 * its connection or stubbing a method, so that it acts on an outdated state. The outcome is read
 * from a member who stayed, once the relay has delivered the events.
 */
import { expect, it, vi } from 'vitest'
import { openGroupOf, groupOf, untilJoined, untilQuiet } from '@test/support/chat/group'
import { invite, rejoin } from '@test/support/chat/joining'
import { testRelay } from '@test/support/relay/relay-client'
import { until } from '@test/support/until'
import { sleep } from '@/base/sleep'
import { parseInviteToken } from '@/protocol/contact/invites'
import { noteOpenedLink } from './introduction'

it.each([
  { when: 'as he joins', isSeatedLate: true },
  { when: 'before he joins', isSeatedLate: false },
])(
  'comes back by a new link if a join from before a removal is applied $when',
  async ({ isSeatedLate }) => {
    const relay = await testRelay()
    const { chat, all } = await groupOf(relay, ['anna', 'boris'], {
      encryptionMode: 'basic',
      inviteMode: 'open',
    })
    const [anna, boris] = all
    // Boris stays offline until the second `cut`, so he still holds his old seat when he opens the
    // link.
    relay.client('boris').cut({ outMs: Infinity })
    await anna.service.removeParticipant(chat, boris.did)
    const { inviteToken, inviterDid, keys } = await invite(anna.service, anna.avatar, chat)
    await boris.service.keys.chatKeys.importDualKeys(chat, keys!.metaKey, keys!.contentKey)
    // `keepLinkForReturn` stores nothing unless the token, the inviter and this time are all
    // there.
    const linkMadeAt = parseInviteToken(inviteToken)!.ts
    await boris.db.chats.update(chat, { inviteToken, inviterDid, linkMadeAt })
    noteOpenedLink(boris.service, chat, Date.now())
    // He has no seat yet when he opens the link.
    if (isSeatedLate) vi.spyOn(boris.db, 'getJoinedIntroduction').mockResolvedValueOnce(undefined)
    // No join goes out yet: `join` finds the old seat and keeps the link for the time when the
    // removal arrives.
    await boris.service.ensureIntroduced(boris.avatar, chat)

    relay.client('boris').cut()
    await untilJoined(chat, [anna, boris])
    expect(await anna.members(chat)).toHaveLength(2)
  },
)

/**
 * The link is made before any removal, and each `openLink` uses the same one.
 */
async function openGroup() {
  const { relay, chat, all } = await openGroupOf(['anna', 'boris'])
  const [anna, boris] = all
  const link = await invite(anna.service, anna.avatar, chat)
  await untilQuiet(relay)
  const remove = () => anna.service.removeParticipant(chat, boris.did)
  const openLink = () => rejoin(boris.service, boris.avatar, link)
  const untilCount = (count: number) =>
    until(async () => expect(await anna.members(chat)).toHaveLength(count))
  return { relay, chat, anna, boris, remove, openLink, untilCount }
}

it('joins by a link that is opened while the app still tries to finish an earlier join', async () => {
  const { relay, chat, boris, remove, openLink, untilCount } = await openGroup()
  await remove()
  await untilQuiet(relay)
  await openLink()
  await untilCount(2)
  // He waits for the new key when he is removed again.
  await remove()
  await untilQuiet(relay)

  // Holds the first attempt inside `join`, after it has looked for an opened link. Opened earlier,
  // the link would be taken by that attempt, and the wait for it in `sendIntroductionMessage`
  // would go untested.
  const reading = vi.spyOn(boris.service, 'finishBacklog').mockReturnValueOnce(sleep(5000))
  const finishing = boris.service.ensureIntroduced(boris.avatar, chat)
  await until(() => expect(reading).toHaveBeenCalled())
  await openLink()
  await finishing
  await untilCount(2)
})

it.each([
  { when: 'after', outcome: 'comes back', members: 2 },
  { when: 'before', outcome: 'stays out', members: 1 },
])(
  '$outcome by an old link that he opened $when a removal of which he had not heard',
  async ({ when, members }) => {
    const { relay, chat, anna, boris, remove, openLink, untilCount } = await openGroup()
    relay.client('boris').cut({ outMs: Infinity })
    const steps = when === 'after' ? [remove, openLink] : [openLink, remove]
    for (const step of steps) {
      await step()
      // The pause sets the opening and the removal clearly apart, because their order decides the
      // outcome.
      await sleep(1000)
    }

    relay.client('boris').cut()
    // Anna counts one member from the start, so Boris must first have heard of his removal, or the
    // case in which he stays out would prove nothing.
    await until(async () => expect(await boris.db.eventsOfTypes(chat, ['R'])).toHaveLength(1))
    await untilQuiet(relay)
    await untilCount(members)
    // Anna's join and Boris's first make two. If he comes back there are three, which is 2 + 1.
    expect(await anna.db.eventsOfTypes(chat, ['J'])).toHaveLength(members + 1)
  },
)

it('joins by a new link although the one before it counts on this device alone', async () => {
  const { relay, chat, all } = await openGroupOf(['anna', 'boris', 'clara'])
  const [anna, boris, clara] = all
  const old = await invite(anna.service, anna.avatar, chat)
  await anna.service.removeParticipant(chat, clara.did)
  await untilQuiet(relay)
  await anna.service.leaveChat(chat)
  await untilQuiet(relay)
  // Nobody lets her in by the link of somebody who has left. She cannot read of that yet.
  await rejoin(clara.service, clara.avatar, old)
  await untilQuiet(relay)

  // Clara's own device shows a seat from the old link. `join` sends another event only because the
  // token differs and `isVoid` finds that Anna had left before that seat was taken.
  await rejoin(clara.service, clara.avatar, await invite(boris.service, boris.avatar, chat))
  await until(async () => expect(await boris.members(chat)).toHaveLength(2))
})
