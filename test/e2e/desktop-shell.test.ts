/*
 * Runs the app inside simulated desktop and phone shells and checks how it deals with what they
 * report. `enter` installs a shell into a user's browser context, and the app meets it at the next
 * page load. The first test steers updates, notifications and a device reset through the shell's
 * settings and reads its records. The second one checks that the app still starts and sends
 * messages when the shell's functions fail or are absent.
 */
import { expect, onTestFinished } from 'vitest'
import { startDesktopShell } from '@dev/shell/desktop'
import { installShell } from '@dev/shell/install'
import { startPhoneShell } from '@dev/shell/phone'
import type { Shell } from '@dev/shell/types'
import { until } from '../support/until'
import {
  DESKTOP,
  PHONE,
  setUpTwoUserChat,
  testInWholeBrowser as test,
  type Visitor,
} from './support/screens'

declare global {
  /** The system notifications that the page has shown. */
  var shownNotices: Notification[]
}

/** Puts a user's app into a shell. It takes effect when their page loads. */
async function enter<Started extends Shell>(person: Visitor, shell: Started): Promise<Started> {
  // Closing is registered before the installation, so the shell is closed even if installing it
  // fails.
  onTestFinished(async () => {
    await shell.close()
  })
  await installShell(person.context, shell)
  return shell
}

test('the desktop shell updates and restarts, notifies, and erases the device', async ({
  visitor,
}) => {
  const { anna, boris } = await setUpTwoUserChat(visitor)
  const shell = await enter(boris, await startDesktopShell())
  const { desktop, system } = shell
  desktop.settings.isTranslated = true
  await boris.context.grantPermissions(['notifications'])
  await boris.context.addInitScript(() => {
    globalThis.shownNotices = []
    // The subclass still shows a real notification and also records it, so the test can read its
    // title and click it. The list starts empty at each page load.
    globalThis.Notification = class extends Notification {
      constructor(title: string, options?: NotificationOptions) {
        super(title, options)
        shownNotices.push(this)
      }
    }
  })
  // The shell and the init script take effect at a page load, and Boris's page was already open.
  await boris.page.reload()
  await boris.isIn('Tea')
  await boris.see('native-build-notice-close').click()

  // The two endings give the ids 'desktop-update-banner' and 'desktop-update-banner-failed'.
  const [banner, failure] = ['', '-failed'].map((end) => boris.see(`desktop-update-banner${end}`))
  desktop.finishDownload('1.1.0')
  await banner!.getByText('Update v1.1.0 ready').click()
  await boris.page.getByText('Updated to v1.1.0').waitFor()
  await boris.see('native-build-notice').waitFor({ state: 'hidden' })
  desktop.failUpdate('download-failed')
  await failure!.getByText('download failed').waitFor()
  desktop.finishDownload('1.2.0')
  // The banner offers 1.2.0, but the shell comes back as 1.1.0, the version already running. The
  // app must notice that nothing changed and report it. Clicking that report opens a page whose
  // address ends in '/desktop/'.
  desktop.settings.nextVersion = '1.1.0'
  await banner!.click()
  await failure!.getByText('did not apply').click()
  await until(() => expect(system.record.opened).toEqual([expect.stringMatching('/desktop/$')]))
  await boris.see('desktop-update-banner-close').click()
  desktop.finishDownload('1.2.0')
  // This time the shell comes back with 1.3.0, which is newer than the 1.2.0 on offer. That counts
  // as a successful update.
  desktop.settings.nextVersion = '1.3.0'
  await banner!.click()
  await boris.page.getByText('Updated to v1.3.0').waitFor()

  // Creating another chat takes Boris out of 'Tea', and hiding the window then makes the next
  // message one he cannot see.
  await boris.createChat('Coffee')
  desktop.setWindowVisible(false)
  await anna.say('Are you there?')
  const notices = () => boris.page.evaluate(() => shownNotices.map(({ title }) => title))
  await until(async () => expect(await notices()).toEqual(['Anna — Tea']))
  // A system notification lies outside the page, so its click is simulated with an event. It must
  // open the right chat and bring the window back.
  await boris.page.evaluate(() => shownNotices[0]!.dispatchEvent(new Event('click')))
  await boris.isIn('Tea')
  expect(desktop.record.isWindowVisible).toBe(true)

  const reset = async () => {
    await boris.see('reset-app-button').click()
    const confirm = boris.page.getByRole('button', { name: 'Delete Everything' })
    // The press that brings the window to the front must not erase the device.
    await boris.focus(true)
    // This click comes between the press and its release, so it belongs to the press that gave the
    // window the focus and must be ignored. The ordinary click afterwards is the one that
    // confirms.
    await confirm.dispatchEvent('pointerdown')
    await confirm.dispatchEvent('click')
    await confirm.dispatchEvent('pointerup')
    await confirm.click()
  }
  await boris.page.goto('/profile/service')
  desktop.settings.failsReset = true
  await reset()
  await boris.page.getByText('Reset failed').waitFor()
  // After a failed reset the account, its chat and the message must still be there.
  await boris.page.goto('/')
  await boris.choose('Tea')
  await boris.message('Are you there?').waitFor()
  await boris.page.goto('/profile/service')
  desktop.settings.failsReset = false
  await reset()
  await boris.see('welcome-card').waitFor()
  // Two resets were requested, and the one that failed does not count.
  expect(desktop.record.resets).toBe(1)
})

// The first two entries of a row fill the placeholders in the test's title, and the others choose
// the shell and the screen size.
test.for([
  ['desktop', 'rejects every call', startDesktopShell, DESKTOP],
  ['phone', 'rejects every call', startPhoneShell, PHONE],
  ['desktop', 'has nothing', startDesktopShell, DESKTOP],
  ['phone', 'has nothing', startPhoneShell, PHONE],
] as const)(
  'starts and chats in a %s shell that %s',
  async ([, fault, start, device], { visitor }) => {
    const anna = await visitor('Anna', device)
    const shell: Shell = await start()
    const [globals, plugins] = [Object.keys(shell.globals), Object.keys(shell.plugins)]
    // Each global and plugin is marked as rejecting before the page loads, so calls made during
    // the start fail as well.
    for (const name of [...globals, ...plugins]) shell.rejecting.add(name)
    // The copy for 'has nothing' has empty lists of globals and plugins, so the app finds nothing
    // there to call.
    await enter(anna, fault === 'has nothing' ? { ...shell, globals: {}, plugins: {} } : shell)
    await anna.page.goto('/')
    await anna.createIdentity()
    await anna.createChat('Tea')
    await anna.say('Hello')
    await anna.message('Hello').waitFor()
    await until(async () =>
      expect(await anna.message('Hello').getAttribute('data-status')).toBe('sent'),
    )
  },
)
