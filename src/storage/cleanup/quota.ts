import { shallowReadonly, shallowRef } from 'vue'
import { isRecord } from '@/protocol/encoding'

export const STORAGE_FULL_CODE = 'storage-full'

/** Where a write can find the device full. */
export type StorageSite = 'own-persist' | 'own-log' | 'incoming-log'

export interface StorageFull {
  code: typeof STORAGE_FULL_CODE
  site: StorageSite
  /** Milliseconds. */
  at: number
}

const full = shallowRef<StorageFull | null>(null)

/** Raised while the device has no room for what is written. */
export const storageFull = shallowReadonly(full)

const INNER_ERRORS = 5

export function isQuotaError(error: unknown): boolean {
  let level = error
  for (let depth = 0; depth < INNER_ERRORS && isRecord(level); depth++) {
    if (level.name === 'QuotaExceededError') return true
    level = level.inner ?? level.cause
  }
  return false
}

/** Raises the flag when the error says that the device is full, and tells whether it does. */
export function noteStorageFull(site: StorageSite, error: unknown): boolean {
  if (!isQuotaError(error)) return false
  if (!full.value) console.error(`[Хранилище] место кончилось: запись не легла (${site})`)
  full.value = { code: STORAGE_FULL_CODE, site, at: Date.now() }
  return true
}

/** A good write lowers only the flag that its own site raised. */
export function clearStorageFull(site: StorageSite): void {
  if (full.value?.site === site) full.value = null
}
