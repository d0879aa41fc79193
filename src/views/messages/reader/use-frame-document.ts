import { useMutationObserver } from '@vueuse/core'
import { computed, shallowRef, watch } from 'vue'
import type { MessageFormat } from '@/protocol/types'
import type { DocumentHtml } from '@/text/document/convert-document'
import { renderRichDocument } from '@/text/document/render-rich-document'
import { frameDocument, readFrameTheme } from './frame-document'
import { readerMeasureScript, readerScriptHash } from './frame-messages'

/**
 * Renders a formatted text into the document of the reader's frame, and rebuilds that document when
 * the theme changes. `onRendered` receives whether the result has visible content.
 */
export function useFrameDocument(
  source: { readonly content: string; readonly format: MessageFormat },
  onRendered: (hasContent: boolean) => void,
) {
  /**
   * Keeps the old document until an edited text has been rendered, because an empty frame would lose the
   * reading place.
   */
  const rendered = shallowRef<DocumentHtml & { scriptHash: string }>()
  const hasFailed = shallowRef(false)

  watch(
    [() => source.content, () => source.format],
    async ([content, format], _before, onCleanup) => {
      const stale = new AbortController()
      const { signal } = stale
      onCleanup(() => stale.abort())
      hasFailed.value = false
      try {
        const [result, scriptHash] = await Promise.all([
          renderRichDocument(content, format, { anchors: true, signal }),
          readerScriptHash(readerMeasureScript),
        ])
        signal.throwIfAborted()
        rendered.value = { ...result, scriptHash }
        onRendered(hasVisibleContent(result.html))
      } catch (error) {
        if (signal.aborted) return
        console.warn('[RichReader]', error)
        hasFailed.value = true
        onRendered(false)
      }
    },
    { immediate: true },
  )

  const theme = shallowRef(readFrameTheme())
  useMutationObserver(document.documentElement, () => (theme.value = readFrameTheme()), {
    attributes: true,
  })

  const frame = computed(() => {
    if (!rendered.value) return undefined
    const { html, scriptHash, lastAnchor } = rendered.value
    return { srcdoc: frameDocument(html, scriptHash, theme.value), lastAnchor }
  })
  return { frame, hasFailed }
}

const hasVisibleContent = (html: string): boolean =>
  /(?:^|>)\s*[^\s<]|<(?:img|figure|table|hr|iframe)\b/i.test(html)
