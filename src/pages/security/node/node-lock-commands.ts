// What the user can change about the local node's lock. Each command asks for what it needs, and
// says how it ended. The controls follow the node's own state.

import { MIN_LOCK_PASSWORD_LENGTH, passwordTooShort } from '@/client/node/lock-password'
import type { NodeVault } from '@/client/node/current-node'
import { type ServiceCard, serviceIsIn } from '@/client/node/session/device'
import { translate as t } from '@/locales'
import { confirmDialog, type DialogInput } from '@/shell/dialogs/dialog-queue'
import { isLockedByUser } from '@/shell/node/gate-question'
import { gateRefusalText } from '@/shell/node/gate-refusal-text'
import { showOutcome } from '@/shell/dialogs/toast'
import { escapeHtml } from '@/text/escape-html'
import type { NodeAccessClient, NodeVaultState } from './node-lock-state'

/**
 * Exactly four digits: "0007" passes, "123" and "12a4" do not. The PIN has to stay a string, since
 * a number would lose its leading zeros. `toInput` limits the PIN fields to the same length.
 */
const PIN = /^[0-9]{4}$/

/**
 * The commands share `vault` and `run` through this closure. Only `command` is required of the
 * vault, so a plain object with that one function is enough, as in the test.
 */
export function nodeLockCommands(vault: Pick<NodeVault, 'command'>) {
  // Sends one command and shows its outcome. The returned flag is for commands with a further
  // step, `lockNow` and `admitService`; the others ignore it.
  async function run(name: string, params: object, success: string): Promise<boolean> {
    const answer = await vault.command(name, params)
    if (answer.ok) showOutcome('success', success)
    else showOutcome('danger', refusalText(answer.code, answer.retryAfterMs))
    return answer.ok
  }

  return {
    async changePassword(): Promise<void> {
      // The keys of this object become the names of the inputs and of the returned secrets, and
      // the values are label keys.
      const secrets = await askSecrets(t('node_lock.password_change'), {
        password: 'node_lock.password_old',
        newPassword: 'node_lock.password_new',
        repeat: 'welcome.lock_password_repeat',
      })
      if (!secrets) return
      const { password, newPassword = '', repeat } = secrets
      // Length and repetition are checked before anything is sent. Whether the old password is
      // right is left to the node's answer.
      if (passwordTooShort(newPassword)) {
        const min = MIN_LOCK_PASSWORD_LENGTH
        return showOutcome('danger', t('welcome.lock_password_short', { min }))
      }
      if (newPassword !== repeat) return showOutcome('danger', t('welcome.lock_password_mismatch'))
      await run('vault.password', { password, newPassword }, t('node_lock.password_changed'))
    },

    // The caller supplies the title. The lock password is sent along with the new PIN, and a PIN
    // that is malformed or repeated differently never leaves this method.
    async setPin(title: string): Promise<void> {
      const secrets = await askSecrets(title, {
        password: 'node_gate.password_label',
        pin: 'node_lock.pin_new',
        repeat: 'node_lock.pin_repeat',
      })
      if (!secrets) return
      const { password, pin = '', repeat } = secrets
      if (!PIN.test(pin)) return showOutcome('danger', t('node_lock.pin_digits'))
      if (pin !== repeat) return showOutcome('danger', t('node_lock.pin_mismatch'))
      await run('vault.pin', { password, pin }, t('node_lock.pin_saved'))
    },

    async removePin(): Promise<void> {
      const password = await askLockPassword(t('node_lock.pin_remove'))
      // Setting and removing share the command `vault.pin`; an empty `pin` is what removes it. A
      // cancelled or empty password prompt sends nothing.
      if (password) await run('vault.pin', { password, pin: '' }, t('node_lock.pin_removed'))
    },

    /** Weakening the lock takes the password, strengthening it does not. */
    async switchIdleLock(enabled: boolean, state: NodeVaultState): Promise<void> {
      // The idle lock cannot be turned on without a PIN. The user is told to set one first, and no
      // command is sent.
      if (enabled && !state.hasPin) return showOutcome('danger', t('node_lock.pin_first'))
      const password = enabled ? undefined : await askLockPassword(t('node_lock.idle'))
      if (!enabled && !password) return
      // The current number of minutes goes along, so that switching does not change it. The
      // password field is left out altogether when there is no password, because spreading
      // undefined adds nothing.
      const params = { enabled, minutes: state.idleMinutes, ...(password && { password }) }
      await run('vault.idleLock', params, t(`node_lock.idle_${enabled ? 'on' : 'off'}`))
    },

    async setIdleMinutes(minutes: number, { idleMinutes }: NodeVaultState): Promise<void> {
      if (minutes === idleMinutes) return
      // A longer wait weakens the lock, so it takes the password: going from 30 to 60 minutes asks
      // for it, going from 30 to 10 does not.
      const isLonger = minutes > idleMinutes
      const password = isLonger ? await askLockPassword(t('node_lock.idle_minutes')) : undefined
      if (isLonger && !password) return
      // The command carries both settings, so choosing a time also sends the lock as enabled.
      const params = { enabled: true, minutes, ...(password && { password }) }
      await run('vault.idleLock', params, t('node_lock.idle_on'))
    },

    async lockNow(): Promise<void> {
      // The prompt can appear before the node's answer.
      isLockedByUser.value = true
      // A refused command takes the flag back, because the user's request did not lock the node.
      if (!(await run('vault.lock', {}, t('node_lock.locked')))) isLockedByUser.value = false
    },

    async admitService({ key, name }: ServiceCard): Promise<void> {
      const password = await askLockPassword(t('node_lock.admit_service'))
      if (!password) return
      const params = { password, key, name }
      // The follow-up runs only after the node has granted access; a refusal ends with its toast.
      if (await run('access.grant', params, t('node_lock.service_admitted'))) await serviceIsIn()
    },

    // Takes two steps: a confirmation that names the client, then the lock password. Giving up at
    // either one leaves the access in place. The client's `id` is sent under the name `client`.
    async revoke({ id: client, name }: NodeAccessClient): Promise<void> {
      const title = t('node_lock.revoke')
      const message = t('node_lock.revoke_message', { name: escapeHtml(name) })
      if (!(await confirmDialog.confirmDestructive(title, message, title))) return
      const password = await askLockPassword(title)
      if (password)
        await run('access.revoke', { client, password }, t('node_lock.revoked', { name }))
    },
  }
}

