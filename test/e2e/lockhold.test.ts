/*
 * Hands Anna's account over to a key-vault extension and checks that signing goes on once the
 * local keys are erased. The extension is built once into a temporary folder and loaded into her
 * browser only; Boris has a plain one. The account travels as an exported file into the vault
 * page, and from then on the vault's lock decides whether her messages go out. In the end the app
 * under a second host name takes the account from the extension, and the stored keys of both sites
 * are compared.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'playwright'
import { afterAll, beforeAll, expect } from 'vitest'
import { buildLockhold } from '@dev/lockhold/build'
import type { ColdKeyRow, HotKeyRow } from '@/storage/schema'
import { chromiumOptions } from '../../scripts/setup.mjs'
import { until } from '../support/until'
import { readTable } from './support/people'
import { DESKTOP, test, type Visitor, waitForTexts } from './support/screens'

const PASSWORD = 'anna-keeps-it'

/**
 * Set in `beforeAll`. `withLockhold` is a function so that it reads the path when a test calls it;
 * a constant would be made while the path is still undefined.
 */
let extension: string
beforeAll(async () => {
  extension = await mkdtemp(join(tmpdir(), 'kiv-lockhold-'))
  await buildLockhold(extension)
})
afterAll(() => rm(extension, { recursive: true }))

/** A browser that has the key-vault extension. */
const withLockhold = () => ({
  executablePath: chromiumOptions({ isWhole: true }).executablePath,
  args: [`--load-extension=${extension}`, `--disable-extensions-except=${extension}`],
  ignoreDefaultArgs: ['--disable-extensions'],
})

async function openVault({ context }: Visitor): Promise<Page> {
  // The worker may already be running, and then no new event comes for it, so the list is looked
  // at first.
  const worker = context.serviceWorkers()[0] ?? (await context.waitForEvent('serviceworker'))
  const vault = await context.newPage()
  // The worker's address carries the extension's id, which is not written down here. The vault
  // page is resolved next to it.
  await vault.goto(new URL('vault.html', worker.url()).href)
  return vault
}

/** Exports the account on the security page, and returns the file's path. */
async function exportAccount({ page, see }: Visitor): Promise<string> {
  await see('export-account-button').click()
  await page.getByPlaceholder('Password', { exact: true }).fill(PASSWORD)
  await page.getByPlaceholder('Confirm password').fill(PASSWORD)
  // Begun without `await`, so that the page is already being listened to when Enter starts the
  // download.
  const download = page.waitForEvent('download')
  await page.keyboard.press('Enter')
  return (await download).path()
}

/**
 * Expects the page to be on the security settings. It waits for the transfer to finish, which
 * matters because Anna's local keys are erased right after it.
 */
async function chooseLockhold(page: Page): Promise<void> {
  await page.getByTestId('coldkey-holder-lockhold-row').click()
  await page.getByRole('button', { name: 'Continue' }).click()
  await page.getByText('Account transferred').waitFor()
}

async function openTea(page: Page): Promise<void> {
  await page.getByTestId('sidebar-tab-chats').click()
  await page.locator('[data-testid^=chat-row-]').filter({ hasText: 'Tea' }).click()
}

test('the extension signs after the local keys are erased, and carries the account to another site', async ({
  visitor,
}) => {
  const [anna, boris] = await Promise.all([
    visitor('Anna', DESKTOP, withLockhold()),
    visitor('Boris', DESKTOP),
  ])
  await anna.page.goto('/')
  await anna.createIdentity()
  await anna.createChat('Tea')
  await boris.openInvite(await anna.copyLink())
  await boris.createIdentity()
  await boris.isIn('Tea')

  await anna.page.goto('/profile/security')
  const file = await exportAccount(anna)
  const vault = await openVault(anna)
  await vault.locator('#file').setInputFiles(file)
  await vault.locator('#password').fill(PASSWORD)
  await vault.locator('#import').click()
  await vault.getByText('Imported Anna').waitFor()
  await anna.page.bringToFront()
  await chooseLockhold(anna.page)
  await anna.see('coldkey-wipe-button').click()
  await anna.see('confirm-dialog-buttons').getByText('Erase local copy').click()
  await anna.page.getByText('Local copy erased').waitFor()
  for (const [isLocked, link] of [
    [true, 'locked'],
    [false, 'ok'],
  ] as const) {
    // Locks first and unlocks second, so the loop leaves the vault open for the message that
    // follows. The app must show the matching link state each time.
    await vault.locator('#locked').setChecked(isLocked)
    await vault.locator('#result').getByText('Done').waitFor()
    await anna.focus(true)
    await anna.page.locator(`[data-testid=coldkey-holder-state][data-link=${link}]`).waitFor()
  }

  await openTea(anna.page)
  await anna.say('Signed elsewhere')
  await waitForTexts([anna, boris], ['Signed elsewhere'])
  await vault.locator('#locked').check()
  // Written while the vault is locked. After unlocking it has to arrive without being typed again,
  // and after the earlier text.
  await anna.say('Written too early')
  await anna.page.getByText('The extension is locked').waitFor()
  await vault.locator('#locked').uncheck()
  await waitForTexts([anna, boris], ['Signed elsewhere', 'Written too early'])

  const secondSite = await anna.context.newPage()
  const address = new URL('/profile/security', anna.page.url())
  // Browsers keep storage apart by origin, so the same server under another host name is a new
  // site with none of Anna's data. This works as long as her first address uses a different name.
  address.hostname = 'localhost'
  await secondSite.goto(address.href)
  await chooseLockhold(secondSite)
  await openTea(secondSite)
  await secondSite.getByTestId('msg-text').getByText('Written too early').waitFor()
  await until(async () => {
    for (const page of [anna.page, secondSite]) {
      const keys = [...(await readTable(page, 'coldKeys')), ...(await readTable(page, 'hotKeys'))]
      // Each key row has to point to the extension and hold no key itself, neither open nor
      // sealed. `privateKey || sealed` gives undefined only if there is nothing in `sealed` and no
      // usable `privateKey`.
      for (const { source, privateKey, sealed } of keys as (ColdKeyRow | HotKeyRow)[])
        expect([source, privateKey || sealed]).toEqual(['external', undefined])
    }
  })
})
