/*
 * Checks the decision table by file name alone, as each row runs with an empty MIME type.
 * `app.APK` shows that case does not matter, and `setup.exe. ` that a trailing dot and space do
 * not hide an executable.
 */
import { expect, it } from 'vitest'
import { fileOpenDecision } from './file-open-decision'

it.each([
  ['app.APK', true, true, { kind: 'install-offer' }],
  ['app.apk', true, false, { kind: 'notice' }],
  ['setup.exe. ', true, true, { kind: 'notice', reason: 'executable' }],
  ['notes.pdf', true, true, { kind: 'open' }],
  ['app.apk', false, true, { kind: 'system-notice', thenOfferInstall: true }],
  ['app.apk', false, false, { kind: 'system-notice', thenOfferInstall: false }],
  ['notes.pdf', false, true, { kind: 'system-notice', thenOfferInstall: false }],
])(
  'decides on a downloaded %s (visible: %s, can install: %s)',
  (name, visible, canInstall, expected) => {
    expect(fileOpenDecision({ name, mime: '' }, { visible, canInstall })).toEqual(expected)
  },
)
