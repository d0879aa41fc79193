import { expect, vi } from 'vitest'
import { accountFileFixture, ANNAS_FILE_PASSWORD } from '../support/account-files'
import { LOCK_PASSWORD } from './support/behind-node'
import { DESKTOP, setUpTwoUserChat, test, type Visitor } from './support/screens'

vi.stubEnv('LOCAL_NODE', 'yes')

async function unlock({ see }: Pick<Visitor, 'see'>, password: string): Promise<void> {
  await see('node-gate-password').fill(password)
  await see('node-gate-submit').click()
}

test('a locked node hides the chats in every tab, until one tab unlocks it', async ({
  visitor,
}) => {
  const { anna, boris } = await setUpTwoUserChat(visitor)
  await boris.say('A secret')
  await anna.message('A secret').waitFor()
  const other = await anna.context.newPage()
  await other.goto(anna.page.url())
  await other.getByTestId('msg-text').getByText('A secret').waitFor()

  anna.node!.node.lock()
  for (const tab of [anna.page, other]) {
    await tab.getByTestId('node-gate-password').waitFor()
    const coversSecret = await tab
      .getByTestId('msg-text')
      .getByText('A secret')
      .evaluate((text) => {
        const { x, y } = text.getBoundingClientRect()
        return !text.contains(document.elementFromPoint(x + 1, y + 1))
      })
    expect(coversSecret).toBe(true)
  }
  await boris.say('While you were away')
  await unlock(anna, 'not the password')
  await anna.see('node-gate-refusal').getByText('Wrong password.').waitFor()
  await anna.see('node-gate-wait').waitFor({ state: 'hidden' })
  await unlock(anna, LOCK_PASSWORD)
  await anna.message('While you were away').waitFor()
  await other.getByTestId('node-gate').waitFor({ state: 'detached' })
  expect(anna.complaints).toEqual([])
})

test('another account replaces that of a node, but not with a wrong lock password', async ({
  visitor,
}) => {
  const anna = await visitor('Anna', DESKTOP)
  const { see, page } = anna
  await page.goto('/')
  await anna.createIdentity()
  await anna.createChat('Tea')
  await page.goto('/profile/security')

  const file = {
    name: 'anna.kiv.json',
    mimeType: 'application/octet-stream',
    buffer: Buffer.from(accountFileFixture('account.kiv.json')),
  }
  async function importFile(): Promise<void> {
    const dialog = see('import-password-dialog')
    await dialog.locator('input').fill(ANNAS_FILE_PASSWORD)
    await dialog.getByRole('button', { name: 'Import' }).click()
  }
  async function replaceWith(lockPassword: string): Promise<void> {
    const picker = page.waitForEvent('filechooser')
    await see('import-account-button').click()
    await (await picker).setFiles(file)
    await importFile()
    await page.getByRole('button', { name: 'Delete and import' }).click()
    await see('confirm-dialog-container').locator('input').fill(lockPassword)
    await page.getByRole('button', { name: 'Delete and import' }).click()
  }
  await replaceWith('not the password')
  await page.getByText('wrong lock password').waitFor()
  expect(anna.node!.node.vault.state).toBe('unsealed')
  await page.waitForTimeout(1000) // the node's pause after a wrong password
  await replaceWith(LOCK_PASSWORD)

  await page.getByRole('button', { name: 'Another password' }).click()
  for (const name of ['password', 'repeat'])
    await see(`confirm-dialog-input-${name}`).fill('sage and thyme')
  await page.getByRole('button', { name: 'OK' }).click()
  await importFile()
  await page.getByText('Account imported').waitFor()
  anna.node!.node.lock()
  await unlock(anna, 'sage and thyme')
  await see('node-gate').waitFor({ state: 'detached' })
})
