/*
 * Tests a conversation between two users through the screens of the app: messages and their menu,
 * drafts, read receipts, work offline, broken links, hostile text and keyboard use. Most tests
 * start from a shared chat of Anna and Boris, let one of them act, and wait for the result on the
 * other's screen. Where something must not happen, the test first waits a fixed time, because an
 * immediate check would pass too early. Many also end by requiring that the pages collected no
 * complaints.
 */
import { expect } from 'vitest'
import { until, untilStable } from '../support/until'
import { LOCK_PASSWORD } from './support/behind-node'
import { readTable } from './support/people'
import { waitForTexts, DESKTOP, setUpTwoUserChat, rowsInView, test } from './support/screens'

test('two users send, reply to, edit and delete messages', async ({ visitor }) => {
  const { anna, boris, both } = await setUpTwoUserChat(visitor)
  // Both send at the same moment, so either message may come first. The sorted copy checks that
  // both are there, and the unsorted list checks that Boris sees the same order as Anna.
  await Promise.all([anna.say('Tea?'), boris.say('Hello!')])
  await until(async () => {
    const texts = await anna.texts()
    expect([...texts].sort()).toEqual(['Hello!', 'Tea?'])
    expect(await boris.texts()).toEqual(texts)
  })

  await boris.useMessageMenu('Tea?', 'reply')
  await boris.say('With lemon')
  // The reply quotes its target, so the text 'Tea?' has to be found inside the row of the reply.
  await anna.message('With lemon').getByText('Tea?').waitFor()
  await boris.useMessageMenu('With lemon', 'edit')
  await boris.say('With mint')
  await anna.message('With mint').getByText('(edited)').waitFor()
  await anna.useMessageMenu('Tea?', 'delete')
  await boris.message('Tea?').waitFor({ state: 'detached' })
  // The reply outlives the message it answered, and its edited text replaces the old one.
  await waitForTexts(both, ['Hello!', 'With mint'])
  for (const { complaints } of both) expect(complaints).toEqual([])
})

test('a reload keeps the scroll position, the draft and the reply target', async ({ visitor }) => {
  const { anna, boris, both } = await setUpTwoUserChat(visitor)
  await anna.sendNumbers(1, 60)
  await boris.message('60').waitFor()
  await boris.useMessageMenu('60', 'reply')
  await boris.see('message-input').fill('Not sent yet')
  // Anna's own row has to be rendered before her list is scrolled and measured.
  await anna.message('59').waitFor()
  for (const person of both) await person.scroll(-700)

  for (const person of both) {
    const { page } = person
    // The unread divider disappears on reload and moves the rows below it, so compare only the
    // first row.
    const [before] = await rowsInView(person)
    // An init script runs before the scripts of the next page load. The observer therefore also
    // catches a join button that appears during loading and is gone again by the time the rows are
    // back.
    await page.addInitScript(() => {
      const shown = { cards: 0 }
      Object.assign(globalThis, { shown })
      new MutationObserver(() => {
        if (document.querySelector('[data-testid=join-chat-button]')) shown.cards++
      }).observe(document, { childList: true, subtree: true })
    })
    await page.reload()
    // Restoring the position takes a while after the reload, so the first visible row is polled
    // until it equals the one from before.
    await until(async () => expect((await rowsInView(person))[0]).toEqual(before))
    expect(await page.evaluate('shown.cards')).toBe(0)
  }
  expect(await boris.see('message-input').inputValue()).toBe('Not sent yet')
  await boris.see('reply-preview').getByText('60').waitFor()
})

