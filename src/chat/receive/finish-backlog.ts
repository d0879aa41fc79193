import { sleep } from '@/base/sleep'
import type { ChatContext } from '../chat-context'
import { materializeBacklog } from './backlog'

const BUSY_POLL_MS = 50

/**
 * Applies the chat's backlog. If a sweep is already running, another one follows it, since that one may
 * have read the log too early.
 */
export async function finishBacklog(context: ChatContext, chatId: string): Promise<void> {
  await whenNotSweeping(context, chatId)
  // If somebody else has begun the next sweep by now, this returns at once, and that sweep will do.
  await materializeBacklog(context, chatId)
  await whenNotSweeping(context, chatId)
}

async function whenNotSweeping(
  { backlogSweeping }: Pick<ChatContext, 'backlogSweeping'>,
  chatId: string,
): Promise<void> {
  while (backlogSweeping.has(chatId)) await sleep(BUSY_POLL_MS)
}
