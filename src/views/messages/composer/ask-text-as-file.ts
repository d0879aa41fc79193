import { currentLocale, translate } from '@/locales'
import { confirmDialog } from '@/shell/dialogs/dialog-queue'
import { formatTextSize, MAX_TEXT_BYTES } from './text-size'

/** Asks whether a text over the message limit should be sent as a file, and returns that file. */
export async function askTextAsFile(
  text: string,
  isEditing: boolean,
  reportError: (text: string) => void,
): Promise<File | undefined> {
  const limit = sizeText(MAX_TEXT_BYTES)
  if (isEditing) {
    reportError(translate('chat.input.error_text_too_large', { limit }))
    return undefined
  }
  try {
    const file = new File([text], textFileName(new Date()), { type: 'text/plain' })
    const { role } = await confirmDialog.present({
      title: translate('chat.input.text_as_file_title'),
      message: translate('chat.input.text_as_file_message', { size: sizeText(file.size), limit }),
      buttons: [
        { text: translate('common.cancel'), role: 'cancel' },
        { text: translate('chat.input.text_as_file_confirm'), role: 'confirm' },
      ],
      // The send dialog that follows names the chat in which the text was written.
      outlivesScreen: true,
      testId: 'text-as-file',
    })
    return role === 'confirm' ? file : undefined
  } catch (error) {
    console.error('[MessageInput] вставленный текст файлом не ушёл:', error)
    reportError(translate('chat.input.error_text_as_file_failed'))
    return undefined
  }
}

/** Returns a name with the local time, such as "text-2025-03-07-0905.txt". */
function textFileName(now: Date): string {
  const two = (value: number) => String(value).padStart(2, '0')
  const day = `${now.getFullYear()}-${two(now.getMonth() + 1)}-${two(now.getDate())}`
  return `text-${day}-${two(now.getHours())}${two(now.getMinutes())}.txt`
}

const sizeText = (bytes: number): string =>
  formatTextSize(bytes, currentLocale(), {
    kb: translate('common.unit_kb'),
    mb: translate('common.unit_mb'),
  })
