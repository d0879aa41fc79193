import { ownIdentities } from '@/account/current-user'
import { RecentMap } from '@/base/recent-map'
import type { MessageRow } from '@/chat/lists/chat-message-cache'
import { once } from '@/client/contract/once'
import type { ContractClient } from '@/client/contract/types'
import { sameAuthor } from '@/storage/messages/changes'
import { markupToPlainText } from '@/text/markup/parse-markup'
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
    return await fetchMessage(facade, chat, messageId)
  } catch (error) {
    console.warn(`[messageById] лента не отдала сообщение ${messageId}:`, error)
    return undefined
  }
}

/** Like `messageById`, but rejects if the fetch fails. */
export async function fetchMessage(
  facade: Pick<ContractClient, 'watch'>,
  chat: string,
  messageId: string,
): Promise<MessageRow | undefined> {
  const { messages } = await once(facade, 'timeline', { chat, limit: 1, around: messageId })
  return messages.find(({ id }) => id === messageId)
}

type FormattedText = Pick<MessageRow, 'content' | 'format'>

export type ReplyTarget = FormattedText &
  Pick<MessageRow, 'type' | 'isDeleted' | 'deletedBy' | 'fileRefs' | 'undecrypted'> &
  Partial<Pick<MessageRow, 'senderAvatarId'>>

/** Texts without their markup. Many replies can quote one message of several megabytes. */
const shownTexts = new RecentMap<string, string>(8)

/** Returns the text as the message's bubble shows it, without markup. */
export function shownText({ content, format }: FormattedText): string {
  if (!content || !format) return content
  const key = `${format} ${content}`
  const known = shownTexts.get(key)
  if (known !== undefined) return known
  const shown = markupToPlainText(content, format).trim()
  shownTexts.set(key, shown)
  return shown
}

/**
 * Returns the text to show above a reply, with a note if the quoted message was deleted or no
 * longer matches.
 */
export function replyText(
  target: ReplyTarget | undefined,
  quote: string | undefined,
  t: Translate,
): { text: string; note?: string } {
  // A quote cannot be compared with a text that could not be decrypted.
  const known = target?.undecrypted ? undefined : target
  const { text, changed, deleted } = checkQuote(quote, known, target?.isDeleted)
  if (!text) return { text: target ? targetText(target, t) : t('message.reply.unavailable') }
  if (deleted) {
    const note = isDeletedByOther(target) ? 'deleted' : 'quote_target_deleted'
    return { text, note: t(`message.reply.${note}`) }
  }
  return changed ? { text, note: t('message.reply.quote_changed') } : { text }
}

/** Whether somebody else than its author has deleted the message, as the chat's creator can. */
function isDeletedByOther({ deletedBy, senderAvatarId }: Partial<ReplyTarget> = {}): boolean {
  // The user's own messages may name them by the id of their identity.
  const didOf = (person: string) => ownIdentities().find(({ id }) => id === person)?.did ?? person
  return deletedBy !== undefined && !sameAuthor(senderAvatarId, deletedBy, didOf)
}

/** Compares a reply's quote with the current text of the quoted message, if that is known. */
function checkQuote(quote = '', target?: FormattedText, deleted = false) {
  const text = quote.trim()
  return { text, changed: !deleted && target !== undefined && !isPartOf(target, text), deleted }
}

function targetText(target: ReplyTarget, t: Translate): string {
  const { type, isDeleted, fileRefs, undecrypted } = target
  if (isDeleted) return t('message.reply.deleted')
  if (undecrypted) return t('message.undecrypted')
  if (type === 'sticker') return t('message.preview.sticker')
  const content = shownText(target)
  if (type === 'forward') return content || t('message.preview.forwarded')
  return content || (fileRefs?.length ? t('message.reply.file') : '')
}

/** Returns the trimmed selection if all of it occurs in the message, otherwise undefined. */
export function quoteFromSelection(selection: string, message: FormattedText): string | undefined {
  const quote = selection.trim()
  return quote && isPartOf(message, quote) ? quote : undefined
}

/** A quote is taken from the bubble, where `**bold**` reads "bold". */
const isPartOf = (message: FormattedText, quote: string): boolean =>
  occursIn(message.content, quote) || occursIn(shownText(message), quote)

/**
 * Compares line by line, because a selection leaves out markup such as list markers. The lines must
 * occur in order, so that a hostile quote costs only one pass over the message.
 */
export function occursIn(content: string, quote: string): boolean {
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
