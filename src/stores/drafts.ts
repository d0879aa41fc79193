import { shallowReactive } from 'vue'
import { remember, remembered, rememberedJson } from '@/platform/memory'

/** The message that is being answered. */
export interface ReplyTarget {
  id: string
  senderAvatarId?: string
  content?: string
  type?: string
  /** The part of it that is quoted. */
  quote?: string
}

/** The message that is being corrected. */
export interface EditTarget {
  messageId: string
  /** As typed so far. */
  text: string
  /** Before the edit. */
  original?: string
}

/** What stands in the composer of one chat. A reply and an edit exclude each other. */
export interface ComposerEntry {
  draft: string
  replyTo: ReplyTarget | null
  editing: EditTarget | null
}

/** Longer texts are kept when the typing pauses: each time takes as long as the text. */
const LONG_TEXT = 16 * 1024
const PAUSE_MS = 300

/** Texts that are not sent yet, by chat. They outlive the page. */
export function createComposerDrafts() {
  const entries = new Map<string, ComposerEntry>()
  /** Keys whose long text waits to be kept. */
  const waiting = new Map<string, { text: () => string | undefined; timer: Timer }>()

  function entry(chat: string): ComposerEntry {
    const known = entries.get(chat)
    if (known) return known
    const read = shallowReactive<ComposerEntry>({
      draft: (chat && remembered(draftKey(chat))) || '',
      ...readTargets(chat ? rememberedJson(composerKey(chat)) : null),
    })
    entries.set(chat, read)
    return read
  }

  /** The text is made only when it is written: that takes long, too. */
  function keep(key: string, length: number, text: () => string | undefined): void {
    forget(key)
    if (length <= LONG_TEXT) return remember(key, text())
    waiting.set(key, { text, timer: setTimeout(() => write(key), PAUSE_MS) })
  }

  function write(key: string): void {
    const long = waiting.get(key)
    forget(key)
    if (long) remember(key, long.text())
  }

  function forget(key: string): void {
    clearTimeout(waiting.get(key)?.timer)
    waiting.delete(key)
  }

  const flush = (): void => {
    for (const key of waiting.keys()) write(key)
  }
  globalThis.addEventListener?.('pagehide', flush)

  function keepDraft(chat: string): void {
    if (!chat) return
    const { draft } = entry(chat)
    keep(draftKey(chat), draft.length, () => (draft.trim() ? draft : undefined))
  }

  function keepTargets(chat: string): void {
    if (!chat) return
    const { replyTo, editing } = entry(chat)
    const text = () => (replyTo || editing ? JSON.stringify({ replyTo, editing }) : undefined)
    keep(composerKey(chat), editing?.text.length ?? 0, text)
  }

  function setDraft(chat: string, text: string): void {
    if (entry(chat).draft === text) return
    entry(chat).draft = text
    keepDraft(chat)
  }

  function setReplyTo(chat: string, replyTo: ReplyTarget | null): void {
    Object.assign(entry(chat), { replyTo, ...(replyTo && { editing: null }) })
    keepTargets(chat)
  }

  function setEditing(chat: string, editing: EditTarget | null): void {
    Object.assign(entry(chat), { editing, ...(editing && { replyTo: null }) })
    keepTargets(chat)
  }

  return {
    entry,
    draft: (chat: string): string => entry(chat).draft,
    setDraft,
    replyTo: (chat: string): ReplyTarget | null => entry(chat).replyTo,
    setReplyTo,
    editing: (chat: string): EditTarget | null => entry(chat).editing,
    setEditing,

    setEditingText(chat: string, text: string): void {
      const { editing } = entry(chat)
      if (editing && editing.text !== text) setEditing(chat, { ...editing, text })
    },

    clearAfterSend(chat: string): void {
      Object.assign(entry(chat), { draft: '', replyTo: null })
      keepDraft(chat)
      keepTargets(chat)
    },

    /** The chat is gone. */
    clear(chat: string): void {
      entries.delete(chat)
      for (const key of [draftKey(chat), composerKey(chat)]) {
        forget(key)
        remember(key, undefined)
      }
    },

    /** Forgets what is in memory; what was kept stays. */
    reset(): void {
      flush()
      entries.clear()
    },
  }
}

type Timer = ReturnType<typeof setTimeout>

const draftKey = (chat: string): string => `kiv-draft:${chat}`
const composerKey = (chat: string): string => `kiv-composer:${chat}`

function readTargets(saved: unknown): Pick<ComposerEntry, 'replyTo' | 'editing'> {
  const { replyTo, editing } = (saved ?? {}) as { replyTo?: unknown; editing?: unknown }
  return {
    replyTo: hasText(replyTo, 'id') ? (replyTo as ReplyTarget) : null,
    editing: hasText(editing, 'messageId') ? (editing as EditTarget) : null,
  }
}

const hasText = (value: unknown, name: string): boolean =>
  value instanceof Object && typeof Reflect.get(value, name) === 'string'

/** The page's own. */
export const ComposerDrafts = createComposerDrafts()
