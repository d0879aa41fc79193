import {
  type LockholdLinkState,
  lockholdLinkText,
  readLockholdLink,
} from '@/account/lockhold/lockhold-link'
import { logError } from '@/base/errors'
import { getColdKeySource } from '@/keys/identity/key-source'
import { getKeyStore } from '@/keys/sealed/key-store'
import { translate } from '@/locales'
import { showToast } from '../dialogs/toast'
import { navigate } from '../navigation'

const CHECK_MS = 3000

/**
 * While the key-vault extension holds the keys, says why it cannot sign. Once it can again, whatever
 * waited for the keys is retried, and `onReady` is called. The extension reports no changes, so it
 * is asked regularly.
 */
export function followLockhold(onReady: () => Promise<unknown>): void {
  let known: LockholdLinkState = 'ok'
  async function check(): Promise<void> {
    const link = getColdKeySource() === 'lockhold' ? await readLockholdLink() : 'ok'
    if (link === known) return
    known = link
    if (link !== 'ok') return showToast(noticeOf(link))
    getKeyStore().noteKeysUsable()
    await onReady()
  }
  const checkIfVisible = () => {
    if (!document.hidden) check().catch(logError('[App] key-vault extension:'))
  }
  checkIfVisible()
  setInterval(checkIfVisible, CHECK_MS)
}

const noticeOf = (link: Exclude<LockholdLinkState, 'ok'>) => ({
  message: translate(lockholdLinkText(link)),
  color: 'warning',
  duration: 8000,
  buttons: [
    {
      text: translate('settings.nav.security'),
      handler: () => void navigate({ type: 'open-settings', section: 'security' }),
    },
  ],
})
