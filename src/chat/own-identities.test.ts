/*
 * Lets Anna act in a chat after she has switched to a second identity that has no part in it, then
 * checks on Boris's side which identity each action carries. The actions are a reaction, a
 * receipt, an activity, a message and a change of title.
 */
import { expect, it, vi } from 'vitest'
import { switchIdentity } from '@test/support/fakes/chat-ports'
import { twoMembers } from '@test/support/files/file-members'
import { makeIdentity } from '@test/support/identity'
import { until } from '@test/support/until'
import { generateInviteLink } from '@/invites/issue-invite'

it('speaks in a chat as the identity that takes part there, whichever one is current', async () => {
  const { anna, boris, chat } = await twoMembers({ encryptionMode: 'basic', inviteMode: 'open' })
  const { service, db } = anna
  const { reactionService, readReceiptService, state } = service
  const work = await makeIdentity(db, 'work', service.keys.keyStore)
  await switchIdentity(service, work)

  const question = await boris.say(chat, 'Tea?')
  // The question has to reach Anna before she can react to it or mark it as seen.
  await until(async () => expect((await db.chats.get(chat))?.unreadCount).toBe(1))
  await reactionService.addReaction(chat, question, '👍')
  await readReceiptService.sendSeen([question], chat)
  const stopActivity = state.activityService.sustain(chat, 'recording')
  const answer = await anna.say(chat, 'Yes')
  await service.updateChatMetadata(chat, { name: 'Tea time' })
  vi.stubGlobal('location', new URL('https://kiv.example'))
  const { inviteData } = await generateInviteLink(service, chat, { confirmed: true })
  // The invite is checked on Anna's side, since it is not sent to Boris.
  expect(inviteData.createdBy).toBe(anna.did)

  // The actions may arrive one by one, so the whole picture is compared again until it matches.
  // The lists must hold exactly one sender, so an extra entry from the work identity would fail
  // too.
  await until(async () =>
    expect({
      reactions: (await boris.db.getReactionsForChat(chat)).map(({ senderDid }) => senderDid),
      receipts: (await boris.db.getReceiptsForChat(chat)).map(({ senderDid }) => senderDid),
      activity: boris.service.state.activityService
        .getActivities(chat)
        .map(({ senderDid }) => senderDid),
      message: (await boris.db.messagesView.get(answer))?.senderAvatarId,
      title: (await boris.db.chats.get(chat))?.name,
    }).toEqual({
      reactions: [anna.did],
      receipts: [anna.did],
      activity: [anna.did],
      message: anna.did,
      title: 'Tea time',
    }),
  )
  // The activity is kept up until here so that Boris still sees it during the comparison.
  stopActivity()
})
