/*
 * Checks which items are listed for a phone's capabilities, and in what order. An empty object
 * does not report autostart, since only the value 'missed' counts there, while absent flags count
 * as missing.
 */
import { expect, test } from 'vitest'
import { callReadinessItems } from './call-readiness'

const complete = { autostart: 'ok', microphone: true, lockScreenWindow: true, telecom: true }

test.each([
  [complete, []],
  [{ ...complete, autostart: 'missed', microphone: false }, ['no_autostart', 'no_microphone']],
  [{}, ['no_microphone', 'no_lock_screen_window', 'no_telecom']],
])('lists what calls lack with %j', (capabilities, missing) => {
  const texts = callReadinessItems(capabilities).map(({ text }) => text)
  expect(texts).toEqual(missing.map((name) => `call.platform.${name}`))
})
