import { randomBytes } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import { expect, onTestFinished } from 'vitest'
import { installShell } from '@dev/shell/install'
import { startPhoneShell } from '@dev/shell/phone'
import { serve } from '@dev/shell/serve'
import { configScript, devConfig } from '../../scripts/config-script.mjs'
import { accountFileFixture } from '../support/account-files'
import { until } from '../support/until'
import { PHONE, setUpTwoUserChat, test, type Visitor } from './support/screens'

const DOT = '<svg xmlns="http://www.w3.org/2000/svg" width="99" height="99"><circle r="99"/></svg>'

/** Puts a user's app into a phone's shell. It takes effect when their page loads. */
async function enterPhone(person: Visitor) {
  const shell = await startPhoneShell()
  // The close is registered before the shell is installed, so a failing install still leaves no
  // shell running.
  onTestFinished(async () => {
    await shell.close()
  })
  await installShell(person.context, shell)
  return shell
}

/**
 * Back reaches the app as a document event, not as browser history. The call returns once the
 * event is dispatched, not once the screen has changed, so callers must wait for the result
 * themselves.
 */
const goBack = ({ page }: Visitor) =>
  page.evaluate(() => document.dispatchEvent(new Event('backbutton')))
const seesList = ({ page }: Visitor) => page.locator('[data-testid^=chat-row-]').first().waitFor()

test('notifications and links of a phone lead into the app', async ({ visitor }) => {
  const { anna, boris } = await setUpTwoUserChat(visitor)
  const shell = await enterPhone(anna)
  // This holds one array for the whole test, so the later checks rely on the shell adding to it
  // and not replacing it.
  const { notifications } = shell.phone.record
  await anna.page.reload()
  await anna.isIn('Tea')
  await boris.say('In the foreground')
  await anna.message('In the foreground').waitFor()
  // The message is on Anna's screen by now. Without that wait, the list would be empty simply
  // because nothing had arrived.
  expect(notifications).toEqual([])

  // Title and body are joined, so 'Boris — Tea' and 'In the background' match as 'Boris — Tea: In
  // the background'. The search covers earlier notifications too, so each expected text must be
  // new.
  const tells = (text: string) =>
    until(() =>
      expect(notifications.map(({ title, body }) => `${title}: ${body}`)).toContainEqual(
        expect.stringContaining(text),
      ),
    )
  shell.system.setForeground(false)
  await boris.say('In the background')
  await tells('Boris — Tea: In the background')
  shell.system.setForeground(true)
  // Boris's own page shows the status, so this waits until the read mark has come back from Anna's
  // app.
  await until(async () =>
    expect(await boris.message('In the background').getAttribute('data-status')).toBe('read'),
  )
  shell.system.setForeground(false)
  const notes = { name: 'notes.bin', mimeType: '', buffer: randomBytes(100_000) }
  await boris.sendFiles(notes)
  // Only the shell believes that the app is in the background. The page still takes clicks, so the
  // file can be opened there.
  await anna.see('file-press').filter({ hasText: 'notes.bin' }).click()
  await tells('notes.bin — ')
  await boris.see('chat-call').click()
  await tells('Incoming call')
  await boris.see('call-leave').click()

  // A tap brings the app to the front, or starts it.
  await goBack(anna)
  // The chat must be left first, or the check for 'Tea' after the tap would hold without the tap.
  await seesList(anna)
  shell.system.setForeground(true)
  shell.phone.tapNotification(notifications[0]!)
  await anna.isIn('Tea')
  // The blank page stands for an app that isn't running. The tap comes before the app loads, so
  // the shell has to keep it until then.
  await anna.page.goto('about:blank')
  shell.phone.tapNotification(notifications[0]!)
  await anna.page.goto('/')
  await anna.isIn('Tea')

  await boris.createChat('Coffee')
  const { pathname, search } = new URL(await boris.copyLink())
  // A link that leads nowhere comes first. It must neither stop the next link from working nor
  // cause a complaint.
  shell.system.openLink('kiv://nowhere/at/all')
  shell.system.openLink(`kiv:/${pathname}${search}`)
  await anna.see('join-chat-button').click()
  await anna.isIn('Coffee')
  await boris.say('See https://kiv.example/page')
  await anna.page.getByRole('link', { name: 'kiv.example' }).click()
  await until(() => expect(shell.system.record.opened).toEqual(['https://kiv.example/page']))
  // The function runs inside the page, so it can't use variables of this test.
  const countWorkers = async () => (await navigator.serviceWorker.getRegistrations()).length
  expect(await anna.page.evaluate(countWorkers)).toBe(0)
  expect(notifications.map(({ body }) => body)).not.toContain('Call in progress')
  expect([...anna.complaints, ...boris.complaints]).toEqual([])
})

