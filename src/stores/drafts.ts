import { shallowReactive } from 'vue'
import { writeLocalStorage, readLocalStorage, readLocalStorageJson } from '@/platform/local-storage'
import type { MessageView } from '@/protocol/types'

/** The message being replied to. */
export interface ReplyTarget {
  id: string
  senderAvatarId?: string
  content?: string
  type?: string
  /** The quoted part of the message. */
  quote?: string
}

/** The message being edited. */
export interface EditTarget {
  messageId: string
  /** The edited text as typed so far. */
  text: string
  /** The text before the edit. */
  original?: string
}

/** The composer state of one chat. `replyTo` and `editing` are mutually exclusive. */
export interface ComposerEntry {
  draft: string
  replyTo: ReplyTarget | null
  editing: EditTarget | null
}

/**
 * Longer texts are saved only when typing pauses, because the cost of a write grows with its
 * length.
 */
const LONG_TEXT = 16 * 1024
const PAUSE_MS = 300

/** Holds unsent composer contents per chat and persists them in localStorage. */
export function createComposerDrafts() {
  const entries = new Map<string, ComposerEntry>()
  /** Debounced writes of long texts, by storage key. */
  const waiting = new Map<string, { text: () => string | undefined; timer: Timer }>()
  /** Texts that left the field and are not stored as messages yet, by chat. */
  const sending = new Map<string, string[]>()
  /**
   * The chats in which the last page was still sending when it was left, with the time when it began.
   * Their restored drafts start with those texts. A chat is removed once its draft changes.
   */
  const interrupted = new Map<string, number>()

  function entry(chat: string): ComposerEntry {
    const known = entries.get(chat)
    if (known) return known
    const read = shallowReactive<ComposerEntry>({
      draft: (chat && readLocalStorage(draftKey(chat))) || '',
      ...readTargets(chat ? readLocalStorageJson(composerKey(chat)) : null),
    })
    entries.set(chat, read)
    const since = Number(chat && readLocalStorage(sendingKey(chat)))
    if (since) interrupted.set(chat, since)
    return read
  }

  /**
   * Saves a value, debounced if it is long. `text` is a callback because serializing is slow too.
   */
  function keep(key: string, length: number, text: () => string | undefined): void {
    forget(key)
    if (length <= LONG_TEXT) return writeLocalStorage(key, text())
    waiting.set(key, { text, timer: setTimeout(() => write(key), PAUSE_MS) })
  }

  function write(key: string): void {
    const long = waiting.get(key)
    forget(key)
    if (long) writeLocalStorage(key, long.text())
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
    const texts = [...(sending.get(chat) ?? []), entry(chat).draft]
    const length = texts.reduce((sum, text) => sum + text.length, 0)
    keep(draftKey(chat), length, () => texts.filter((text) => text.trim()).join('\n') || undefined)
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
    if (interrupted.delete(chat)) writeLocalStorage(sendingKey(chat), undefined)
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

    /** Keeps a sent text on disk until `send` ends, so that leaving the page does not lose it. */
    async whileSending<Result>(
      chat: string,
      text: string,
      send: () => Promise<Result>,
    ): Promise<Result> {
      const others = sending.get(chat) ?? []
      sending.set(chat, [...others, text])
      keepDraft(chat)
      if (!others.length) writeLocalStorage(sendingKey(chat), String(Date.now()))
      interrupted.delete(chat)
      try {
        return await send()
      } finally {
        const texts = [...(sending.get(chat) ?? [])]
        texts.splice(texts.indexOf(text), 1)
        sending.set(chat, texts)
        keepDraft(chat)
        if (!texts.length) writeLocalStorage(sendingKey(chat), undefined)
      }
    },

    /**
     * Takes texts out of a restored draft that have turned up among the user's messages. A local node
     * sends them even if the page is left before it answers.
     */
    dropSent(chat: string, own: readonly Pick<MessageView, 'content' | 'ts'>[]): void {
      let { draft } = entry(chat)
      const since = interrupted.get(chat)
      if (since === undefined) return
      for (const { content, ts } of own)
        if (ts >= since * 1000 && `${draft}\n`.startsWith(`${content}\n`))
          draft = draft.slice(content.length + 1)
      setDraft(chat, draft)
    },

    clearAfterSend(chat: string): void {
      Object.assign(entry(chat), { draft: '', replyTo: null })
      keepDraft(chat)
      keepTargets(chat)
    },

    /** Removes everything held for a chat that was deleted. */
    clear(chat: string): void {
      entries.delete(chat)
      for (const key of [draftKey(chat), composerKey(chat), sendingKey(chat)]) {
        forget(key)
        writeLocalStorage(key, undefined)
      }
    },

    /** Flushes pending writes and clears the in-memory state. Stored drafts remain. */
    reset(): void {
      flush()
      entries.clear()
    },
  }
}

type Timer = ReturnType<typeof setTimeout>

const draftKey = (chat: string): string => `kiv-draft:${chat}`
const composerKey = (chat: string): string => `kiv-composer:${chat}`
const sendingKey = (chat: string): string => `kiv-sending:${chat}`

function readTargets(saved: unknown): Pick<ComposerEntry, 'replyTo' | 'editing'> {
  const { replyTo, editing } = (saved ?? {}) as { replyTo?: unknown; editing?: unknown }
  return {
    replyTo: hasText(replyTo, 'id') ? (replyTo as ReplyTarget) : null,
    editing: hasText(editing, 'messageId') ? (editing as EditTarget) : null,
  }
}

const hasText = (value: unknown, name: string): boolean =>
  value instanceof Object && typeof Reflect.get(value, name) === 'string'

/** The page's shared drafts. */
export const ComposerDrafts = createComposerDrafts()
