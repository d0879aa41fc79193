/*
 * The test plays the user: it leaves `askFilePassword` pending, dismisses its dialogs one after
 * another, and then checks what the promise resolves with.
 */
import { expect, test } from 'vitest'
import {
  accountFileFixture,
  ANNAS_FILE_PASSWORD,
  useFullKeyDerivation,
} from '@test/support/account-files'
import { until } from '@test/support/until'
import { confirmDialog } from '../dialogs/dialog-queue'
import { askFilePassword } from './ask-file-password'

useFullKeyDerivation()

/** Ends the dialog that is shown next. Returns its message. */
async function answer(role: string, password = ''): Promise<string | undefined> {
  const { message } = await until(() => confirmDialog.currentDialog.value ?? expect.unreachable())
  confirmDialog.handleDismiss({ role, data: { password } })
  return message
}

test('asks for the password of a file that is due until it is right or the user cancels', async () => {
  const file = accountFileFixture('account.kiv.json')
  const password = askFilePassword(file, { isDue: true })
  // An empty password and a press beside the dialog both just ask again, since the file is due.
  await answer('confirm')
  await answer('backdrop')
  await answer('confirm', 'a guess')
  // `answer` returns the message of the dialog it dismisses, so this text results from the guess
  // before.
  expect(await answer('confirm', ANNAS_FILE_PASSWORD)).toBe('Wrong password')
  expect(await password).toBe(ANNAS_FILE_PASSWORD)

  const cancelled = askFilePassword(file, { isDue: true })
  // Cancelling wins even when the right password has been typed.
  expect(await answer('cancel', ANNAS_FILE_PASSWORD)).toMatch('The old account is deleted')
  expect(await cancelled).toBeUndefined()
})