/**
 * Adds the waiting time if the node gave one. Seconds are rounded up, so 1500 ms is shown as 2 and
 * a short wait never appears as 0. A missing or zero delay leaves the plain text.
 */
function refusalText(code: string, retryAfterMs = 0): string {
  const text = gateRefusalText(code)
  if (!retryAfterMs) return text
  return `${text} ${t('node_gate.wait', { seconds: Math.ceil(retryAfterMs / 1000) })}`
}

/**
 * `|| undefined` turns an empty entry into the same result as cancelling, so callers need only one
 * check.
 */
const askLockPassword = async (title: string): Promise<string | undefined> =>
  (await askSecrets(title, { password: 'node_gate.password_label' }))?.password || undefined

/** Asks for several secrets at once. `fields` maps their names to the keys of their labels. */
async function askSecrets<Name extends string>(
  title: string,
  fields: Readonly<Record<Name, string>>,
): Promise<Partial<Record<Name, string>> | undefined> {
  // The inputs appear in the order in which the caller wrote the fields. Any role but "confirm"
  // returns undefined, which callers treat as a cancelled command.
  const { role, data } = await confirmDialog.present({
    title,
    inputs: Object.entries<string>(fields).map(([name, label]) => toInput(name, label)),
    buttons: [
      { text: t('common.cancel'), role: 'cancel' },
      { text: t('common.ok'), role: 'confirm' },
    ],
    testId: 'node-lock-dialog',
  })
  return role === 'confirm' ? (data as Partial<Record<Name, string>>) : undefined
}

/**
 * The behaviour follows from the names: `password` is the existing secret in each dialog here, the
 * other fields are new ones. A label key that starts with "node_lock.pin" marks a PIN field, so
 * renaming those keys would remove the length limit.
 */
const toInput = (name: string, label: string): DialogInput => ({
  name,
  type: 'password',
  placeholder: t(label),
  autocomplete: name === 'password' ? 'current-password' : 'new-password',
  ...(label.startsWith('node_lock.pin') && { attributes: { maxlength: 4 } }),
})
