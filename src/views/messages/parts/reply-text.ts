import type { MessageRow } from '@/chat/lists/chat-message-cache'
import { once } from '@/client/contract/once'
import type { ContractClient } from '@/client/contract/types'
import type { Translate } from '@/text/previews'

/**
 * Fetches a message that is not in the loaded list. Returns undefined if it is missing or the fetch
 * fails.
 */
export async function messageById(
  facade: Pick<ContractClient, 'watch'>,
  chat: string,
  messageId: string,
): Promise<MessageRow | undefined> {
  try {
    const { messages } = await once(facade, 'timeline', { chat, limit: 1, around: messageId })
    return messages.find(({ id }) => id === messageId)
  } catch (error) {
    console.warn(`[messageById] лента не отдала сообщение ${messageId}:`, error)
    return undefined
  }
}

export type ReplyTarget = Pick<MessageRow, 'content' | 'type' | 'isDeleted' | 'fileRefs'>

/**
 * Returns the text to show above a reply, with a note if the quoted message was deleted or no
 * longer matches.
 */
export function replyText(
  target: ReplyTarget | undefined,
  quote: string | undefined,
  t: Translate,
): { text: string; note?: string } {
  const quoted = quote?.trim()
  if (!quoted) return { text: target ? targetText(target, t) : t('message.reply.unavailable') }
  if (target?.isDeleted) return { text: quoted, note: t('message.reply.quote_target_deleted') }
  if (!target || target.content.includes(quoted)) return { text: quoted }
  return { text: quoted, note: t('message.reply.quote_changed') }
}

function targetText({ content, type, isDeleted, fileRefs }: ReplyTarget, t: Translate): string {
  if (isDeleted) return t('message.reply.deleted')
  if (type === 'sticker') return t('message.preview.sticker')
  if (type === 'forward') return content || t('message.preview.forwarded')
  return content || (fileRefs?.length ? t('message.reply.file') : '')
}

/** Returns the trimmed selection if all of it occurs in the message, otherwise undefined. */
export function quoteFromSelection(selection: string, content: string): string | undefined {
  const quote = selection.trim()
  const text = inOneLine(content)
  const isWithin = quote.split('\n').every((line) => text.includes(inOneLine(line)))
  return quote && isWithin ? quote : undefined
}

const inOneLine = (text: string): string => text.replace(/\s+/g, ' ').trim()
