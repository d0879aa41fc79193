import { readLocalStorage, writeLocalStorage } from '@/platform/local-storage'
import { appVersionInfo } from '@/storage/journal/version'

/**
 * Loads code ahead of its use, unless this browser has loaded it before under the same key. The browser
 * keeps the code of a release, so once is enough.
 */
export async function oncePerRelease(key: string, load: () => Promise<unknown>): Promise<void> {
  const release = appVersionInfo().build_time
  if (readLocalStorage(key) === release) return
  await load()
  writeLocalStorage(key, release)
}