test('the settings say that the phone blocks notifications, until it allows them', async ({
  visitor,
}) => {
  const anna = await visitor('Anna', PHONE)
  const { phone, system } = await enterPhone(anna)
  // The fault is set before the page loads, so the app meets the refusal from its first request
  // on.
  phone.faults.refusesNotifications = true
  await anna.page.goto('/')
  await anna.createIdentity()
  await anna.see('pool-welcome').waitFor()
  await anna.page.goto('/profile/notifications')
  const note = anna.see('notifications-section').getByText('This device blocks')
  await note.waitFor()
  // The permission changes while the app is in the background, as it does when a user visits the
  // phone's settings. There is no reload, so the return to the foreground has to clear the note.
  system.setForeground(false)
  phone.faults.refusesNotifications = false
  system.setForeground(true)
  await note.waitFor({ state: 'hidden' })
})

test('Back closes what covers the page, then leaves the screen, then the app', async ({
  visitor,
}) => {
  const { anna, boris } = await setUpTwoUserChat(visitor)
  const shell = await enterPhone(anna)
  await anna.page.reload()
  await anna.isIn('Tea')
  const picture = { name: 'dot.svg', mimeType: 'image/svg+xml', buffer: Buffer.from(DOT) }
  await boris.sendFiles(picture)
  await anna.page.getByRole('button', { name: 'dot.svg' }).click()
  await anna.see('lightbox-header').waitFor()
  await goBack(anna)
  await anna.see('lightbox-header').waitFor({ state: 'hidden' })

  await anna.see('chat-invite').click()
  await anna.see('generate-invite-button').waitFor()
  await goBack(anna)
  await anna.see('invite-modal').waitFor({ state: 'hidden' })
  // Back may close only the dialog. If it also left the chat, this would fail.
  await anna.isIn('Tea')
  await goBack(anna)
  await seesList(anna)
  // On a phone, the settings' sections replace the chats in the side menu.
  await anna.see('sidebar-tab-settings').click()
  await anna.see('settings-nav-sound').waitFor()
  await goBack(anna)
  await seesList(anna)
  // None of the Backs so far may have left the app. The next one finds nothing left to close and
  // is the first to count as an exit.
  expect(shell.system.record.exits).toBe(0)
  await goBack(anna)
  await until(() => expect(shell.system.record.exits).toBe(1))
  expect([...anna.complaints, ...boris.complaints]).toEqual([])
})

test('a file of another app waits for the password of the keys', async ({ visitor }) => {
  const { anna, boris } = await setUpTwoUserChat(visitor)
  const shell = await enterPhone(anna)
  await anna.page.goto('/profile/security')
  await anna.see('coldkey-password-button').click()
  for (const field of ['next', 'confirm'])
    await anna.see(`confirm-dialog-input-${field}`).fill('tulips and roses')
  await anna.page.keyboard.press('Enter')
  // The reload below asks for the password only if the lock was stored, so its confirmation is
  // awaited first.
  await anna.page.getByText('locked with your password').waitFor()

  await anna.page.goto('/')
  await anna.see('key-unlock-dialog').waitFor()
  await shell.phone.share([
    { name: 'plan.bin', mime: 'application/octet-stream', bytes: randomBytes(3000) },
  ])
  // A missing selector can't be waited for, so it gets a second in which it could wrongly appear
  // over the locked app.
  await anna.page.waitForTimeout(1000)
  expect(await anna.see('shared-files-chat-selector').isVisible()).toBe(false)
  await anna.see('confirm-dialog-input-password').fill('tulips and roses')
  await anna.page.keyboard.press('Enter')
  // The file isn't shared a second time: the app has to have kept it through the unlocking.
  await anna.see('shared-files-chat-selector').getByText('Tea').click()
  await boris.see('file-press').filter({ hasText: 'plan.bin' }).waitFor()
})

