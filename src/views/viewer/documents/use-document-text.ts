import { shallowRef, watch } from 'vue'
import { DOCUMENT_MAX_BYTES } from '@/media/documents/document-kind'
import { decodeTextBytes } from '@/text/charset'
import type { ViewerInputs } from '../types'

/** Reads a text file. The text is empty until it has been read, and if that fails. */
export function useDocumentText(
  /** Returns undefined for a file that is not to be read. */
  fileId: () => string | undefined,
  { resolveUrl, releaseUrl }: Pick<ViewerInputs, 'resolveUrl' | 'releaseUrl'>,
) {
  const text = shallowRef('')
  const isReading = shallowRef(false)

  async function read(id: string, signal: AbortSignal): Promise<string> {
    const url = await resolveUrl?.(id)
    if (!url) return ''
    try {
      const bytes = new Uint8Array(await (await fetch(url, { signal })).arrayBuffer())
      // The size that the sender declared can be wrong.
      return bytes.length > DOCUMENT_MAX_BYTES ? '' : decodeTextBytes(bytes)
    } finally {
      releaseUrl?.(id)
    }
  }

  watch(
    fileId,
    async (id, _, onCleanup) => {
      const stale = new AbortController()
      onCleanup(() => stale.abort())
      text.value = ''
      isReading.value = id !== undefined
      if (!id) return
      try {
        const found = await read(id, stale.signal)
        if (!stale.signal.aborted) text.value = found
      } catch (error) {
        if (!stale.signal.aborted) console.warn('[Просмотрщик] текст файла не прочитан', error)
      }
      if (!stale.signal.aborted) isReading.value = false
    },
    { immediate: true },
  )
  return { text, isReading }
}
