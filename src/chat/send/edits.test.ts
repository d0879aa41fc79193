/*
 * Exercises editing, deleting and forwarding of the user's own messages, and the refusals. What
 * matters most is whether a message has been logged yet: before that, a change alters what will be
 * sent, and afterwards it needs an event of its own. The tests therefore compare the sent events,
 * written as 'M text', 'E text', 'D' and, for a deleted file, 'FD'. Where they look at the stored
 * message views, they poll, as those catch up later.
 */
import { expect, test } from 'vitest'
import { Writer } from '@test/support/chat/writer'
import { sleep } from '@/base/sleep'
import { rowFromDescriptor } from '@/files/service/file-rows'
import { NO_FILE_BODY } from '@/protocol/events/file-events'
import { until } from '@test/support/until'
import { startFiles } from '../start/files'

test('sends edit and delete events for messages that were already sent', async () => {
  const anna = await Writer.named('anna')
  const { service, db } = anna
  const chat = await anna.chat('enhanced')
  const [first, second] = [
    await service.sendMessage('1', chat),
    await service.sendMessage('2', chat),
  ]
  // Both sends were awaited, so the messages are logged and each change has to go out as a
  // separate event.
  await service.editMessage(first, 'one', 'md')
  await service.deleteMessage(second)
  expect(await anna.sent()).toEqual(['M 1', 'M 2', 'E one', 'D'])
  const changes = await db.eventsOfTypes(chat, ['E', 'D'])
  const targets = changes.map(({ targetMessageId }) => targetMessageId)
  // Compared as sets, so the order in which the query returns the two events does not matter.
  expect(new Set(targets)).toEqual(new Set([first, second]))
  await until(async () => {
    expect(await db.messagesView.get(first)).toMatchObject({
      content: 'one',
      format: 'md',
      editCount: 1,
    })
    expect(await db.messagesView.get(second)).toMatchObject({ isDeleted: true })
  })
})

test('replaces an edit that was made on a device with a fast clock', async () => {
  const anna = await Writer.named('anna')
  const { service, db } = anna
  const id = await service.sendMessage('1', await anna.chat('basic'))
  await until(async () => expect(await db.messagesView.get(id)).toBeTruthy())
  // This edit lies 600,000 ms, or ten minutes, ahead. The later edit wins, so one stamped with the
  // present time would lose to it unless it is moved past lastEditedAt.
  const edit = { content: 'one', isEdited: true, lastEditedAt: new Date(Date.now() + 600_000) }
  await db.messagesView.update(id, edit)
  // The list in memory is consulted before the database, so with the row alone changed,
  // editMessage would not see the later time.
  service.state.messageListRegistry.updateMessage(id, edit)
  await service.editMessage(id, 'uno')
  await until(async () => expect(await db.messagesView.get(id)).toMatchObject({ content: 'uno' }))
  // It is shown, and judged by the members, as an edit of this moment.
  const { lastEditedAt, editClockOffset = 0 } = (await db.messagesView.get(id))!
  // The offset is in microseconds, hence the division. A time shown 600,001 ms ahead with an
  // offset of 600,001,000 comes back to the present.
  expect(Number(lastEditedAt) - editClockOffset / 1000).toBeLessThanOrEqual(Date.now())
})

test('lets the current identity edit and delete its messages before the services have started', async () => {
  const anna = await Writer.named('anna')
  const { service } = anna
  const chat = await anna.chat('enhanced')
  const [first, second] = [
    await service.sendMessage('1', chat),
    await service.sendMessage('2', chat),
  ]
  await service.editMessage(first, 'one')
  await service.deleteMessage(second)
  expect(await anna.sent()).toEqual(['M 1', 'M 2', 'E one', 'D'])
})

test('deletes the files of a message that was deleted before the services have started', async () => {
  const anna = await Writer.named('anna')
  const { service, db } = anna
  const chat = await anna.chat('enhanced')
  const photo = { id: 'photo', name: 'a.jpg', mime: 'image/jpeg', size: 1, ...NO_FILE_BODY }
  // The row names Anna as the sender. A deletion skips files whose senderDid differs from the
  // message's author, and no 'FD' would follow.
  await db.fileMetadata.put(rowFromDescriptor(photo, chat, anna.avatar.did))
  // Resolves although the file is still there: without a file service, deleteMessage does not wait
  // for the files. Their deletion goes on once startFiles has made the service ready.
  await service.deleteMessage(await service.sendMessageWithFiles('Look', ['photo'], chat))
  startFiles(service, 'device')
  await until(async () => expect(await anna.sent()).toEqual(['M Look', 'D', 'FD']))
})

