/*
 * Checks that the choice of a ringtone travels between a user's laptop and phone in both
 * directions, and that the phone names what it lacks for calls, one thing at a time. A simulated
 * calls plugin stands behind the phone's page: the test reads from its record what the app handed
 * over, and changes its capabilities to play the system settings. The shell is installed before
 * the phone's page is first used.
 */
import { expect } from 'vitest'
import { createCallsPlugin, withCalls } from '@dev/shell/calls'
import { installShell } from '@dev/shell/install'
import { startPhoneShell } from '@dev/shell/phone'
import { until } from '../support/until'
import { addDevice } from './support/add-device'
import { DESKTOP, PHONE, test } from './support/screens'

const TUNE = 'test/fixtures/media/tune.opus'

test("rings with the user's own file on her phone too, which says what calls lack", async ({
  visitor,
}) => {
  const laptop = await visitor('Anna', DESKTOP)
  await laptop.page.goto('/')
  await laptop.createIdentity()
  await laptop.createChat('Tea')
  await laptop.page.goto('/?settings=sound')
  await laptop.see('ringtone-file-input').setInputFiles('test/fixtures/media/photo.jpg')
  await laptop.page.getByText('This is not playable audio').waitFor()
  await laptop.see('ringtone-file-input').setInputFiles(TUNE)
  await laptop.page.getByText('Ringtone: tune.opus').waitFor()

  const shell = await startPhoneShell()
  const calls = createCallsPlugin()
  Object.assign(calls.capabilities, { autostart: 'missed', microphone: false, telecom: false })
  const phone = await visitor('Phone', PHONE)
  await installShell(phone.context, withCalls(shell, calls))
  await addDevice(laptop.account, phone.page)
  await phone.page.goto('/?settings=sound')
  // The first four bytes tell the format: an Ogg file such as the Opus tune starts with 'OggS', a
  // WAV file with 'RIFF'. Before a ringtone arrives this is undefined, and the check is repeated.
  const startOfRingtone = () => calls.record.ringtone?.toString('latin1', 0, 4)
  await until(() => expect(startOfRingtone()).toBe('OggS'))
  // An option inside a closed select is not visible, so the wait is for its presence only.
  await phone
    .see('ringtone-incoming')
    .getByText('Own file: tune.opus')
    .waitFor({ state: 'attached' })

  // A melody of the catalog is rendered for the phone, and chosen on the laptop too.
  await phone.see('ringtone-incoming').selectOption('gusli')
  await until(() => expect(startOfRingtone()).toBe('RIFF'))
  await until(async () => expect(await laptop.see('ringtone-incoming').inputValue()).toBe('gusli'))

  const notice = phone.see('call-platform-notice')
  const fix = async () => {
    await phone.see('call-platform-notice-action').click()
    await phone.page.getByRole('button', { name: 'Open settings' }).click()
  }
  await notice.getByText('after a reboot').waitFor()
  await fix()
  await until(() => expect(calls.record.openedSettings).toEqual(['autostart']))
  calls.capabilities.autostart = 'granted'
  // Changing the capabilities sends the page no event. It looks again when it becomes visible, as
  // after a visit to the system settings.
  const comeBack = () =>
    phone.page.evaluate(() => document.dispatchEvent(new Event('visibilitychange')))
  await comeBack()
  await notice.getByText('No microphone access').waitFor()
  // The test neither changes a capability nor comes back here: the fix itself has to lead to the
  // next notice.
  await fix()
  await notice.getByText('No system call stack').waitFor()
  await phone.see('call-platform-notice-action').click()
  await phone.page.getByText('Nothing can be changed').waitFor()
  expect(await phone.page.getByRole('button', { name: 'Open settings' }).count()).toBe(0)
  calls.capabilities.telecom = true
  await comeBack()
  await notice.waitFor({ state: 'detached' })
  await shell.close()
})
