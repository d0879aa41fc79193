import { storagePorts } from '@/storage/ports'

/** Schedules a new snapshot of the account's backup. Never fails the change that asked for it. */
export function saveVaultSoon(): void {
  storagePorts
    .get()
    .settingsSync?.saveVaultSoon?.()
    .catch(() => {})
}
