/*
 * Checks that a local node on Anna's account syncs a folder with a chat in both directions, and
 * that the chat info and the settings page agree on the state of the link. The desktop shell
 * provides the folder on disk, `giveFolders` connects the node's engine to that shell, and Anna
 * and Boris act through their pages. The steps build on one another, from the identity to the
 * unlinking, and the node stays up until the last one has ended.
 */
import { readdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, onTestFinished } from 'vitest'
import { giveFolders } from '@dev/node/engine/give-folders'
import { startDesktopShell } from '@dev/shell/desktop'
import { installShell } from '@dev/shell/install'
import { until } from '../support/until'
import { LOCK_PASSWORD, startNodeAccount } from './support/behind-node'
import { DESKTOP, test, type Visitor } from './support/screens'

async function openInfo({ see }: Visitor): Promise<void> {
  await see('chat-menu').click()
  await see('chat-menu-view-info').click()
}

async function startShell() {
  const shell = await startDesktopShell()
  onTestFinished(async () => {
    await shell.close()
  })
  return shell
}

test('a local node keeps a linked folder in step, and both screens show its state', async ({
  visitor,
  relay,
  site,
}) => {
  const [anna, boris] = await Promise.all([visitor('Anna', DESKTOP), visitor('Boris', DESKTOP)])
  const shell = await startShell()
  const node = await startNodeAccount(anna.context, 'Node', relay.url, site, (engine) =>
    giveFolders(engine, shell),
  )

  async function linkFolder(): Promise<void> {
    await anna.page.goto('/')
    // Both fields get the same password, which comes from the module that also starts the node's
    // account. They are filled before the identity is created.
    for (const field of ['lock-password-input', 'lock-password-repeat'])
      await anna.see(field).fill(LOCK_PASSWORD)
    await anna.createIdentity()
    await anna.createChat('Tea')
    await boris.openInvite(await anna.copyLink())
    await boris.createIdentity()
    await boris.isIn('Tea')

    // The reload lets the page start again with the shell installed.
    await installShell(anna.context, shell)
    await anna.page.reload()
    await anna.isIn('Tea')
    const folder = await shell.folders.create('Photos')
    // Decides beforehand which folder the click on `folder-sync-pick` yields.
    shell.folders.setPick(folder)
    await openInfo(anna)
    await anna.see('folder-sync-add').click()
    await anna.see('folder-sync-pick').click()
    // The test id ends in a part that the test does not know, so the locator matches its
    // beginning.
    const link = anna.page.locator('[data-testid^=folder-sync-link-]')
    await link.getByText('Photos').waitFor()

    // Written after the link is shown, so the file counts as new and has to reach Boris through
    // the chat.
    await writeFile(join(folder, 'plan.txt'), 'tickets')
    await openInfo(boris)
    await boris.see('folder-preview-file-plan.txt').waitFor()
    await boris.see('chat-info-modal-close').click()
    const [name, mimeType, buffer] = ['from Boris.txt', 'text/plain', Buffer.from('hello')]
    await boris.sendFiles({ name, mimeType, buffer })
    await until(async () => expect(await readdir(folder)).toContain('from Boris.txt'))
    expect(await readFile(join(folder, 'from Boris.txt'), 'utf8')).toBe('hello')
    // `plan.txt` is the one sent, `from Boris.txt` the one received.
    await link.getByText('1 sent, 1 received').waitFor()

    // Each screen shows what the other has changed.
    const settings = await anna.context.newPage()
    await settings.goto('/profile/folders')
    const card = settings.locator('[data-testid^=folder-link-enabled-]')
    // The link starts out enabled. Switching it off here must show in the chat info, and switching
    // it on there must show here.
    await card.click()
    const toggle = link.locator('[data-testid^=folder-sync-toggle-]')
    await expect.poll(() => toggle.getAttribute('aria-checked')).toBe('false')
    await toggle.click()
    await expect.poll(() => card.getAttribute('aria-checked')).toBe('true')
    await settings.locator('[data-testid^=folder-link-unlink-]').click()
    const dialog = settings.getByTestId('confirm-dialog-container')
    await dialog.getByRole('button', { name: 'Unlink' }).click()
    // Nothing is clicked on Anna's first page: the row has to vanish there because of the
    // unlinking in the other tab.
    await link.waitFor({ state: 'hidden' })
    await settings.close()
    // The file can be shown in its folder, although nothing has been saved yet.
    await anna.see('chat-info-modal-close').click()
    await anna.see('file-reveal').last().waitFor()
  }
  // Closes the node whether the steps succeed or fail, and before the shell, whose folders it
  // uses, is closed by the `onTestFinished` hook.
  await linkFolder().finally(() => node.close())
})
