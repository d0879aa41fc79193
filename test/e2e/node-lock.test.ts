/*
 * Browser tests of what happens to Anna's pages, calls, recordings and stored data when her local
 * node is locked, stopped, given another account or erased. The tests lock the node either through
 * the page or by calling it directly, and then look at the gate that covers the page. Most of them
 * get back in with the lock password or a PIN and check what has survived. One test runs a phone's
 * shell instead, whose background service needs its own access to the node.
 */
import { expect, vi } from 'vitest'
import { installShell } from '@dev/shell/install'
import { withNode } from '@dev/shell/node'
import { startPhoneShell } from '@dev/shell/phone'
import { configScript, devConfig } from '../../scripts/config-script.mjs'
import { accountFileFixture, ANNAS_FILE_PASSWORD } from '../support/account-files'
import { until } from '../support/until'
import { answerConfig, LOCK_PASSWORD } from './support/behind-node'
import { readStorages } from './support/read-storages'
import { DESKTOP, PHONE, setUpTwoUserChat, test, type Visitor } from './support/screens'

vi.stubEnv('LOCAL_NODE', 'yes')

/**
 * Returns right after the click without waiting for the verdict, so callers wait for the refusal
 * or for the gate to go.
 */
async function unlock({ see }: Pick<Visitor, 'see'>, password: string): Promise<void> {
  await see('node-gate-password').fill(password)
  await see('node-gate-submit').click()
}

test('a locked node hides the chats in every tab, until one tab unlocks it', async ({
  visitor,
}) => {
  const { anna, boris } = await setUpTwoUserChat(visitor)
  await boris.sendFiles('test/fixtures/media/photo.jpg', 'A secret')
  const photo = anna.message('A secret').getByTestId('file-press')
  await photo.waitFor()
  const other = await anna.context.newPage()
  await other.goto(anna.page.url())
  await other.getByTestId('msg-text').getByText('A secret').waitFor()
  await photo.click()
  await anna.see('image-lightbox').waitFor()

  anna.node!.node.lock()
  for (const tab of [anna.page, other]) {
    await tab.getByTestId('node-gate-password').waitFor()
    // The text stays in the DOM under the gate, so its visibility is tested by position: if its
    // corner is at 40, 100, the topmost element at 41, 101 must be neither the text nor inside it.
    const coversSecret = await tab
      .getByTestId('msg-text')
      .getByText('A secret')
      .evaluate((text) => {
        const { x, y } = text.getBoundingClientRect()
        return !text.contains(document.elementFromPoint(x + 1, y + 1))
      })
    expect(coversSecret).toBe(true)
  }
  const address = anna.page.url()
  // Neither Back nor Escape may affect the page under the gate. The address and the open lightbox
  // are checked after unlocking.
  await anna.page.evaluate(() => history.back())
  await anna.page.keyboard.press('Escape')
  await boris.say('While you were away')
  await unlock(anna, 'not the password')
  await anna.see('node-gate-refusal').getByText('Wrong password.').waitFor()
  // The node pauses after a wrong password, so the next attempt has to wait until that is over.
  await anna.see('node-gate-wait').waitFor({ state: 'hidden' })
  await unlock(anna, LOCK_PASSWORD)
  await anna.message('While you were away').waitFor()
  await other.getByTestId('node-gate').waitFor({ state: 'detached' })
  expect(anna.page.url()).toBe(address)
  await anna.see('image-lightbox').waitFor()
  expect(anna.complaints).toEqual([])
})

test('a node says that it was not used only if its user did not lock it', async ({ visitor }) => {
  const anna = await visitor('Anna', DESKTOP)
  const { see, page } = anna
  await page.goto('/')
  await anna.createIdentity()
  await anna.createChat('Tea')
  await page.goto('/profile/security')
  await see('node-lock-pin-set').click()
  // The keys are the endings of the test ids of the dialog's inputs.
  const secrets = { password: LOCK_PASSWORD, pin: '1234', repeat: '1234' }
  for (const [name, secret] of Object.entries(secrets))
    await see(`confirm-dialog-input-${name}`).fill(secret)
  await page.getByRole('button', { name: 'OK' }).click()
  await see('node-lock-pin-remove').waitFor()
  const other = await anna.context.newPage()
  await other.goto('/profile/security')
  await other.getByTestId('node-lock-now').waitFor()

  // Locks the node in the given way, reads the hint, and requires the same hint in the other tab.
  // It then unlocks with the PIN in the first tab and waits until both gates are gone, so that the
  // next call cannot read a hint left from this one.
  const hint = async (lock: () => unknown) => {
    await lock()
    const text = await see('node-gate-hint').innerText()
    const otherHint = other.getByTestId('node-gate-hint')
    await until(async () => expect(await otherHint.innerText()).toBe(text))
    await see('node-gate-pin').fill('1234')
    await see('node-gate-submit').click()
    await see('node-gate').waitFor({ state: 'detached' })
    await otherHint.waitFor({ state: 'detached' })
    return text
  }
  expect(await hint(() => see('node-lock-now').click())).toBe('Enter the PIN or the lock password.')
  // Locking the node directly, without the button in the page, is reported as a lock after
  // inactivity.
  expect(await hint(() => anna.node!.node.lock())).toMatch('locked after inactivity')
})

