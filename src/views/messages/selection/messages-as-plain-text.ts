/*
 * Turns messages into plain text, in the order given. A message becomes a header with sender, date
 * and time, followed by lines for a sticker, its files and its text, and a blank line separates
 * messages. Names and translations come from the callbacks.
 */
import type { MessageView } from '@/protocol/types'
import { sentAtOf } from '@/storage/messages/order'
import type { Translate } from '@/text/previews'

const DAY = { year: 'numeric', month: '2-digit', day: '2-digit' } as const
const TIME = { hour: '2-digit', minute: '2-digit' } as const

/** Returns the text that copying messages puts on the clipboard. Dates use the device's locale. */
export function messagesAsPlainText(
  messages: readonly MessageView[],
  senderName: (senderId: string) => string,
  t: Translate,
  fileName?: (fileId: string, messageId: string) => string | undefined,
): string {
  // Both formatters are built once per call and reused for all messages, as constructing them
  // costs far more than formatting.
  const day = new Intl.DateTimeFormat(undefined, DAY)
  const time = new Intl.DateTimeFormat(undefined, TIME)
  return messages
    .map((message) => {
      const { id, senderAvatarId, type, fileRefs = [], content } = message
      const sentAt = sentAtOf(message)
      const header = `${senderName(senderAvatarId)}, ${day.format(sentAt)} ${time.format(sentAt)}`
      // Absent parts stay here as false or an empty string until the filter below drops them, so
      // they leave no blank lines. The set lists a repeated file id once.
      const body = [
        type === 'sticker' && `[${t('message.preview.sticker')}]`,
        ...[...new Set(fileRefs)].map(
          (fileId) => `[${fileName?.(fileId, id) || t('message.preview.file')}]`,
        ),
        content,
      ]
      return `${header}\n${body.filter(Boolean).join('\n')}`
    })
    .join('\n\n')
}