test('marks messages as read only when the user can see them', async ({ visitor }) => {
  const { anna, boris, both } = await setUpTwoUserChat(visitor)
  // The chat's id is part of the test id of its unread badge, and the page address is where it can
  // be read.
  const chat = new URL(anna.page.url()).searchParams.get('chatId')!
  const unread = boris.see(`chat-unread-${chat}`)
  // The pause comes first because this checks that no receipt arrives. Without it the status would
  // still be 'sent' simply because a receipt was on its way.
  const isSent = async (...texts: string[]) => {
    await boris.page.waitForTimeout(2500)
    for (const text of texts)
      expect(await anna.message(text).getAttribute('data-status')).toBe('sent')
  }
  // Both locators must match the same element, so this waits until the row of this text has the
  // status 'read'.
  const isRead = (text: string) =>
    anna.message(text).and(anna.page.locator('[data-status=read]')).waitFor()

  // Boris is in another chat, and then in another application.
  await boris.createChat('Work')
  await anna.say('one')
  await anna.say('two')
  await unread.getByText('2').waitFor()
  // Focus is taken away before the chat is opened. The divider then proves that the messages are
  // on the screen, while the badge stays at 2 because nobody is looking.
  await boris.focus(false)
  await boris.choose('Tea')
  await boris.see('new-messages-divider').waitFor()
  await isSent('one', 'two')
  await unread.getByText('2').waitFor()
  // Getting the focus back is enough to mark both messages as read, with no click or scroll.
  await boris.focus(true)
  await Promise.all([isRead('one'), isRead('two')])
  await unread.waitFor({ state: 'detached' })

  // The invite dialog covers the chat, so a message that arrives behind it must stay unread until
  // the dialog is closed.
  await boris.see('chat-invite').click()
  await boris.see('generate-invite-button').waitFor()
  await anna.say('three')
  await isSent('three')
  await boris.see('invite-modal-close').click()
  await isRead('three')

  // Reading in one tab clears the unread count in the other.
  await boris.choose('Work')
  // A page of the same browser context shares its storage with the first one. It opens at the same
  // address, the chat 'Work', so neither tab shows 'Tea' when the next message comes.
  const other = await boris.context.newPage()
  await other.goto(boris.page.url())
  await anna.say('four')
  const elsewhere = other.getByTestId(`chat-unread-${chat}`)
  // Both badges must have appeared before one tab reads the message. Otherwise the wait for the
  // other badge to go away could succeed before it was ever shown.
  await Promise.all([unread.waitFor(), elsewhere.waitFor()])
  await boris.choose('Tea')
  await isRead('four')
  await elsewhere.waitFor({ state: 'detached' })

  // Read receipts are not sent again after a reload.
  const events = await untilStable(
    async () => (await readTable(boris.page, 'rawEvents')).length,
    2000,
  )
  await boris.page.reload()
  await boris.message('four').waitFor()
  // A repeated receipt would need some time to be stored, so the count is compared after three
  // seconds.
  await boris.page.waitForTimeout(3000)
  expect(await readTable(boris.page, 'rawEvents')).toHaveLength(events)
  for (const { complaints } of both) expect(complaints).toEqual([])
})

test('delivers messages written offline exactly once and in order', async ({ relay, visitor }) => {
  const { anna, boris, both } = await setUpTwoUserChat(visitor)
  // The status is polled, because a message may take a moment to appear in the list.
  const isPending = (...texts: string[]) =>
    until(async () => {
      for (const text of texts)
        expect(await anna.message(text).getAttribute('data-status')).toBe('pending')
    })

  // A short disconnect does not show the offline banner.
  relay.client('Anna').cut({ abrupt: true, outMs: 1500 })
  await boris.say('Are you there?')
  await anna.message('Are you there?').waitFor()
  expect(await anna.see('offline-banner').count()).toBe(0)

  // From here on the relay is down for both users, so what Anna writes can stay only on her
  // device.
  await relay.stop()
  const gone = Date.now()
  await anna.say('one')
  await anna.say('two')
  await anna.see('offline-banner').waitFor({ state: 'attached' })
  // The banner has to hold back for more than 4.5 seconds, which is why the cut of 1.5 seconds
  // above did not bring it up.
  expect(Date.now() - gone).toBeGreaterThan(4500)
  await isPending('one', 'two')
  // With the relay still stopped, the two messages can come back after the reload only from local
  // storage.
  await anna.page.reload()
  await isPending('one', 'two')
  await anna.say('three')
  await isPending('three')

  await relay.start()
  // The whole list is compared, so a message delivered twice or out of order would fail here just
  // as a lost one would.
  await waitForTexts(both, ['Are you there?', 'one', 'two', 'three'])
  await until(async () => expect(await anna.page.locator('[data-status=pending]').count()).toBe(0))
  for (const { complaints } of both) expect(complaints).toEqual([])
})

test('shows an error for a URL with an unknown chat, and still opens other chats', async ({
  visitor,
}) => {
  const boris = await visitor('Boris', DESKTOP)
  await boris.page.goto('/')
  await boris.createIdentity()
  await boris.createChat('Work')
  // One id has the three parts of a chat address but names an unknown chat, and the other has no
  // such form. Both must lead to the same error.
  for (const chat of ['dev:nobody:111111111111', 'nonsense']) {
    await boris.page.goto(`/?chatId=${chat}`)
    await boris.see('chat-open-failed-reason').getByText('Chat unavailable').waitFor()
    // Trying again cannot help for such a chat, so the error has to come back instead of an
    // endless wait.
    await boris.see('chat-open-retry').click()
    await boris.see('chat-open-failed-reason').waitFor()
    await boris.choose('Work')
    await boris.say(`Not ${chat}`)
    await boris.message(`Not ${chat}`).waitFor()
  }
})

