/*
 * Takes one account through setting, changing and removing a password on its key, while a second
 * tab of the same browser context has to ask for it. The backup downloaded when the password is
 * changed is kept until the end, when a separate phone visitor imports it. By then Anna has
 * removed her password, yet the backup still opens with the one in force when it was made. The
 * invite link copied at the start is what leads the phone into the chat.
 */
import { expect } from 'vitest'
import { accessibilityFaults } from './support/accessibility'
import { DESKTOP, PHONE, test } from './support/screens'

const FIRST_PASSWORD = 'the first one'
const PASSWORD = 'only Anna knows'

test('a key password is asked in every tab, and the backup made with it restores the account', async ({
  visitor,
}) => {
  const anna = await visitor('Anna', DESKTOP)
  await anna.page.goto('/')
  await anna.createIdentity()
  await anna.createChat('Tea')
  const link = await anna.copyLink()
  // A page of the same context shares its storage, so this tab has Anna's account without a login.
  // It is loaded before the password exists, so the question must later reach a tab that is
  // already open.
  const otherTab = await anna.context.newPage()
  await otherTab.goto(anna.page.url())
  await otherTab.getByTestId('message-input').waitFor()

  await anna.page.goto('/profile/security')
  await anna.see('coldkey-password-button').waitFor()
  expect(await accessibilityFaults(anna.page)).toEqual([])
  const setPassword = async (password: string) => {
    await anna.see('confirm-dialog-input-next').fill(password)
    await anna.see('confirm-dialog-input-confirm').fill(password)
    // The wait for the download starts before Enter is pressed, as the event could otherwise fire
    // before anybody listens.
    const [backup] = await Promise.all([
      anna.page.waitForEvent('download'),
      anna.page.keyboard.press('Enter'),
    ])
    return backup
  }
  // Opened before the first password is set, so the loop below proves that its text changes
  // without a reload.
  const samePage = await anna.context.newPage()
  await samePage.goto(anna.page.url())
  await samePage.getByText('The key is here without a password of yours').waitFor()
  await anna.see('coldkey-password-button').click()
  await setPassword(FIRST_PASSWORD)
  for (const tab of [anna.page, samePage])
    await tab.getByText('The key is here, locked with your password.').waitFor()
  await samePage.close()
  await anna.see('coldkey-password-button').click()
  await anna.see('confirm-dialog-input-current').fill(FIRST_PASSWORD)
  // Only this second backup is kept, so the import at the end must take PASSWORD and not
  // FIRST_PASSWORD.
  const backup = await setPassword(PASSWORD)

  // After cancelling the dialog, the user can still unlock the keys from the main screen.
  await otherTab.getByTestId('key-unlock-dialog').waitFor()
  await otherTab.keyboard.press('Escape')
  await otherTab.getByTestId('keys-locked-unlock').click()
  await otherTab.getByTestId('confirm-dialog-input-password').fill(PASSWORD)
  await otherTab.keyboard.press('Enter')
  await otherTab.getByTestId('key-unlock-dialog').waitFor({ state: 'hidden' })
  await otherTab.getByTestId('keys-locked').waitFor({ state: 'hidden' })
  await otherTab.getByTestId('message-input').fill('Signed again')
  await otherTab.keyboard.press('Enter')
  // A reload would return a text that is still being sent to the draft.
  await otherTab.getByTestId('msg-text').getByText('Signed again').waitFor()

  // A question for a password that is gone closes by itself.
  await otherTab.reload()
  await otherTab.getByTestId('key-unlock-dialog').waitFor()
  await anna.see('coldkey-password-drop-button').click()
  await anna.see('confirm-dialog-buttons').getByText('Remove password').click()
  await anna.see('confirm-dialog-input-current').fill(PASSWORD)
  await anna.page.keyboard.press('Enter')
  await anna.page.getByText('Password removed').waitFor()
  await otherTab.getByTestId('key-unlock-dialog').waitFor({ state: 'hidden' })
  await otherTab.getByTestId('message-input').waitFor()
  // `count()` reads once without waiting, so it comes after the message input has shown up.
  expect(await otherTab.getByTestId('keys-locked').count()).toBe(0)

  // The invite is still there after the import, and leads to the restored chat.
  const phone = await visitor('Anna phone', PHONE)
  await phone.openInvite(link)
  const [picker] = await Promise.all([
    phone.page.waitForEvent('filechooser'),
    phone.page.getByText('Import existing account').click(),
  ])
  await picker.setFiles(await backup.path())
  await phone.see('confirm-dialog-input-password').fill(PASSWORD)
  await phone.page.keyboard.press('Enter')
  await phone.isIn('Tea')
  // This text was written after the backup was downloaded, so it cannot come from the file.
  await phone.message('Signed again').waitFor()
})
