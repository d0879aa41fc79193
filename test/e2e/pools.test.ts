/*
 * Takes one pool through its life in the settings, against a relay that knows the right key. Two
 * tabs of one user are open: the first makes the changes, and the second has to show them without
 * a reload.
 */
import { expect, onTestFinished } from 'vitest'
import { startRelay } from '@dev/relay/relay'
import { accessibilityFaults } from './support/accessibility'
import { DESKTOP, test, Visitor } from './support/screens'

test('adds a pool with a wrong key, corrects it and deletes it, with a second tab following', async ({
  visitor,
}) => {
  const relay = await startRelay({ pools: [{ slug: 'work', key: 'right key' }] })
  onTestFinished(() => relay.stop())
  const anna = await visitor('Anna', DESKTOP)
  await anna.page.goto('/')
  await anna.createIdentity()
  await anna.see('sidebar-tab-settings').click()
  await anna.see('settings-nav-network').click()
  const tab = new Visitor('Anna', await anna.context.newPage(), anna.context)
  await tab.page.goto('/profile/network')
  // Opening the second tab put it in front, so the first is brought back before it gets clicks and
  // keys.
  await anna.page.bringToFront()
  const untilStatus = async (status: string) => {
    // Both tabs must reach the status, which shows that the second one follows.
    for (const { see } of [anna, tab])
      await expect.poll(() => see('pool-status-work').getAttribute('data-status')).toBe(status)
  }

  await anna.see('add-pool-button').click()
  await anna.see('add-pool-name').fill('Work')
  await anna.see('add-pool-key').fill('wrong key')
  await anna.see('add-pool-server').fill('https://relay.example')
  await anna.page.keyboard.press('Enter')
  // The form stays open after the refusal, so only the address has to be corrected.
  await anna.see('add-pool').getByText('URL must start with ws://').waitFor()
  expect(await accessibilityFaults(anna.page)).toEqual([])
  await anna.see('add-pool-server').fill(relay.url)
  await anna.page.keyboard.press('Enter')
  await untilStatus('failed')

  await anna.see('pool-edit-work').click()
  await anna.see('edit-pool-key').fill('right key')
  await anna.see('edit-pool-submit').click()
  await untilStatus('connected')
  // This sends the pool to the engine again, but is no edit.
  await anna.see('pool-test-work').click()
  await anna.page.getByText('Connected to Work').waitFor()

  await anna.see('pool-delete-work').click()
  await anna.see('confirm-dialog-modal').getByRole('button', { name: 'Delete' }).click()
  await tab.see('pool-card-work').waitFor({ state: 'detached' })
  await tab.see('network-diagnostics-link').click()
  // The newest entry comes first. The key's correction is the only edit, so testing the connection
  // must not add another.
  await expect
    .poll(() => tab.see('pool-audit').locator('[data-testid^=pool-audit-] h2').allInnerTexts())
    .toEqual(['Removed by user', 'Edited by user', 'Added by user', 'Created from site config'])
  expect(await tab.see(`relay-${relay.url}`).count()).toBe(0)
})
