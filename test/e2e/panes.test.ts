/*
 * Tests two chats shown side by side in one window, where one pane at a time is in use. Opening a
 * chat beside another, pressing Tab or clicking in a pane changes which one that is, and the
 * message field follows it. The tests check that drafts, read marks and message menus stay with
 * the right chat.
 */
import { expect } from 'vitest'
import { until } from '../support/until'
import { setUpTwoUserChat, test, Visitor } from './support/screens'

test('shows two chats side by side, each with its own draft, until a pane is closed', async ({
  visitor,
}) => {
  const { anna, boris } = await setUpTwoUserChat(visitor)
  const { page, see } = boris
  // Locators are looked up at each use, so these can be defined before the panes exist, and the
  // field is that of the pane in use.
  const [left, right, field] = [see('pane-0'), see('pane-1'), see('message-input')]
  await boris.createChat('Walk')
  const otherTab = new Visitor('Boris', await boris.context.newPage(), boris.context)
  await otherTab.page.goto(page.url())
  await otherTab.choose('Tea')
  await otherTab.choose('Walk')
  await page.locator('[data-testid^=chat-row-]', { hasText: 'Tea' }).click({ button: 'right' })
  await see('chat-ctx-open-beside').click()
  await boris.isIn('Tea')
  await field.fill('for Anna')

  await page.keyboard.press('Tab')
  await boris.isIn('Walk')
  // The draft belongs to Tea, so moving to Walk must show an empty field.
  await until(async () => expect(await field.inputValue()).toBe(''))
  await anna.say('Tea is ready')
  await right.getByText('Tea is ready').waitFor()
  // Tea is visible in the right pane though Walk is in use, and that is enough for the message to
  // count as read.
  await anna.message('Tea is ready').and(anna.page.locator('[data-status=read]')).waitFor()
  await boris.say('Note to self')
  await otherTab.message('Note to self').waitFor()
  // The panes belong to one tab: the other shows Walk without a second pane.
  expect(await otherTab.page.getByRole('button', { name: 'Close pane' }).count()).toBe(0)
  await otherTab.page.close()
  await left.getByText('Note to self').waitFor()

  await page.reload()
  await left.getByText('Note to self').waitFor()
  await right.getByText('Tea is ready').click()
  await boris.isIn('Tea')
  await until(async () => expect(await field.inputValue()).toBe('for Anna'))

  await see('pane-close-1').click()
  await boris.isIn('Walk')
  await see('pane-close-0').waitFor({ state: 'detached' })
  expect(await boris.texts()).toEqual(['Note to self'])
})

test('opens the menu of the message that is pressed, although the other chat has a longer draft', async ({
  visitor,
}) => {
  const { boris } = await setUpTwoUserChat(visitor)
  const { page, see } = boris
  await boris.createChat('Walk')
  for (const text of ['keep me', 'delete me']) await boris.say(text)
  await page.locator('[data-testid^=chat-row-]', { hasText: 'Tea' }).click({ button: 'right' })
  await see('chat-ctx-open-beside').click()
  await boris.isIn('Tea')
  await see('message-input').fill('one\ntwo\nthree\nfour')
  await see('pane-0').getByText('delete me').click({ button: 'right' })
  await see('context-menu-delete').click()
  await page.locator('[data-testid^=confirm-dialog-button-destructive]').click()
  await until(async () => expect(await see('pane-0').innerText()).not.toContain('delete me'))
  // This neighbour would have vanished instead if the menu had opened for the wrong message.
  expect(await see('pane-0').innerText()).toContain('keep me')
  await boris.isIn('Walk')
})
