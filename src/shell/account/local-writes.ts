import { OWN_PARCEL_FLAG } from '@/account/reset/reimport-parcel'
import { allowStorageWrites, blockStorageWrites } from '@/platform/tabs/block-storage-writes'
import { currentPageJournal } from '@/storage/journal/journal'

/**
 * Without this, a page whose account is being erased would still save drafts, unsent messages and
 * log lines, at the latest when it is left.
 */
export async function pauseLocalWrites(): Promise<void> {
  blockStorageWrites(OWN_PARCEL_FLAG)
  await currentPageJournal()?.setPaused(true)
}

/** Call this when a reset was refused and the page goes on. */
export function resumeLocalWrites(): void {
  allowStorageWrites()
  void currentPageJournal()?.setPaused(false)
}
