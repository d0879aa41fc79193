import { sleep } from '@/base/sleep'
import type { ChatContext } from '../chat-context'
import { materializeBacklog } from './backlog'

const BUSY_POLL_MS = 50

/**
 * Applies the chat's backlog. Repeats while another sweep is running, since that one may have read
 * the log too early.
 */
export async function finishBacklog(context: ChatContext, chatId: string): Promise<void> {
  await materializeBacklog(context, chatId, { whenBusy: 'rerun' })
  while (context.backlogSweeping.has(chatId)) {
    await sleep(BUSY_POLL_MS)
    // If each attempt scheduled another sweep, long ones would follow each other without end.
    await materializeBacklog(context, chatId)
  }
}
