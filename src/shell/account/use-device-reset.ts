import { translate } from '@/locales'
import { askLockPassword } from './ask-lock-password'
import { resetDeviceAndReload } from './reset-device'
import { showResetRefusal } from './reset-refusal'

export const useDeviceReset = () => ({ resetDeviceAsked })

/**
 * Erases the device and starts the page again. The caller has already asked the user for consent;
 * with a local node, this also asks for its lock password, under the given title.
 */
async function resetDeviceAsked(title: string): Promise<void> {
  const password = await askLockPassword({
    title,
    message: translate('profile.danger.reset_password'),
    confirm: translate('profile.danger.reset_btn'),
  })
  if (password !== undefined) showResetRefusal(await resetDeviceAndReload(password))
}
