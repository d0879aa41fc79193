/*
 * Plays everyday actions on desktop and phone screens and checks where the user ends up: which
 * chat or list Back leads to, where the timeline stands, and what has the focus. Each test sets up
 * its own visitors, usually by creating an identity and a chat through the UI. Because the UI
 * reacts with a delay, the steps wait for a visible result before the next action or check. Clicks
 * with `trial` do not press anything: they only wait until the element could be clicked, which
 * shows that nothing covers it.
 */
import { expect } from 'vitest'
import { until } from '../support/until'
import { accessibilityFaults } from './support/accessibility'
import { readTable } from './support/people'
import { DESKTOP, PHONE, setUpTwoUserChat, test, type Visitor } from './support/screens'

/**
 * The scroller stands at 0 at the newest message, and positions above it may be negative, so -200
 * means 200 pixels away.
 */
const distanceFromBottom = (visitor: Visitor) =>
  visitor.see('messages-scroll-wrapper').evaluate(({ scrollTop }) => Math.abs(scrollTop))

// The same Back has two outcomes. On a desktop it also leads from Coffee to the earlier chat,
// while on a phone it only closes the dialog and Coffee stays.
test.for([
  { name: 'desktop', device: DESKTOP, afterBack: 'Tea' },
  { name: 'phone', device: PHONE, afterBack: 'Coffee' },
])('Back closes the invite dialog on a $name', async ({ device, afterBack }, { visitor }) => {
  const anna = await visitor('Anna', device)
  await anna.page.goto('/')
  await anna.createIdentity()
  await anna.createChat('Tea')
  // The dialog for the first chat has to be gone, or the next name could be typed into the old
  // input.
  await anna.see('chat-name-input').waitFor({ state: 'hidden' })
  await anna.page.keyboard.press('Control+k')
  await anna.see('chat-name-input').locator('input').fill('Coffee')
  await anna.see('create-chat-submit').click()
  await anna.isIn('Coffee')

  await anna.see('chat-invite').click()
  await anna.see('invite-modal-subtitle').getByText('Coffee').waitFor()
  expect(await accessibilityFaults(anna.page)).toEqual([])
  await anna.page.evaluate(() => history.back())
  await anna.see('invite-modal').waitFor({ state: 'hidden' })
  await anna.isIn(afterBack)
  // The link must name the chat that is now on screen, so this would catch a title and an invite
  // that disagree.
  expect(new URL(await anna.copyLink()).searchParams.get('name')).toBe(afterBack)
})

test('Back on a phone closes a dialog, then leads from any chat to the list, and then out', async ({
  visitor,
}) => {
  const [anna, boris] = await Promise.all([visitor('Anna', DESKTOP), visitor('Boris', PHONE)])
  await anna.page.goto('/')
  await anna.createIdentity()
  await anna.createChat('Tea')
  await boris.openInvite(await anna.copyLink())
  await boris.createIdentity()

  await boris.see('chat-invite').click()
  await boris.see('invite-modal-subtitle').waitFor()
  await boris.page.evaluate(() => history.back())
  await boris.see('invite-modal').waitFor({ state: 'hidden' })
  await boris.isIn('Tea')

  await boris.page.keyboard.press('Control+k')
  await boris.see('chat-name-input').locator('input').fill('Coffee')
  await boris.see('create-chat-submit').click()
  await boris.isIn('Coffee')
  await boris.choose('Tea')
  // Boris has gone from Tea to Coffee and back to Tea, yet a single Back must reach the list.
  // Visited chats must not pile up in the history.
  await boris.page.evaluate(() => history.back())
  await boris.page.waitForURL('/')
  await boris.see('sidebar-create-chat').waitFor()
  // Leaving the page at once would fail the call.
  await boris.page.evaluate(() => void setTimeout(() => history.back()))
  // The blank page is where the browser tab was before it opened the application, so Back has left
  // the application altogether.
  await boris.page.waitForURL('about:blank')
})

test('Back from the settings leads a phone to the chat list if they were opened there', async ({
  visitor,
}) => {
  const anna = await visitor('Anna', PHONE)
  await anna.page.goto('/')
  await anna.createIdentity()
  await anna.createChat('Tea')
  await anna.isIn('Tea')
  // The settings have to be opened from the chat list, since the test is about returning there.
  await anna.page.evaluate(() => history.back())
  await anna.see('sidebar-tab-settings').click()
  await anna.see('settings-nav-security').click()
  await anna.see('export-account-button').click({ trial: true })
  // One Back has to undo two steps, the settings tab and the security section within it.
  await anna.page.evaluate(() => history.back())
  await anna.see('sidebar-create-chat').click({ trial: true })
})

