/*
 * Imports a saved account while a second tab of the same browser is open. A damaged file and a
 * wrong password come first and must leave nothing behind; then the right password restores the
 * chats, which have to show up in both tabs. Runs with and without a local node differ in a few
 * steps, chosen by anna.node.
 */
import { expect } from 'vitest'
import { accountFileFixture, ANNAS_FILE_PASSWORD } from '../support/account-files'
import { accessibilityFaults } from './support/accessibility'
import { readTable } from './support/people'
import { PHONE, test, Visitor } from './support/screens'

const FILE = accountFileFixture('account.kiv.json')

/**
 * The wait for the file chooser has to start together with the click, or the event could pass
 * before anyone listens. The password is typed after the file is chosen.
 */
async function importFile({ page, see }: Visitor, text: string, password: string): Promise<void> {
  const [picker] = await Promise.all([
    page.waitForEvent('filechooser'),
    see('import-account-button').click(),
  ])
  const file = { name: 'anna.kiv.json', mimeType: 'application/octet-stream' }
  await picker.setFiles({ ...file, buffer: Buffer.from(text) })
  await see('confirm-dialog-input-password').fill(password)
  await page.keyboard.press('Enter')
}

test('an account file restores the account in all tabs, and a bad one says what is wrong', async ({
  visitor,
}) => {
  const anna = await visitor('Anna', PHONE)
  // Shares the browser context with the first tab, and with it the stored data.
  const otherTab = new Visitor('Anna', await anna.context.newPage(), anna.context)
  for (const { page } of [otherTab, anna]) await page.goto('/')
  await anna.see('import-account-button').waitFor()
  expect(await accessibilityFaults(anna.page)).toEqual([])

  // Cutting off the last hundred characters leaves JSON that ends too early, so this fails before
  // the password matters.
  await importFile(anna, FILE.slice(0, -100), ANNAS_FILE_PASSWORD)
  // A new local node gets its lock password first.
  if (anna.node) await anna.page.getByRole('button', { name: 'Yes, the same' }).click()
  await anna.page.getByText('The file cannot be parsed').waitFor()
  await importFile(anna, FILE, 'a guess')
  await anna.page.getByText('Wrong password').waitFor()
  // Neither attempt may have written an avatar.
  expect(await readTable(anna.page, 'avatars')).toEqual([])

  // The file need not be chosen again.
  await anna.see('confirm-dialog-input-password').fill(ANNAS_FILE_PASSWORD)
  // Set up before Enter is pressed, so that the text is checked at the moment the welcome appears.
  // A check made later would find it gone in any case.
  const isImportingWhenWelcomed = anna
    .see('pool-welcome')
    .waitFor()
    .then(() => anna.page.getByText('Importing account').isVisible())
  await anna.page.keyboard.press('Enter')
  await anna.page.getByText('1 avatar(s) imported, 2 chat(s) restored').waitFor()
  const hint = anna.page.getByText('The backup is from June 1, 2025. If a chat that you joined')
  await hint.waitFor()
  // The notice must not cover the restored chats.
  for (const row of await anna.page.locator('[data-testid^=chat-row-]').all())
    await row.click({ trial: true })
  // Had the notice already closed, the trial clicks on the rows would prove nothing about it
  // covering them.
  expect(await hint.isVisible()).toBe(true)
  expect(await isImportingWhenWelcomed).toBe(false)
  // A tab that saw the node empty learns of its account when it connects anew.
  if (anna.node) await otherTab.page.reload()
  for (const { page } of [anna, otherTab])
    for (const title of ['Allotment', 'Seeds'])
      await page.locator('[data-testid^=chat-row-]').filter({ hasText: title }).waitFor()

  // Without a local node, the same file is imported again from the other tab, into an account that
  // exists.
  if (!anna.node) {
    await otherTab.page.goto('/profile/security')
    await importFile(otherTab, FILE, ANNAS_FILE_PASSWORD)
    // The chats are here already, so none is restored.
    await otherTab.page.getByText(/^Account imported!\s*$/).waitFor()
  }
  expect([...anna.complaints, ...otherTab.complaints]).toEqual([])
})
