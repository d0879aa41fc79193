/*
 * Runs two clients on one relay and follows a cached message list through deletions and an edit,
 * first while its chat counts as rendered and then after it has been left.
 */
import { expect, test } from 'vitest'
import { groupOf, untilAllRead } from '@test/support/chat/group'
import { testRelay } from '@test/support/relay/relay-client'
import { until } from '@test/support/until'

test('takes edits and deletions into the list of a closed chat, and leaves a chat on screen to its window', async () => {
  const { chat, all } = await groupOf(await testRelay(), ['anna', 'boris'])
  const [anna, boris] = all
  const { messageListRegistry: lists, renderedChats } = boris.service.state
  const [draft, oops, kept] = [
    await anna.say(chat, 'draft'),
    await anna.say(chat, 'oops'),
    await anna.say(chat, 'kept'),
  ]
  await untilAllRead(chat, [boris], ['draft', 'oops', 'kept'])
  const list = lists.getOrCreate(chat)
  list.replaceAll(await boris.db.getChatMessageViews(chat, { limit: 3 }))

  renderedChats.enter(chat)
  await anna.service.deleteMessage(draft)
  await untilAllRead(chat, [boris], ['oops', 'kept'])
  // Boris has already stored the first deletion, so only later changes enter the list, and `draft`
  // stays in it to the end.
  renderedChats.leave(chat)
  await anna.service.deleteMessage(oops)
  await until(() => expect(list.items.map(({ id }) => id)).toEqual([draft, kept]))
  await anna.service.editMessage(kept, 'edited')
  await until(() => expect(list.items.map(({ content }) => content)).toEqual(['draft', 'edited']))
  // Cancels the five-minute expiry timer that `leave` started.
  renderedChats.clear()
})
