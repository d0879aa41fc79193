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
  const { text, changed, deleted } = checkQuote(quote, target?.content, target?.isDeleted)
  if (!text) return { text: target ? targetText(target, t) : t('message.reply.unavailable') }
  if (deleted) return { text, note: t('message.reply.quote_target_deleted') }
  return changed ? { text, note: t('message.reply.quote_changed') } : { text }
}

/** Compares a reply's quote with the current text of the quoted message, if that is known. */
export function checkQuote(quote = '', content?: string, deleted = false) {
  const text = quote.trim()
  return { text, changed: !deleted && content !== undefined && !occursIn(content, text), deleted }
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
  return quote && occursIn(content, quote) ? quote : undefined
}

/**
 * Compares line by line, because a selection leaves out markup such as list markers. The lines must
 * occur in order, so that a hostile quote costs only one pass over the message.
 */
function occursIn(content: string, quote: string): boolean {
  if (content.includes(quote)) return true
  const text = inOneLine(content)
  let at = 0
  return quote
    .split('\n')
    .map(inOneLine)
    .every((line) => {
      const found = text.indexOf(line, at)
      at = found + line.length
      return found >= 0
    })
}

const inOneLine = (text: string): string => text.replace(/\s+/g, ' ').trim()