test('sends either the final text or a follow-up event when a message changes during encryption', async () => {
  const anna = await Writer.named('anna')
  const { service } = anna
  const chat = await anna.chat('basic')
  // The different pauses let the sends advance by different amounts, so that the changes can meet
  // them at several stages of encryption.
  for (const turns of [0, 1, 2, 4, 8]) {
    // Each round must judge its own events, not those of the rounds before.
    anna.relay.sent.length = 0
    const sending = [service.sendMessage('draft', chat), service.sendMessage('oops', chat)]
    // The sends are not awaited, so their ids are taken from the list, where both messages appear
    // at once. Earlier rounds have left theirs there too, hence the last two.
    const [draft, oops] = service.state.messageListRegistry.get(chat)!.items.slice(-2)
    await sleep(turns)
    await Promise.all([service.editMessage(draft!.id, 'final'), service.deleteMessage(oops!.id)])
    await Promise.all(sending)
    const sent = await anna.sent()
    // Two outcomes are valid: 'M final' alone, or 'M draft' followed by 'E final'. Likewise, 'M
    // oops' goes out together with a 'D', or neither does.
    expect(sent.includes('M draft')).toBe(sent.includes('E final'))
    expect(sent.includes('M final')).toBe(!sent.includes('E final'))
    expect(sent.includes('M oops')).toBe(sent.includes('D'))
  }
})

test('rejects unauthorized edits and deletions, and empty edits unless the message has files', async () => {
  const [anna, boris] = await Promise.all(['anna', 'boris'].map((name) => Writer.named(name)))
  const { service, db } = anna!
  const chat = await anna!.chat('basic')
  const own = await service.sendMessage('mine', chat)
  // A message by Boris that exists in the database but not in the list in memory, so this also
  // covers the fallback to the stored view.
  await db.messagesView.put({
    ...service.state.messageListRegistry.findMessage(own)!,
    id: 'theirs',
    senderAvatarId: boris!.avatar.did,
  })
  await expect(service.editMessage(own, '  ')).rejects.toThrow('Пустая правка — это удаление')
  // Blank text is reduced to an empty string, which is accepted here because the message still has
  // a file. It is the 'E ' in the final list.
  await service.editMessage(await service.sendMessageWithFiles('look', ['file'], chat), '  ')
  await expect(service.editMessage('theirs', 'x')).rejects.toThrow('только своё сообщение')
  await expect(service.deleteMessage('theirs')).rejects.toThrow('Права удалять')
  await expect(service.deleteMessage('nothing')).rejects.toThrow('Message not found')
  await anna!.seat(chat, anna!, { isActive: false })
  // Makes the next check look at the changed seat rather than at an earlier answer.
  service.permissions.clearCache()
  await expect(service.editMessage(own, 'x')).rejects.toThrow('Места в этом чате нет')
  // The refused changes have left no events behind.
  expect(await anna!.sent()).toEqual(['M mine', 'M look', 'E '])
})

test('forwards a message with its original source', async () => {
  const anna = await Writer.named('anna')
  const { service, relay } = anna
  const chat = await anna.chat('basic')
  const id = await service.sendMessage('look', chat)
  const original = service.state.messageListRegistry.findMessage(id)!
  const source = { senderName: 'Anna', sourceChat: { chatId: 'dev:other:1', chatName: 'Other' } }
  const once = await service.sendForwardedMessage(original, chat, source)
  const copy = service.state.messageListRegistry.findMessage(once)!
  // The copy already carries a source, so the name passed here must not replace it: the second
  // event has the same fw as the first.
  await service.sendForwardedMessage(copy, chat, { senderName: 'Boris' })
  // Its author's clock was a minute fast.
  await service.sendForwardedMessage({ ...original, clockOffset: 60e6 }, chat)

  const [, first, second, third] = await Promise.all(relay.sent.map((each) => anna.opened(each)))
  // createdAt is in milliseconds and ts in microseconds, hence the factor of 1000. In the third
  // event, the offset of 60e6 microseconds takes exactly one minute off.
  expect(first).toMatchObject({
    m: 'look',
    fw: { mid: id, sn: 'Anna', cid: 'dev:other:1', cn: 'Other', ts: +original.createdAt * 1000 },
  })
  expect(second).toMatchObject({ fw: first!.fw })
  expect(third).toMatchObject({ fw: { ts: +original.createdAt * 1000 - 60e6 } })

  // No class is known for this chat id, so there is no encryption mode to send with and the call
  // has to fail.
  await expect(service.sendForwardedMessage(original, 'dev:new:1')).rejects.toThrow(
    'class is unknown',
  )
})