test('files of other apps reach a chat, and their copies are deleted', async ({ visitor }) => {
  const { anna, boris } = await setUpTwoUserChat(visitor)
  const shell = await enterPhone(anna)
  const files = ['a', 'b', 'c'].map((name) => ({
    name: `${name}.bin`,
    mime: 'application/octet-stream',
    bytes: randomBytes(300_000),
  }))
  // Counts the copies that the shell's disk holds for the app. It polls, because the app deletes
  // them only some time after the visible result.
  const copiesLeft = (count: number) =>
    until(async () => expect(await shell.disk.list('shared')).toHaveLength(count))
  const picker = anna.see('shared-files-chat-selector')

  await anna.page.goto('about:blank')
  await shell.phone.share(files)
  await anna.page.goto('/')
  await picker.getByText('Tea').click()
  await anna.page.getByText('Sent 3 file(s) to "Tea"').waitFor()
  await copiesLeft(0)
  for (const { name, bytes } of files) {
    await boris.see('file-press').filter({ hasText: name }).click()
    // The download is awaited from before the click, since an event that fires earlier would be
    // missed.
    const [saved] = await Promise.all([
      boris.page.waitForEvent('download'),
      boris.see('lightbox-download').click(),
    ])
    expect(bytes.equals(await readFile(await saved.path()))).toBe(true)
    await boris.page.keyboard.press('Escape')
  }

  await shell.phone.share(files)
  await picker.waitFor()
  // One copy vanishes behind the app's back. Which one depends on the listing, so the expected
  // message accepts any letter before '.bin'. The other two copies must still be cleared away.
  const [lost] = await shell.disk.list('shared')
  await shell.disk.remove(shell.disk.path('shared', lost!))
  await picker.getByText('Tea').click()
  await anna.page.getByText(/Failed to send: .\.bin$/).waitFor()
  await copiesLeft(0)
  // The failed file may have caused complaints, which are expected here. The array is emptied in
  // place, so the check at the end sees only later ones.
  anna.complaints.length = 0

  const mime = 'application/json'
  const bytes = Buffer.from(accountFileFixture('account.kiv.json'))
  // The name contains markup and must appear literally. An account file leads to a question
  // instead of the chat selector, and Back declines it.
  await shell.phone.share([{ name: '<b>Anna</b>.kiv.json', mime, bytes }])
  await anna.see('shared-file-question').getByText('<b>Anna</b>.kiv.json').waitFor()
  await goBack(anna)
  await copiesLeft(0)

  // A second share replaces the first one.
  await shell.phone.share(files)
  await picker.waitFor()
  // The second share has two files. If the first three copies stayed, the folder would hold five.
  await shell.phone.share(files.slice(1))
  await copiesLeft(2)
  await goBack(anna)
  await copiesLeft(0)

  // From here the files come from the phone's file picker, whose copies must also go when the
  // preview is closed.
  shell.phone.setPick(files)
  await anna.see('attach-button').click()
  await anna.page.getByRole('button', { name: 'File', exact: true }).click()
  await anna.see('file-preview-send').waitFor()
  await copiesLeft(3)
  await goBack(anna)
  await copiesLeft(0)
  expect([...anna.complaints, ...boris.complaints]).toEqual([])
})

/** Serves the list of builds, and a package that takes a moment to arrive. */
async function serveUpdates() {
  let version = '9.1.0'
  const server = await serve(async (path, _, response) => {
    // The server's address is read per request, when the server already exists, and so is the
    // version, which lets an offer change between page loads.
    const android = { url: `${server.url}kiv.apk`, version }
    if (path === 'updates/apps.json') return response.end(JSON.stringify({ android }))
    if (path !== 'kiv.apk') throw new Error('There is no such file')
    // The length equals the 30 parts of 100,000 bytes below, so a percentage can be shown. With 30
    // ms after each part, the download takes at least 0.9 seconds, long enough to see it.
    response.setHeader('content-length', 3_000_000)
    for (let part = 0; part < 30; part++) {
      response.write(Buffer.alloc(100_000))
      await new Promise((next) => setTimeout(next, 30))
    }
    return response.end()
  })
  onTestFinished(async () => {
    await server.close()
  })
  return { url: server.url, offer: (next: string) => void (version = next) }
}

test('installs a newer Android package, and keeps a closed offer closed', async ({
  visitor,
  relay,
}) => {
  const anna = await visitor('Anna', PHONE)
  const host = await serveUpdates()
  const { phone } = await enterPhone(anna)
  const config = { ...devConfig(relay.url), configUrl: `${host.url}config` }
  // The route must exist before the first load, or the page would start with its usual
  // configuration.
  await anna.context.route('/config.js', (route) =>
    route.fulfill({ contentType: 'text/javascript', body: configScript(config) }),
  )
  const banner = anna.see('app-update-banner')
  const shows = (text: string | RegExp) => banner.getByText(text).waitFor()

  await anna.page.goto('/')
  await shows('Build 9.1.0 is out')
  // Each tap on the banner meets one state of the phone: no permission, then a failing install,
  // then success. Only the last may appear in the record of installs.
  phone.faults.needsInstallPermission = true
  await banner.click()
  await shows('Allow installs from this source')
  phone.faults.needsInstallPermission = false
  phone.faults.failsInstalls = true
  await banner.click()
  await shows(/is coming: \d+%/)
  await shows('could not be installed')
  phone.faults.failsInstalls = false
  await banner.click()
  await shows('confirm the install')
  expect(phone.record.installs).toEqual([{ version: '9.1.0', bytes: 3_000_000 }])

  await anna.page.reload()
  await shows('Build 9.1.0 is out')
  await anna.see('app-update-banner-close').click()
  // The listener is set up before the reload so that the line isn't missed. It shows that the
  // offer has been read; otherwise the banner could count as hidden just because the check hadn't
  // happened yet.
  const isRead = anna.page.waitForEvent('console', (line) => line.text().includes('→ 9.1.0'))
  await anna.page.reload()
  await isRead
  await banner.waitFor({ state: 'hidden' })
  host.offer('9.2.0')
  await anna.page.reload()
  await shows('Build 9.2.0 is out')
  // An offer that was withdrawn goes away with the tap.
  host.offer('9.3.0')
  await banner.click()
  await banner.waitFor({ state: 'hidden' })
  expect(anna.complaints).toEqual([])
})
