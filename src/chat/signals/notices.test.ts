/*
 * Checks when a message's system notification appears and when it goes away again. Most tests let
 * one person send to another through a test relay, then watch a map of what is on the receiver's
 * screen. Some also call showNotificationForMessage directly, with a message read from the
 * database beforehand, so that settings or a deletion alone decide the outcome.
 */
import { expect, it, onTestFinished, vi } from 'vitest'
import { groupOf, untilAllRead } from '@test/support/chat/group'
import { bootstrapGuest, createChat, deliver, join } from '@test/support/chat/guest'
import { Writer } from '@test/support/chat/writer'
import { testRelay } from '@test/support/relay/relay-client'
import { until } from '@test/support/until'
import { sleep } from '@/base/sleep'
import { messageNotificationKey, showNotificationForMessage } from './notices'

/** Returns the texts of the notifications on a phone, whose browser leaves them to the push worker, and keeps them. */
function phoneNotifications(): Map<string, object> {
  // Permission is granted, yet constructing one throws, as in mobile browsers that only let a
  // service worker show notifications.
  class Refused {
    static permission = 'granted'
    constructor() {
      throw new TypeError('Illegal constructor')
    }
  }
  // Keyed by text in the order of showing, which the tests compare. Two notifications with the
  // same text would count as one.
  const onScreen = new Map<string, object>()
  const registration = {
    async showNotification(_: string, { tag, body }: { tag: string; body: string }) {
      onScreen.set(body, { tag, close: () => onScreen.delete(body) })
    },
    getNotifications: async () => [...onScreen.values()],
  }
  vi.stubGlobal('Notification', Refused)
  vi.stubGlobal('navigator', { serviceWorker: { getRegistration: async () => registration } })
  vi.stubGlobal('document', { visibilityState: 'hidden', hasFocus: () => false })
  onTestFinished(() => void vi.unstubAllGlobals())
  return onScreen
}

it('takes back the notification of a deleted message, and shows none that comes later', async () => {
  const [anna, boris] = [await Writer.named('anna'), await Writer.named('boris')]
  const chat = await createChat(anna)
  const token = await bootstrapGuest(anna, boris, chat)
  await boris.service.materializeBacklog(chat)
  await join(boris, chat, token)
  await boris.service.materializeBacklog(chat)
  const { state, db, identities } = boris.service
  state.readCursors.init(db, identities)

  const onScreen = phoneNotifications()

  // This message stays, to prove that deleting the other one removes only its own notification.
  await anna.service.sendMessage('Tea?', chat)
  const id = await anna.service.sendMessage('Oops', chat)
  await deliver(boris, anna)
  await until(() => expect([...onScreen.keys()]).toEqual(['Tea?', 'Oops']))
  // Read before the deletion, so this copy still says that the message exists. Only a fresh look
  // into the database can tell otherwise.
  const message = (await db.getMessageView(id))!
  await anna.service.deleteMessage(id)
  await deliver(boris, anna)
  await until(() => expect([...onScreen.keys()]).toEqual(['Tea?']))

  await showNotificationForMessage(boris.service, message, 'live')
  // Waiting for an absence would succeed at once, so a late notification first gets a chance to
  // appear.
  await sleep(0)
  expect([...onScreen.keys()]).toEqual(['Tea?'])
})

it('takes back the notification of a photo that is deleted', async () => {
  const { chat, all } = await groupOf(await testRelay(), ['anna', 'boris'])
  const [anna, boris] = all
  await boris.service.whenFileService()
  const onScreen = phoneNotifications()
  const photo = new File(['sunset'], 'sunset.txt')
  const id = await anna.service.sendFile(photo, { chatId: chat })
  await until(() => expect([...onScreen.keys()]).toEqual([expect.stringContaining('sunset')]))
  await anna.service.fileService!.sendFileDeleted(id, chat)
  await until(() => expect(onScreen.size).toBe(0))
})

it('tells of messages in the chat of a sticker pack only if the chat list shows packs', async () => {
  const { chat, all } = await groupOf(await testRelay(), ['anna', 'boris'])
  const [anna, boris] = all
  const id = await anna.say(chat, 'Buy more stickers')
  await untilAllRead(chat, [boris], ['Buy more stickers'])
  const { db, service } = boris
  await db.chats.update(chat, { metadata: { isStickerPack: true } })
  const message = (await db.getMessageView(id))!

  // Installed after Boris has read the message, so the map starts empty and counts only what the
  // two direct calls show.
  const onScreen = phoneNotifications()
  await showNotificationForMessage(service, message, 'live')
  expect(onScreen.size).toBe(0)
  vi.spyOn(service.ports.identity, 'settings').mockReturnValue({ showStickerPackFolder: true })
  await showNotificationForMessage(service, message, 'live')
  await until(() => expect(onScreen.size).toBe(1))
})

it('replaces the notification of a call, but not that of a message whose id a call bears', () => {
  // The 32 characters pass isCallId and become the key. The other id fails, so the key falls back
  // to the message's own id, 'event'. Otherwise a call could replace the notification of
  // somebody's message.
  const cid = 'c'.repeat(32)
  const keyOf = (id: string) => messageNotificationKey({ id: 'event', call: callWith(id) })
  expect([cid, 'x3k0somebodysmessage'].map(keyOf)).toEqual([cid, 'event'])
})

/**
 * May stand below its use, because the test body runs only after the whole module has been
 * evaluated.
 */
const callWith = (cid: string) => ({
  cid,
  chatId: 'tea',
  initiator: '',
  startedAt: 0,
  media: 'audio' as const,
  participants: [],
})
