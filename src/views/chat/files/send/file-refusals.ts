import type { PickedFile } from '@/files/describe/picked-file'
import { translate } from '@/locales'
import { useByteFormatter } from '@/locales/byte-format'
import { showToast } from '@/shell/dialogs/toast'
import { shownFileName } from '@/text/shown-file-name'
import { MAX_FILE_SIZE } from './pending-files'

const PROBE_BYTES = 1024
const NAME_MAX_CHARS = 60
const MAX_TOAST_LINES = 5

export const sizeRefusalParams = (file: PickedFile, formatBytes: (bytes: number) => string) => ({
  fileName: shownFileName(file.name, NAME_MAX_CHARS),
  size: formatBytes(file.size),
  limit: formatBytes(MAX_FILE_SIZE),
})

export const sizeRefusalText = (file: PickedFile): string =>
  translate(
    'chat.input.error_file_too_large',
    sizeRefusalParams(file, useByteFormatter().formatBytes),
  )

/** Tries to read a file's first bytes. Returns the text for the user if that fails. */
export async function readRefusalText({
  name: fullName,
  source,
}: PickedFile): Promise<string | undefined> {
  if (source.kind !== 'blob') return undefined
  const { blob } = source
  try {
    // A file that has vanished reports size 0, and an empty slice of it would read without error.
    await (blob.size ? blob.slice(0, PROBE_BYTES) : blob).arrayBuffer()
    return undefined
  } catch (error) {
    const name = shownFileName(fullName, NAME_MAX_CHARS)
    if (error instanceof Error && error.name === 'NotReadableError')
      return translate('chat.input.error_file_not_local', { name })
    console.warn('[ChatView] A picked file was not read:', error)
    return translate('chat.input.error_file_unreadable', { name })
  }
}

/** Shows the texts in one toast, because separate toasts would cover each other. */
export function showRefusals(texts: readonly string[]): void {
  if (!texts.length) return
  const lines = texts.length > MAX_TOAST_LINES ? [...texts.slice(0, MAX_TOAST_LINES), '…'] : texts
  const duration = 3000 * Math.min(lines.length, 3)
  void showToast({ message: lines.join('\n'), duration, color: 'warning' })
}
