import { shallowReadonly, shallowRef } from 'vue'
import { isRecord } from '@/protocol/encoding'

export const STORAGE_FULL_CODE = 'storage-full'

/** The kinds of write that can report that storage is full. */
export type StorageSite = 'own-persist' | 'own-log' | 'incoming-log'

export interface StorageFull {
  code: typeof STORAGE_FULL_CODE
  site: StorageSite
  /** When the write failed, in milliseconds since 1970. */
  at: number
}

const full = shallowRef<StorageFull | null>(null)

/** Set while writes are failing because the device's storage is full; otherwise null. */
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

/** Sets `storageFull` if the error is a quota error, and returns whether it was one. */
export function noteStorageFull(site: StorageSite, error: unknown): boolean {
  if (!isQuotaError(error)) return false
  if (!full.value) console.error(`[Хранилище] место кончилось: запись не легла (${site})`)
  full.value = { code: STORAGE_FULL_CODE, site, at: Date.now() }
  return true
}

/** Clears `storageFull` after a successful write, but only if the same kind of write set it. */
export function clearStorageFull(site: StorageSite): void {
  if (full.value?.site === site) full.value = null
}
