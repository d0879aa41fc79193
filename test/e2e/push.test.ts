/*
 * Sends real push messages through a local push service and checks what the browser shows and
 * where a tap leads. The service is connected to the browser context before the page loads, and
 * the tests set how the browser answers a request for permission. Pushes go to the address that
 * the app stored when it subscribed. They arrive both with the page open and with it closed.
 */
import type { Page } from 'playwright'
import { expect } from 'vitest'
import { PushService } from '@dev/push/push-service'
import { type PushAddress, sendPush } from '@dev/push/send-push'
import { sleep } from '@/base/sleep'
import { until } from '../support/until'
import { readTable } from './support/people'
import { PHONE, testInWholeBrowser as test } from './support/screens'

test('a push shows a notification, whose tap opens the chat that the phone’s list covers', async ({
  visitor,
}) => {
  const service = await PushService.start()
  const anna = await visitor('Anna', PHONE)
  const browser = await service.connect(anna.context)
  // Opening the first chat asks too, and then the list no longer offers notifications.
  browser.decision = 'default'
  await anna.page.goto('/')
  await anna.createIdentity()
  await anna.createChat('Tea')
  const c = new URL(anna.page.url()).searchParams.get('chatId')!
  // Notifications are found by the tag of their chat, so the id is read from the address while the
  // chat is open.
  const tag = `kiv-chat-${c}`
  await anna.see('chat-back').click()
  browser.decision = 'granted'
  await anna.see('push-banner-enable').click()

  // The subscription is stored some time after the click. As long as it's missing, the unreachable
  // call throws, which makes the helper try again.
  const address = await until(async () => {
    const [user] = (await readTable(anna.page, 'localUsers')) as { pushBinding?: PushAddress }[]
    return user?.pushBinding ?? expect.unreachable('not subscribed yet')
  })
  expect(await sendPush(address, { t: 'msg', c, ts: 1 })).toBe(201)
  expect(await browser.notifications()).toMatchObject([{ title: 'New message', tag }])
  // The app's page is still open, so the tap brings it to the front instead of opening a new one.
  expect(await browser.tap(tag)).toBe('focus')

  const direct = await storeChatOfBoris(anna.page)
  expect(await sendPush(address, { t: 'msg', c: direct, ts: 1 })).toBe(201)
  // The stored chat is called 'Anna', yet the text says Boris: the name has to come from his
  // introduction.
  expect((await browser.notifications()).map(({ body }) => body)).toEqual(['in “Boris”'])
  // The button can be pressed only while the chat is on top.
  await anna.see('chat-back').click()

  // With no page left, the notification has to be shown without the app's help, and the tap must
  // open an address that names the chat.
  await anna.page.close()
  expect(await sendPush(address, { t: 'reaction', c, ts: 2 })).toBe(201)
  expect(await browser.notifications()).toContainEqual(
    expect.objectContaining({ title: 'New reaction', tag }),
  )
  expect(await browser.tap(tag)).toContain(`/?chatId=${encodeURIComponent(c)}`)
  service.stop()
})

test('the settings call notifications blocked only while the browser blocks them', async ({
  visitor,
}) => {
  const service = await PushService.start()
  const anna = await visitor('Anna', PHONE)
  const browser = await service.connect(anna.context)
  await anna.page.goto('/')
  await anna.createIdentity()
  await anna.see('pool-welcome').waitFor()
  await anna.page.goto('/profile/notifications')

  // The user closes the question without an answer.
  browser.decision = 'default'
  await anna.see('push-toggle').click()
  await until(() => expect(browser.questions).toBe(1))
  await anna.see('push-settings-card').locator('ion-spinner').waitFor({ state: 'hidden' })
  // The note must not appear at all, so it gets half a second in which it could wrongly do so.
  await sleep(500)
  expect(await anna.page.getByText('Notifications are blocked').count()).toBe(0)

  browser.decision = 'denied'
  await anna.see('push-toggle').click()
  await anna.see('push-denied').waitFor()
  // The permission changes outside the page, as in the browser's own settings. The regained focus
  // has to make the app look again.
  await browser.setPermission('granted')
  await anna.focus(true)
  await anna.see('push-denied').waitFor({ state: 'hidden' })
  service.stop()
})

/** Stores a direct chat as if Boris had created it: he has named it after Anna. Returns its id. */
const storeChatOfBoris = (page: Page) =>
  page.evaluate(
    () =>
      new Promise<string>((done) => {
        const opening = indexedDB.open('ChatDB')
        opening.onsuccess = () => {
          const [id, creatorDid] = ['dev:boris-anna', 'did:kiv:avatar-boris']
          const stores = ['avatars', 'chats', 'chatIntroductions']
          const tables = opening.result.transaction(stores, 'readwrite')
          const avatars = tables.objectStore('avatars').getAll()
          // The writes happen inside this callback, while the transaction is still active. The
          // chat needs the id of the user's own avatar, so an identity must exist before this is
          // called.
          avatars.onsuccess = () => {
            const [{ id: participantAvatarId, did: targetDid }] = avatars.result
            const founders = { participantAvatarId, targetDid, creatorDid }
            tables.objectStore('chats').put({ id, type: 'direct', name: 'Anna', ...founders })
            const seat = { id: 'seat', chatId: id, avatarDid: creatorDid, avatarName: 'Boris' }
            tables.objectStore('chatIntroductions').put(seat)
          }
          // The id is returned only after all writes are committed, so a push sent next can find
          // the chat. Closing the connection keeps it from blocking the app's own use of the
          // database.
          tables.oncomplete = () => {
            opening.result.close()
            done(id)
          }
        }
      }),
  )