test('delivers HTML, right-to-left and very long texts intact, without executing anything', async ({
  visitor,
}) => {
  // The title carries markup as well, since the chat's name is shown in other places than its
  // messages.
  const title = '<img src=x onerror="document.title=1"> & Чай'
  const { anna, boris, both } = await setUpTwoUserChat(visitor, title)
  const texts = [
    '<img src=x onerror="document.title=1"><b>bold?</b>',
    'javascript:document.title=1',
    'שלום, world! مرحبا 123',
    'a'.repeat(10_000),
  ]
  for (const text of texts) await anna.say(text)
  // Paste about 3 MiB at once.
  texts.push('Чай с лимоном. '.repeat(120_000))
  // The value is set directly and announced with an input event, because typing 1.8 million
  // characters key by key would take far too long.
  await anna.see('message-input').evaluate((field: HTMLTextAreaElement, text) => {
    field.value = text
    field.dispatchEvent(new InputEvent('input', { bubbles: true }))
  }, texts.at(-1)!)
  await anna.see('send-button').click()
  // The table is read instead of the screen, where a list may render just some rows. Comparing an
  // index with -1 also keeps a failure readable: it names the position of the first missing text
  // and does not print megabytes.
  await until(async () => {
    const rows = (await readTable(boris.page, 'messagesView')) as { content: string }[]
    const arrived = new Set(rows.map(({ content }) => content))
    expect(texts.findIndex((text) => !arrived.has(text))).toBe(-1)
  })
  // An image's error handler runs some time after the image is inserted, so markup that came alive
  // gets a chance to show itself.
  await anna.page.waitForTimeout(1500)
  for (const { page, complaints } of both) {
    // Each payload would set the title to '1' if it ran.
    expect(await page.title()).not.toBe('1')
    expect(await page.locator('[href^=javascript]').count()).toBe(0)
    // The unbroken run of 10,000 letters has to wrap. If it did not, the document would be wider
    // than the window and the difference above zero.
    expect(await page.evaluate('document.scrollingElement.scrollWidth - innerWidth')).toBe(0)
    // The longest text fills more than one sync frame, which is logged if the members compare now.
    expect(complaints.filter((line) => !line.includes('exceeds a frame'))).toEqual([])
  }
})

test('sign-up, chat creation, inviting, sending and editing work by keyboard alone', async ({
  visitor,
}) => {
  const { page, see, message, isIn, complaints, lockFields } = await visitor('Anna', DESKTOP)
  const { keyboard } = page
  // The focused element may lie inside the one that carries the test id, so the nearest ancestor
  // with an id counts, or the element itself.
  const focused = () =>
    page.evaluate(() =>
      document.activeElement?.closest('[data-testid]')?.getAttribute('data-testid'),
    )
  // Presses Tab until the wanted element has the focus, and not at all if it already has it. The
  // check fails when steps gets to 20, so a control may be at most 20 presses away and an
  // unreachable one cannot loop forever.
  const reach = async (testId: string) => {
    for (let steps = 0; (await focused()) !== testId; steps++) {
      expect(steps).toBeLessThan(20)
      await keyboard.press('Tab')
    }
  }
  await page.goto('/')
  await see('welcome-card').waitFor()
  await reach('avatar-name-input')
  await keyboard.type('Anna')
  for (const field of lockFields) {
    await reach(field)
    await keyboard.type(LOCK_PASSWORD)
  }
  await keyboard.press('Enter')
  await see('pool-welcome-create').waitFor()

  await keyboard.press('Control+k')
  await see('chat-name-input').waitFor()
  await reach('chat-name-input')
  await keyboard.type('Tea')
  await reach('create-chat-submit')
  await keyboard.press('Enter')
  await isIn('Tea')
  // Once the dialog has faded out, the input gets the focus again.
  await see('create-chat-modal').waitFor({ state: 'hidden' })
  await until(async () => expect(await focused()).toBe('message-input'))

  // Tab passes over the button while the members are loading.
  await see('chat-invite').and(page.locator(':enabled')).waitFor()
  await reach('chat-invite')
  await keyboard.press('Enter')
  await see('generate-invite-button').waitFor()
  await reach('generate-invite-button')
  await keyboard.press('Enter')
  await see('invite-link-display').waitFor()
  // The button that copies the link has the focus now.
  await keyboard.press('Enter')
  await until(async () =>
    expect(await page.evaluate(() => navigator.clipboard.readText())).toContain('/invite/'),
  )
  await keyboard.press('Escape')
  await see('invite-modal').waitFor({ state: 'hidden' })
  // Closing the dialog must return the focus to the button that opened it, or a keyboard user
  // would lose their place.
  expect(await focused()).toBe('chat-invite')

  await reach('message-input')
  await keyboard.type('Tea')
  await keyboard.press('Enter')
  await message('Tea').waitFor()
  // The edit starts after the message has left the device.
  await until(async () => expect(await message('Tea').getAttribute('data-status')).toBe('sent'))
  // In the empty input, the up arrow opens the last own message for editing. The cursor stands
  // behind its text, so typing '!' turns 'Tea' into 'Tea!'.
  await keyboard.press('ArrowUp')
  await see('edit-preview').waitFor()
  await keyboard.type('!')
  await keyboard.press('Enter')
  await message('Tea!').waitFor()
  expect(complaints).toEqual([])
})
