/*
 * Stands in for history sync by logging each request and loss, while `work` decides how long a
 * sync lasts and whether it fails.
 */
import type { HistorySync } from '@/chat/start/sync-requests'
import type { SyncProgress } from '@/sync/sync-context'

/** A fake history sync that records its calls and reports success. */
export class FakeHistorySync implements HistorySync {
  readonly reconcileDeferred = 0
  readonly asked: Parameters<HistorySync['initiateSync']>[] = []
  readonly lost: Parameters<HistorySync['noteLost']>[] = []
  mostAtOnce = 0
  report: (progress: SyncProgress) => void = () => {}
  #running = 0

  /** `work` simulates one sync cycle. */
  constructor(private readonly work: (chatId: string) => Promise<unknown> = async () => {}) {}

  async initiateSync(...sync: Parameters<HistorySync['initiateSync']>): Promise<void> {
    this.asked.push(sync)
    // Counts this sync before comparing, so two overlapping calls raise the peak to 1, then 2, and
    // it stays 2 after both end.
    this.mostAtOnce = Math.max(this.mostAtOnce, ++this.#running)
    // A rejection from `work` still lowers the count, then reaches the caller.
    await this.work(sync[0]).finally(() => this.#running--)
  }

  setProgressCallback(listener: (progress: SyncProgress) => void): void {
    this.report = listener
  }

  forgetRequests(): void {}

  noteLost(...lost: Parameters<HistorySync['noteLost']>): void {
    this.lost.push(lost)
  }

  waitForSync = async () => ({ completed: true, eventsReceived: 0 })
  hasHeardNobody = () => false
  async retryDeferredAsks(): Promise<void> {}
  cleanup(): void {}
}
