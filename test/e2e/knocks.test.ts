/*
 * Puts two people through direct chats that begin with a request: accepting it, leaving and asking
 * again, asking each other at once, blocking, and a relay that refuses requests. The tests start
 * from a chat the two already share, and the direct chat comes on top of it, which explains the
 * row counts. What one person does reaches the other through the relay, so such effects are waited
 * for or polled. Checks that read the page once stand behind a wait that has settled the state.
 */
import { expect } from 'vitest'
import { until } from '../support/until'
import { readTable } from './support/people'
import { setUpTwoUserChat, test, Visitor, waitForTexts } from './support/screens'

test('a request with a note appears in all tabs, and accepting it opens the chat', async ({
  visitor,
  relay,
}) => {
  relay.set({ difficulty: 12 })
  const { anna, boris } = await setUpTwoUserChat(visitor)
  // Boris has to enter Anna's `did` by hand, so it is read from her stored tables instead of the
  // interface. The first row has to be her own for the request to reach her.
  const [avatar] = (await readTable(anna.account, 'avatars')) as { did: string }[]
  // A second tab of Anna's context, wrapped in a Visitor so that the same helpers work on it. It
  // is built by hand here, so `watch` is called by hand too, and its complaints are compared at
  // the end with the others.
  const tab = new Visitor('Anna', await anna.context.newPage(), anna.context)
  tab.watch(tab.page)
  await tab.page.goto('/')

  await boris.see('sidebar-create-chat').click()
  await boris.see('chat-type-selector').getByText('Direct').click()
  await boris.see('dm-did-input').locator('input').fill(avatar!.did)
  // This letter takes two bytes in UTF-8, so the note has 280 characters but 560 bytes. A limit
  // counted in bytes would cut it, and the full text awaited in the other tab would not appear.
  await boris.see('dm-note-input').fill('Ы'.repeat(280))
  await boris.see('create-chat-submit').click()
  await tab.see('knock-card-note').getByText('Ы'.repeat(280)).waitFor()
  await tab.see('sidebar-tab-settings').click()
  // Bound to the settings list, so a request section elsewhere on the page does not count. A
  // locator is looked up anew at each use, so the same one later shows that the section is gone.
  const besideSettings = tab.page.locator('#settings-list').getByTestId('knock-requests-section')
  await besideSettings.waitFor()
  await boris.see('activity-awaiting-peer').getByText('Waiting for Anna to accept').waitFor()
  expect(await boris.see('chat-call').isDisabled()).toBe(true)
  // Sent while the request is still open. Anna must find it once she has accepted, so it may not
  // be lost in between.
  await boris.say('Before you came')

  await anna.see('chat-back').click()
  await anna
    .see('knock-requests-section')
    .getByRole('button', { name: 'Accept', exact: true })
    .click()
  await anna.see('knock-note').getByText('Request from').waitFor()
  await boris.see('activity-awaiting-peer').waitFor({ state: 'detached' })
  expect(await boris.see('chat-call').isEnabled()).toBe(true)
  await besideSettings.waitFor({ state: 'detached' })
  await anna.message('Before you came').waitFor()
  await anna.see('knock-note').waitFor({ state: 'detached' })
  await anna.say('Hello')
  await waitForTexts([anna, boris], ['Before you came', 'Hello'])

  // A phone starts at the chat list. People see each other online there before any chat is opened.
  await tab.page.close()
  // With the extra tab closed and this one emptied, the app no longer runs anywhere for Anna.
  // Boris must first see the dot vanish, or the wait for it further down could be met by the old
  // state.
  await anna.page.goto('about:blank')
  const dot = '[data-testid^=chat-row-] [data-presence=away]'
  await boris.page.locator(dot).waitFor({ state: 'detached' })
  await anna.page.goto('/')
  await anna.page.locator(dot).waitFor()
  await boris.page.locator(dot).waitFor()
  // Shows that Anna's presence came through while no chat was open on her side.
  expect(await anna.see('message-input').isVisible()).toBe(false)

  await anna.choose('Boris')
  await anna.see('chat-menu').click()
  await anna.see('chat-menu-leave-chat').click()
  await anna.page.getByRole('button', { name: 'Leave', exact: true }).click()
  // Boris learns that Anna left only after some delay, so the button is polled. A single read
  // could still find it enabled.
  await until(async () => expect(await boris.see('chat-call').isDisabled()).toBe(true))
  await boris.see('activity-awaiting-peer').getByText('when Anna is back').waitFor()

  // Her chat stays left until she accepts another request.
  await boris.see('sidebar-create-chat').click()
  await boris.see('chat-type-selector').getByText('Direct').click()
  await boris.see('dm-did-input').locator('input').fill(avatar!.did)
  await boris.see('create-chat-submit').click()
  const accept = anna
    .see('knock-requests-section')
    .getByRole('button', { name: 'Accept', exact: true })
  await accept.waitFor()
  // The one row is the chat both shared from the start. The direct chat she left must not return
  // merely because a new request has come in.
  expect(await anna.page.locator('[data-testid^=chat-row-]').count()).toBe(1)
  await accept.click()
  await until(async () => expect(await boris.see('chat-call').isEnabled()).toBe(true))
  expect([...anna.complaints, ...boris.complaints, ...tab.complaints]).toEqual([])
})