test('a node hangs up and stops a recording when it is locked, and calls nobody later when it is away', async ({
  visitor,
}) => {
  const { anna, boris } = await setUpTwoUserChat(visitor)
  await anna.see('chat-call').click()
  await boris.see('call-accept').click()
  await anna.see('call-active').getByText('Participants: 2').waitFor()

  anna.node!.node.lock()
  // Checked before Anna unlocks, so the lock itself must have ended the call for Boris.
  await boris
    .see('call-card')
    .getByText(/^Call · /)
    .waitFor()
  await unlock(anna, LOCK_PASSWORD)
  await anna.see('call-panel').waitFor({ state: 'detached' })

  await anna.see('mic-button').press('Enter')
  const recording = anna.see('voice-recording-overlay')
  // A time that ends in 0 does not match and one that ends in 1 does, so the lock comes only after
  // something has been recorded.
  await recording.getByText(/[1-9]$/).waitFor()
  anna.node!.node.lock()
  await anna.see('node-gate').waitFor()
  await unlock(anna, LOCK_PASSWORD)
  // What was recorded before the lock is kept, and can still be cancelled.
  await recording.getByText('Ready to send').waitFor()
  await anna.see('voice-cancel-btn').click()

  // The call would begin once the node is back, when nobody may be there any more.
  await anna.node!.node.stop()
  await anna.see('chat-call').click()
  await anna.page.locator('ion-toast').getByText('The node cannot be reached now').waitFor()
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
  // Enters the password of the account file, which is unrelated to the lock password of the node.
  async function importFile(): Promise<void> {
    const dialog = see('import-password-dialog')
    await dialog.locator('input').fill(ANNAS_FILE_PASSWORD)
    await dialog.getByRole('button', { name: 'Import' }).click()
  }
  async function replaceWith(lockPassword: string): Promise<void> {
    // The wait must start before the click, or the event could fire unnoticed. It is awaited only
    // after the click that causes it.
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
  // The refused attempt must leave the vault open, with the old account still in use.
  expect(anna.node!.node.vault.state).toBe('unsealed')
  await page.waitForTimeout(1000) // the node's pause after a wrong password
  await replaceWith(LOCK_PASSWORD)

  // The imported account gets a new lock password here, after which the password of the file is
  // asked for once more.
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

test('a user who has forgotten the lock password can erase the node, and the page keeps nothing either', async ({
  visitor,
}) => {
  const anna = await visitor('Anna', DESKTOP)
  const { see, page } = anna
  await page.goto('/')
  await anna.createIdentity()
  await anna.createChat('Secret tea')
  await see('message-input').fill('A secret draft')
  await page.reload()
  await until(async () => expect(await see('message-input').inputValue()).toBe('A secret draft'))
  const before = await page.evaluate(readStorages)
  // The draft must be found before the erasure, or its absence afterwards would prove nothing.
  expect(before).toMatch(/secret draft/)
  const [did] = /did:kiv:[\w-]+/.exec(before)!

  anna.node!.node.lock()
  await see('node-gate-wipe').click()
  await see('node-gate-wipe-confirm').click()
  await see('welcome-card').waitFor()
  const stored = await page.evaluate(readStorages)
  // Ignoring case covers both the name of the chat, 'Secret tea', and the draft.
  expect(stored).not.toMatch(/secret/i)
  expect(stored).not.toContain(did)
})

test("a phone's background service gets in with its user's password, and again by hand", async ({
  relay,
  visitor,
}) => {
  const anna = await visitor('Anna', PHONE)
  const { see, page } = anna
  const { node, calls } = anna.node!
  const { shell, service } = withNode(await startPhoneShell(), calls)
  // The shell and the configuration must be in place before the first load, so that the page
  // starts with them.
  await installShell(anna.context, shell)
  // Without the globals of the desktop's shell.
  await answerConfig(anna.context, configScript(devConfig(relay.url)))
  await page.goto('/')
  await anna.createIdentity()
  await until(() => expect(service.isAdmitted).toBe(true))
  expect(node.vault.access.find(service.id)?.name).toBe('KIV в фоне')

  // Takes the access away on the side of the node, so that the service gets in again only by way
  // of the user's lock password.
  node.vault.access.remove(service.id)
  await page.goto('/profile/security')
  await see('node-lock-admit-service').click()
  await see('confirm-dialog-container').locator('input').fill(LOCK_PASSWORD)
  await page.getByRole('button', { name: 'OK' }).click()
  await page.getByText('Background service admitted').waitFor()
  await see('node-lock-service-notice').waitFor({ state: 'hidden' })

  await page.goto('/profile/service')
  await see('node-log-mirror-toggle').click()
  // The switch in the page has to reach the service, not just change on the screen.
  await until(() => expect(service.isMirrored).toBe(true))
  await shell.close()
})
