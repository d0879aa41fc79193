import { computed, type Ref, shallowReactive } from 'vue'
import type { MessageFormat } from '@/protocol/types'
import { composerFormatOf } from '@/text/detect-composer-format'
import type { MessageInputProps } from '../component-types'

/** Resolves the format of the composer's text, and holds whether the user switched markup off. */
export function useComposerFormat(
  inputs: Pick<MessageInputProps, 'composerFormat'>,
  chat: Readonly<Ref<string>>,
  text: Readonly<Ref<string>>,
) {
  /** The chats whose next message is sent as plain text. */
  const markupOffIn = shallowReactive(new Set<string>())

  const formatOf = (written: string): MessageFormat | undefined =>
    composerFormatOf(written, inputs.composerFormat)

  return {
    formatOf,
    format: computed(() => formatOf(text.value)),
    isMarkupOff: computed(() => markupOffIn.has(chat.value)),
    setMarkupOff(isOff: boolean, inChat = chat.value): void {
      if (isOff) markupOffIn.add(inChat)
      else markupOffIn.delete(inChat)
    },
  }
}