test('somebody who has left the only shared group can still be written to', async ({ visitor }) => {
  const { anna, boris } = await setUpTwoUserChat(visitor)
  await boris.see('chat-menu').click()
  await boris.see('chat-menu-leave-chat').click()
  await boris.page.getByRole('button', { name: 'Leave', exact: true }).click()

  await anna.see('chat-menu').click()
  await anna.see('chat-menu-view-participants').click()
  // Boris has left, so his row is looked for among the former members.
  await anna.see('participants-former').click()
  await anna.page
    .getByTestId(/^participant-row-/)
    .filter({ hasText: 'Boris' })
    .click()
  await anna.see('person-write').click()
  await boris.page
    .getByTestId(/^knock-card-/)
    .getByText('Anna')
    .first()
    .waitFor()
})

test('two people who write to each other at the same moment need not accept anything', async ({
  visitor,
}) => {
  const { anna, boris, both } = await setUpTwoUserChat(visitor)
  // Both cards are opened first, one after the other, so that just one click each is left. Those
  // clicks then go out together, before either person has seen a request from the other.
  for (const [person, other] of [
    [anna, 'Boris'],
    [boris, 'Anna'],
  ] as const) {
    await person.see('chat-subtitle').click()
    await person.page
      .getByTestId(/^participant-row-/)
      .filter({ hasText: other })
      .click()
    await person.see('person-write').waitFor()
  }
  await Promise.all(both.map((person) => person.see('person-write').click()))
  await Promise.all([anna.isIn('Boris'), boris.isIn('Anna')])
  // Each has founded a chat. Both go on in the same one, with what they have typed.
  for (const person of both) await person.see('message-input').fill('Typed')
  // The open chat is read from the page's address, which is how the test notices that a person has
  // been moved to another chat.
  const chatOf = ({ page }: Visitor) => new URL(page.url()).searchParams.get('chatId')
  await until(() => expect(chatOf(anna)).toBe(chatOf(boris)))
  // One of the two has to change chats, and the draft must move along. It is read only after the
  // chat ids agree, since before that it could still be the text in the abandoned chat.
  for (const person of both) expect(await person.see('message-input').inputValue()).toBe('Typed')
  await anna.say('From Anna')
  await boris.page
    .getByTestId(/^chat-row-/)
    .getByText('From Anna')
    .waitFor()
  await boris.say('From Boris')
  await anna.see('chat-back').click()
  await anna.page
    .getByTestId(/^chat-row-/)
    .getByText('From Boris')
    .waitFor()
  // Two rows are the shared chat and a single direct one. A third would mean that one of the two
  // chats founded at the same moment was left behind.
  for (const { page } of both) expect(await page.getByTestId(/^chat-row-/).count()).toBe(2)
  for (const person of both)
    await person.see('knock-requests-section').waitFor({ state: 'detached' })
  expect([...anna.complaints, ...boris.complaints]).toEqual([])
})

test('a blocked person must be unblocked before they can be written to', async ({ visitor }) => {
  const { anna, boris } = await setUpTwoUserChat(visitor)
  // Starts from the open chat and its subtitle, so any card opened before must be closed by then.
  // That is why the first block waits for the card to hide.
  const openCard = async () => {
    await anna.see('chat-subtitle').click()
    await anna.page
      .getByTestId(/^participant-row-/)
      .filter({ hasText: 'Boris' })
      .click()
  }
  await openCard()
  await anna.see('participant-block').click()
  await anna.page.getByRole('button', { name: 'Block', exact: true }).click()
  await anna.see('participant-card').waitFor({ state: 'hidden' })

  await openCard()
  await anna.see('person-write').click()
  // Writing to a blocked person first asks to unblock them. The request reaches Boris only after
  // this answer.
  await anna.page.getByRole('button', { name: 'Unblock', exact: true }).click()
  await boris.see('sidebar-knocks').waitFor()
  await boris.page.getByRole('button', { name: 'Accept', exact: true }).click()
  await boris.isIn('Anna')
  await boris.say('Hello')
  await anna.message('Hello').waitFor()

  await openCard()
  await anna.see('participant-block').click()
  await anna.page.getByRole('button', { name: 'Block', exact: true }).click()
  // The chat says why no answers come, and the card where to change that.
  await anna.see('blocked-peer').waitFor()
  await openCard()
  await anna.see('participant-unblock-place').getByText('Privacy').waitFor()
  await anna.see('participant-card-close').click()
  await anna.see('unblock-peer').click()
  await anna.see('blocked-peer').waitFor({ state: 'detached' })
  // Sent after the unblocking, so its arrival shows that messages flow again and not only that the
  // notice has gone.
  await boris.say('Still there?')
  await anna.message('Still there?').waitFor()
})

test('a chat whose request the relay refuses waits for the invite link to be opened', async ({
  visitor,
  relay,
}) => {
  // Set before the chat is founded, so the request made further down meets the refusal.
  relay.set({ knocks: 'knock_disabled' })
  const { anna } = await setUpTwoUserChat(visitor)
  await anna.see('chat-menu').click()
  await anna.see('chat-menu-view-participants').click()
  await anna.page
    .getByTestId(/^participant-row-/)
    .filter({ hasText: 'Boris' })
    .click()
  await anna.see('person-write').click()
  const awaiting = anna.see('activity-awaiting-peer')
  // The first test waits for "to accept" at this place. Here no request got through, so the text
  // must name the invite link as the way in.
  await awaiting.getByText('Waiting for Boris to open your invite link').waitFor()
})
