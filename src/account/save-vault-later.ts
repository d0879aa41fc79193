import { storagePorts } from '@/storage/ports'

/**
 * Schedules a new snapshot of the account, for a change that also travels in a record of its own. Never
 * fails that change.
 */
export function saveVaultLater(): void {
  storagePorts
    .get()
    .settingsSync?.saveVaultLater?.()
    .catch(() => {})
}
