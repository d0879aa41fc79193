import { computed } from 'vue'
import { ComposerDrafts } from '@/stores/drafts'
import type { MessageInputInputs } from '../contracts'

/** What stands in the field: the draft of a chat, or the text of an edit. */
export function useComposerText(inputs: Pick<MessageInputInputs, 'chatId' | 'editing'>) {
  // Computed, so that no text ever meets another chat than its own. Between two chats the last stays.
  const chat = computed<string>((last) => inputs.chatId || last || '')

  const text = computed({
    get: () =>
      inputs.editing
        ? (ComposerDrafts.editing(chat.value)?.text ?? inputs.editing.text)
        : ComposerDrafts.draft(chat.value),
    set: (written) =>
      inputs.editing
        ? ComposerDrafts.setEditingText(chat.value, written)
        : ComposerDrafts.setDraft(chat.value, written),
  })

  return { chat, text, putBack: createReturns() }
}

/** Puts refused texts before all that was typed since, in the order in which they were sent. */
export function createReturns(drafts = ComposerDrafts) {
  /** By chat, what stands at the head of its draft. */
  const returned = new Map<string, string>()

  return (chat: string, text: string): void => {
    const draft = drafts.draft(chat)
    const earlier = returned.get(chat)
    const isNext = earlier !== undefined && draft.startsWith(earlier)
    const head = isNext ? `${earlier}\n${text}` : text
    const typed = isNext ? draft.slice(earlier.length + 1) : draft
    returned.set(chat, head)
    drafts.setDraft(chat, typed ? `${head}\n${typed}` : head)
  }
}
