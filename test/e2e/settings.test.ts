/*
 * Changes settings in one tab and checks them in a second tab and at another member. Two pages of
 * one browser context share their storage, so what one tab saves has to show up in the other
 * without a reload. The first test also makes writes fail in one tab and follows Back to the chat,
 * while the second has two tabs edit the same pool, avatar and theme at once. The order of steps
 * matters there: both forms are open before either is saved.
 */
import { expect } from 'vitest'
import { until } from '../support/until'
import { accessibilityFaults } from './support/accessibility'
import { DESKTOP, setUpTwoUserChat, test, Visitor } from './support/screens'

/** Makes every write of the local user's row fail. */
function fillDisk(): void {
  const { prototype } = IDBObjectStore
  prototype['put'] = new Proxy(prototype['put'], {
    apply(write, store: IDBObjectStore, args) {
      // Only this store refuses writes, so the page can go on using the rest of its database.
      if (store.name === 'localUsers') throw new DOMException('Full', 'QuotaExceededError')
      return Reflect.apply(write, store, args)
    },
  })
}

test('settings reach other members and tabs, survive a failed write, and Back returns to the chat', async ({
  visitor,
}) => {
  const { anna, boris } = await setUpTwoUserChat(visitor)
  await boris.say('Hello')
  await boris.see('message-input').fill('A draft')

  await boris.see('sidebar-tab-settings').click()
  await boris.see('avatar-edit-Boris').click()
  await boris.see('confirm-dialog-input-avatarName').fill('Boris Lee')
  await boris.page.keyboard.press('Enter')
  await anna.message('Hello').getByText('Boris Lee').waitFor()

  const otherTab = await boris.context.newPage()
  if (!boris.node) {
    // The button can be pressed before the services that it needs have started.
    await otherTab.goto('/profile/service')
    await otherTab.getByTestId('rematerialize-button').click()
    await otherTab.getByText('Chats rebuilt').waitFor()
  }
  await otherTab.goto('/profile/privacy')
  await boris.see('settings-next').click()
  await boris.see('presence-mode-hidden-row').click()
  await otherTab.locator('[data-testid=presence-mode-hidden]:checked').waitFor()
  expect(await accessibilityFaults(otherTab)).toEqual([])

  // The patch affects this tab alone. Boris's first tab can still save, as the change of language
  // below needs.
  await otherTab.evaluate(fillDisk)
  await otherTab.getByTestId('presence-mode-economy-row').click()
  await otherTab.getByText('Could not save the setting').waitFor()
  // The choice has to fall back to the last saved value. isChecked() does not wait, so the message
  // above has to come first.
  expect(await otherTab.getByTestId('presence-mode-hidden').isChecked()).toBe(true)

  await boris.see('settings-nav-language').click()
  await boris.see('locale-ru').click()
  await otherTab.getByTestId('settings-nav-language').getByText('Язык').waitFor()

  // Choosing something far down the page must not scroll the window itself.
  await boris.see('settings-nav-look').click()
  await boris.see('video-note-shape-star').click()
  // The box is measured from the top of the viewport: had the window scrolled by 120 pixels, y
  // would be -120.
  expect(await boris.see('settings-header').boundingBox()).toMatchObject({ y: 0 })

  // Without a local node, the page that lists its linked folders says where to look.
  await otherTab.goto('/profile/folders')
  await otherTab.getByTestId('folder-links-unsupported').waitFor()

  // A single step back has to reach the chat, although several settings pages were opened since.
  await boris.page.goBack()
  await boris.isIn('Tea')
  await until(async () => expect(await boris.see('message-input').inputValue()).toBe('A draft'))
  expect([...anna.complaints, ...boris.complaints]).toEqual([])
})

test('a form saves what was changed in it, and keeps what another tab has saved meanwhile', async ({
  visitor,
}) => {
  const anna = await visitor('Anna', DESKTOP)
  await anna.page.goto('/')
  await anna.createIdentity()
  await anna.see('sidebar-tab-settings').click()
  await anna.see('settings-nav-network').click()
  // A second tab in Anna's own context, so it has her identity without creating one.
  const tab = new Visitor('Anna', await anna.context.newPage(), anna.context)
  await tab.page.goto('/profile/network')

  // Both forms start from the same old values. Opened after the other was saved, a form would
  // already hold the new name and prove nothing.
  for (const { page } of [anna, tab]) await page.getByLabel('Edit Pool').click()
  await tab.see('edit-pool-name').fill('Office')
  await tab.see('edit-pool-submit').click()
  await anna.see('pool-grid').getByText('Office').waitFor()
  // Anna's form was opened with the old name. Saving must write only the icon, or 'Office' would
  // be lost.
  await anna.see('edit-pool-icon').fill('W')
  await anna.see('edit-pool-submit').click()
  await anna.page.getByText('Pool "Office" updated').waitFor()
  await tab.see('pool-grid').getByText('W', { exact: true }).waitFor()
  expect(await tab.see('pool-grid').innerText()).toContain('Office')

  for (const { see } of [anna, tab]) {
    await see('settings-nav-account').click()
    await see('avatar-edit-Anna').click()
  }
  // The same again for the avatar: the tab changes the name, then Anna's older form changes only
  // the color.
  await tab.see('confirm-dialog-input-avatarName').fill('Anna Lee')
  await tab.page.keyboard.press('Enter')
  await anna.see('avatar-grid').getByText('Anna Lee').waitFor()
  await anna.see('confirm-dialog-color-input-avatarColor').fill('#ff0000')
  await anna.page.getByRole('button', { name: 'Save', exact: true }).click()
  await anna.page.getByText('Avatar updated').waitFor()
  expect(await anna.see('avatar-grid').innerText()).toContain('Anna Lee')
  for (const { see } of [anna, tab]) await see('settings-nav-look').click()
  await anna.see('theme-create-button').click()
  await anna.see('theme-editor-name').fill('Sea')
  // The label contains the new name, so this click waits until the theme has reached the tab. From
  // here both edit the same theme.
  await tab.page.getByLabel('Edit theme: Sea').click()
  await anna.see('theme-editor-color-bg').fill('#112233')
  // Nothing is submitted in between: edits pass from one open editor to the other.
  await expect.poll(() => tab.see('theme-editor-color-bg').inputValue()).toBe('#112233')
  await tab.see('theme-editor-name').fill('Night sea')
  await expect.poll(() => anna.see('theme-editor-name').inputValue()).toBe('Night sea')
  // The tab's later change of name must not bring back the color from before Anna's edit.
  expect(await anna.see('theme-editor-color-bg').inputValue()).toBe('#112233')
})
