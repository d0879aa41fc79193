/*
 * Checks that a reset or an account replacement leaves the device in a clear state, even when
 * several tabs are open or one closes halfway. The first test wipes the device from one tab while
 * messages keep arriving, then searches the storages from each tab. The other two replace Boris's
 * account with Anna's from a file. `importBesideBoris` takes them up to the password, and what
 * follows depends on whether the user confirms, closes the tab or cancels.
 */
import type { Page } from 'playwright'
import { expect } from 'vitest'
import { until } from '../support/until'
import { unpackAccountFile } from '@/keys/account-file/account-file-text'
import { accountFileFixture, ANNAS_FILE_PASSWORD } from '../support/account-files'
import { accessibilityFaults } from './support/accessibility'
import { readTable } from './support/people'
import { readStorages } from './support/read-storages'
import { PHONE, setUpTwoUserChat, test, Visitor } from './support/screens'

test('a reset leaves nothing of the account on the device, whatever its other tabs do', async ({
  visitor,
}) => {
  const { anna, boris } = await setUpTwoUserChat(visitor, 'Secret tea')
  await anna.say('Hello')
  await boris.message('Hello').waitFor()
  // The id is read while the chat is open, because after the reset it is searched for in the
  // storages.
  const chat = new URL(boris.page.url()).searchParams.get('chatId')!
  // Tabs of one context share their storage. One of them shows the chat and another does the
  // reset, while the first holds a draft.
  const [reading, resetting] = [await boris.context.newPage(), await boris.context.newPage()]
  await reading.goto(boris.page.url())
  await reading.getByTestId('msg-text').getByText('Hello').waitFor()
  await resetting.goto('/profile/service')
  await boris.see('message-input').fill('A secret draft')

  // This is deliberately not awaited yet: the twenty messages arrive while the device is being
  // wiped, when a tab could write them back into storage.
  const sending = (async () => {
    for (let count = 0; count < 20; count++) await anna.say(`Secret ${count}`)
  })()
  await resetting.getByTestId('reset-app-button').click()
  await resetting.getByRole('button', { name: 'Delete Everything' }).click()
  const tabs = [boris.page, reading, resetting]
  // The tabs that did not start the reset must end up on the welcome screen too.
  for (const tab of tabs) await tab.getByTestId('welcome-card').waitFor()
  // The storages are inspected after the last message has gone out, so late arrivals are covered
  // as well.
  await sending
  for (const tab of tabs) {
    const stored = await tab.evaluate(readStorages)
    // Ignoring case, the pattern covers the chat's title, the draft and the messages, such as
    // 'Secret tea', 'A secret draft' and 'Secret 7'.
    expect(stored).not.toMatch(/Boris|secret/i)
    expect(stored).not.toContain(chat)
  }
})

async function typePassword(page: Page, password = ANNAS_FILE_PASSWORD): Promise<void> {
  const dialog = page.getByTestId('import-password-dialog')
  await dialog.locator('input').fill(password)
  await dialog.getByRole('button', { name: 'Import' }).click()
}

async function importBesideBoris({ page, see }: Visitor, text: string): Promise<void> {
  // The promise is created before the clicks and awaited after them, so the chooser cannot open
  // unnoticed.
  const picker = page.waitForEvent('filechooser')
  await see('avatar-keys-Boris').click()
  await page.getByRole('button', { name: 'Import Avatar Backup' }).click()
  const file = { name: 'anna.kiv.json', mimeType: 'application/octet-stream' }
  await (await picker).setFiles({ ...file, buffer: Buffer.from(text) })
  await typePassword(page)
}

test('an account replacement whose tab was closed is finished in another one', async ({
  visitor,
}) => {
  const boris = await visitor('Boris', PHONE)
  await boris.page.goto('/')
  await boris.createIdentity()
  // Leaving the page any earlier would cut the creation off.
  await until(async () => expect(await readTable(boris.page, 'avatars')).toHaveLength(1))
  await boris.page.goto('/profile/account')
  const other = await boris.context.newPage()
  // The second tab gets a visitor of its own, which collects the complaints of that page.
  const { complaints } = new Visitor('Boris', other, boris.context)
  await other.goto('/')

  const file = accountFileFixture('account.kiv.json')
  const chatKeys = { entries: 'damaged', salt: 'damaged' }
  // Only the chat keys are damaged; the rest of the file is still readable. The import must be
  // refused while Boris's account exists, and the next attempt relies on that, as it clicks his
  // avatar again.
  const damaged = JSON.stringify({ ...unpackAccountFile(file), chatKeys })
  await importBesideBoris(boris, Buffer.from(damaged).toString('base64'))
  await boris.page.getByText('The file cannot be parsed').waitFor()
  await importBesideBoris(boris, file)
  await boris.page.getByRole('button', { name: 'Delete and import' }).click()
  await boris.see('import-password-dialog').waitFor()
  // The tab closes after the deletion was confirmed and before the password for the new account
  // was typed, so the replacement is left half done.
  await boris.page.close()

  expect(complaints).toEqual([])
  await other.getByTestId('device-reset-elsewhere-reload').click()
  await other.getByTestId('reimport-orphan').waitFor()
  expect(await accessibilityFaults(other)).toEqual([])
  await other.getByTestId('reimport-orphan-continue').click()
  // A wrong password must not end the import: the same dialog takes the right one afterwards.
  await typePassword(other, 'A slip of the finger')
  await other.getByText('Wrong password').waitFor()
  await typePassword(other)
  await other.getByText('Account imported').waitFor()
  // The new account is opened after the import has finished, as leaving the page earlier could
  // interrupt it.
  await other.getByTestId('reimport-importing').waitFor({ state: 'hidden' })
  await other.goto('/profile/account')
  await other.getByTestId('avatar-name-Anna').waitFor()
})

test('a cancelled account replacement says that no account was imported', async ({ visitor }) => {
  const boris = await visitor('Boris', PHONE)
  await boris.page.goto('/')
  await boris.createIdentity()
  // As in the test before, the identity must be stored before the page is left.
  await until(async () => expect(await readTable(boris.page, 'avatars')).toHaveLength(1))
  await boris.page.goto('/profile/account')
  await importBesideBoris(boris, accountFileFixture('account.kiv.json'))
  await boris.page.getByRole('button', { name: 'Delete and import' }).click()
  const dialog = boris.see('import-password-dialog')
  // When this dialog shows, the old account is already gone. Cancelling cannot bring it back, so
  // the user is told so and lands on the welcome screen.
  await dialog.getByText('The old account is deleted').waitFor()
  await dialog.getByRole('button', { name: 'Cancel' }).click()
  await boris.page.getByText('the one from the file was not imported').waitFor()
  await boris.see('welcome-card').waitFor()
})