test('a new member starts at the newest message, with the history read', async ({ visitor }) => {
  const [anna, boris] = await Promise.all([visitor('Anna', DESKTOP), visitor('Boris', PHONE)])
  await anna.page.goto('/')
  await anna.createIdentity()
  await anna.createChat('Tea')
  const link = await anna.copyLink()
  await anna.sendNumbers(1, 100)

  await boris.openInvite(link)
  // Without the focus the timeline marks nothing as read, so only the join's own mark counts.
  await boris.focus(false)
  await boris.createIdentity()
  await boris.message('100').waitFor()
  await until(async () => {
    // The read marks count only once the whole history is there. The numbers alone make 100 rows,
    // and the table must hold more than that.
    expect((await readTable(boris.page, 'messagesView')).length).toBeGreaterThan(100)
    // The chat, and the account's storage chat.
    const bothRead = [{ unreadCount: 0 }, { unreadCount: 0 }]
    // `toMatchObject` also compares the length of an array, so exactly two chats are expected.
    expect(await readTable(boris.page, 'chats')).toMatchObject(bothRead)
  })
  expect(await boris.see('new-messages-divider').count()).toBe(0)
  expect(await distanceFromBottom(boris)).toBe(0)
})

test('sending scrolls to the own message, unless it answers one far above', async ({ visitor }) => {
  const { anna, boris, both } = await setUpTwoUserChat(visitor)
  await anna.sendNumbers(1, 60)
  for (const person of both) {
    await until(async () => {
      // The scroll is repeated in each attempt, because messages that are still arriving can move
      // the end of the timeline.
      await person.scroll(5000)
      expect(await person.texts()).toContain('60')
      expect(await distanceFromBottom(person)).toBe(0)
    })
    await person.scroll(-200)
    await person.say(`Near, ${person.name}`)
    await person.message(`Near, ${person.name}`).waitFor()
    await expect.poll(() => distanceFromBottom(person)).toBe(0)
  }

  // One scroll of 600 pixels from the bottom cannot pass 1000, so this takes at least two
  // attempts: 600, then up to 1200.
  await until(async () => {
    await boris.scroll(-600)
    expect(await distanceFromBottom(boris)).toBeGreaterThan(1000)
  })
  await boris.useMessageMenu('20', 'reply')
  await boris.say('Far')
  // Boris is far above his own reply, so its arrival at Anna is the sign that it was sent. Only
  // then does his unchanged position mean something.
  await anna.message('Far').waitFor()
  expect(await distanceFromBottom(boris)).toBeGreaterThan(1000)
  // From the same distance, a message that answers nothing must bring him back to the bottom.
  await boris.say('Here')
  await boris.message('Here').waitFor()
  await expect.poll(() => distanceFromBottom(boris)).toBe(0)
})

test('the timeline is one Tab stop, and nobody counts as connected without a relay', async ({
  visitor,
  relay,
}) => {
  const { boris, both } = await setUpTwoUserChat(visitor)
  for (const text of ['One', 'See https://a.example', 'Three']) await boris.say(text)
  await boris.message('Three').waitFor()
  await boris.see('message-input').focus()
  const focused = boris.page.locator(':focus')
  // Shift+Tab enters the timeline at its newest row, the arrow moves to the row above, and Tab
  // goes into that row's link. The patterns match only the start of a row, whose text may continue
  // after the message.
  for (const [key, text] of [
    ['Shift+Tab', /^Three/],
    ['ArrowUp', /^See/],
    ['Tab', /^a\.example$/],
  ] as const) {
    await boris.page.keyboard.press(key)
    expect(await focused.innerText()).toMatch(text)
  }
  // The next Tab must leave the timeline instead of stopping at the row of the third message.
  await boris.page.keyboard.press('Tab')
  expect(await focused.getAttribute('data-testid')).toBe('message-input')

  // After a few seconds, "No connection" takes the place of the count.
  await Promise.all([
    relay.stop(),
    ...both.map((person) => person.see('chat-subtitle').getByText('1 of 2').waitFor()),
  ])
})

test("a phone's start draws the welcome card only below the chat list", async ({ visitor }) => {
  const anna = await visitor('Anna', PHONE)
  await anna.page.goto('/')
  await anna.createIdentity()
  await anna.createChat('Tea')
  // An init script runs in each new document before the page's own scripts, so the observer is in
  // place for the first drawing after the next `goto`.
  await anna.context.addInitScript(() => {
    const observer = new MutationObserver(() => {
      if (!document.querySelector('[data-testid=pool-welcome]')) return
      // Only the first appearance of the card is judged. If the menu is not open at that moment,
      // the logged error is expected to turn up in `complaints` below.
      observer.disconnect()
      if (!document.querySelector('ion-menu.show-menu')) console.error('Welcome card shown')
    })
    observer.observe(document, { childList: true, subtree: true })
  })
  await anna.page.goto('/')
  // The row becomes clickable once the list is up, so the complaints are not read too early.
  await anna.page.locator('[data-testid^=chat-row-]', { hasText: 'Tea' }).click({ trial: true })
  expect(anna.complaints).toEqual([])

  // Without a chat to show, the screen is not left empty.
  await anna.page.keyboard.press('Escape')
  await anna.page.locator('ion-menu.show-menu').waitFor({ state: 'detached' })
  await anna.see('pool-welcome').waitFor()
})
