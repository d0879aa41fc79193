import type { RawEventRow } from '../../storage/schema'
import type { BacklogOptions, ChatContext } from '../context'
import { notBuilt } from '../not-built'

/** Applies what waits in a chat's log, and says how many events there were. */
export const materializeBacklog: (
  context: ChatContext,
  chatId: string,
  options?: BacklogOptions,
) => Promise<number> = notBuilt

/** Applies logged events one after the other, without notices and ringing. */
export const handleSyncedEvents: (
  context: ChatContext,
  chatId: string,
  rows: readonly RawEventRow[],
) => Promise<void> = notBuilt

/** Once in the page's life. */
export const sweepBacklogAtStart: (context: ChatContext) => Promise<void> = notBuilt
