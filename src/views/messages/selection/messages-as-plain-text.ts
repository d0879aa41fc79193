import type { MessageView } from '@/protocol/types'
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
  const day = new Intl.DateTimeFormat(undefined, DAY)
  const time = new Intl.DateTimeFormat(undefined, TIME)
  return messages
    .map(({ id, senderAvatarId, createdAt, type, fileRefs = [], content }) => {
      const header = `${senderName(senderAvatarId)}, ${day.format(createdAt)} ${time.format(createdAt)}`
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
