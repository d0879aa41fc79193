import { computed, shallowRef, watch } from 'vue'
import { ComposerDrafts } from '@/stores/drafts'
import type { MessageInputProps } from '../component-types'

/** Texts longer than this are analysed only when typing pauses. */
const LONG_TEXT = 20_000
const PAUSE_MS = 150

/** Returns the composer's text as a writable ref: the chat's draft, or the text being edited. */
export function useComposerText(inputs: Pick<MessageInputProps, 'chatId' | 'editing'>) {
  // Computed, so that the chat and its text always switch together. While no chat is set, the last
  // one stays.
  const chat = computed<string>((last) => inputs.chatId || last || '')

  // A composer can be drawn before its chat is known. What was typed there belongs to that chat.
  watch(
    chat,
    (opened) => {
      const typed = opened && ComposerDrafts.draft('')
      if (!typed) return
      if (!ComposerDrafts.draft(opened)) ComposerDrafts.setDraft(opened, typed)
      ComposerDrafts.setDraft('', '')
    },
    { immediate: true, flush: 'sync' },
  )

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

  /** The text for work that scans all of it. Lags behind `text` while a long text is typed. */
  const settledText = shallowRef(text.value)
  watch(text, (written, _before, onCleanup) => {
    if (written.length <= LONG_TEXT) return void (settledText.value = written)
    const timer = setTimeout(() => (settledText.value = written), PAUSE_MS)
    onCleanup(() => clearTimeout(timer))
  })

  return { chat, text, settledText, putBack: createDraftRestorer() }
}

/**
 * Returns a function that puts unsent texts back at the start of a chat's draft, in the order they
 * were sent.
 */
export function createDraftRestorer(drafts = ComposerDrafts) {
  /** The restored text at the start of each chat's draft. */
  const returned = new Map<string, string>()

  return (chat: string, text: string): void => {
    const draft = drafts.draft(chat)
    const earlier = returned.get(chat)
    const isNext = earlier !== undefined && `${draft}\n`.startsWith(`${earlier}\n`)
    const head = isNext ? `${earlier}\n${text}` : text
    const typed = isNext ? draft.slice(earlier.length + 1) : draft
    returned.set(chat, head)
    drafts.setDraft(chat, typed ? `${head}\n${typed}` : head)
  }
}
