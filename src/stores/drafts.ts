import { shallowReactive } from 'vue'
import { writeLocalStorage, readLocalStorage, readLocalStorageJson } from '@/platform/local-storage'
import { onTabClosed } from '@/platform/tabs/closed-tabs'
import type { MessageView } from '@/protocol/types'
import { createDelayedWrites } from './delayed-writes'
import { createTextsInFlight, type TextsInFlight } from './texts-in-flight'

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

type Targets = Pick<ComposerEntry, 'replyTo' | 'editing'>

/** Holds unsent composer contents per chat and persists them in localStorage. */
export function createComposerDrafts() {
  const entries = new Map<string, ComposerEntry>()
  const writes = createDelayedWrites()
  const inFlight = createTextsInFlight(writes)
  /**
   * The chats whose draft begins with texts that a closed tab was still sending, with the time when it
   * began. A chat is removed once its draft changes.
   */
  const restored = shallowReactive(new Map<string, number>())

  // Take over what other tabs do to a draft. Otherwise this tab would still offer a text that
  // another one has sent. If the user has written something else here, that stays. The event is
  // absent outside a browser.
  globalThis.addEventListener?.('storage', ({ key, oldValue, newValue }) => {
    const shown = key?.startsWith(DRAFT_KEY) && entries.get(key.slice(DRAFT_KEY.length))
    if (shown && shown.draft === (oldValue ?? '')) shown.draft = newValue ?? ''
    if (key?.startsWith(COMPOSER_KEY)) followTargets(key, oldValue)
  })

  /**
   * Follows a reply together with its draft, and the end of an edit, but not the start of one. What the user
   * begins in another tab does not end an edit or a reply here.
   */
  function followTargets(key: string, oldValue: string | null): void {
    const shown = entries.get(key.slice(COMPOSER_KEY.length))
    if (!shown || (targetsText(shown) ?? null) !== oldValue) return
    const targets = readTargets(readLocalStorageJson(key))
    const { replyTo, editing } = targets
    // The other tab may have begun to edit the same message, without what has been typed here.
    const isOther = editing
      ? editing.messageId !== shown.editing?.messageId || editing.text === editing.original
      : shown.editing && replyTo
    if (!isOther) Object.assign(shown, targets)
  }

  function entry(chat: string): ComposerEntry {
    const known = entries.get(chat)
    if (known) return known
    const read = shallowReactive<ComposerEntry>({
      draft: (chat && readLocalStorage(draftKey(chat))) || '',
      ...readTargets(chat ? readLocalStorageJson(composerKey(chat)) : null),
    })
    entries.set(chat, read)
    const since = Number(chat && readLocalStorage(restoredKey(chat)))
    if (since) restored.set(chat, since)
    takeAbandoned(chat)
    return read
  }

  function takeAbandoned(chat: string): void {
    if (chat) inFlight.onAbandoned(chat, (abandoned) => restore(chat, abandoned))
  }
  function takeAllAbandoned(): void {
    for (const chat of entries.keys()) takeAbandoned(chat)
  }
  // The user may come from a tab that was closed while it was sending, or have both in view.
  globalThis.addEventListener?.('focus', takeAllAbandoned)
  onTabClosed(takeAllAbandoned)

  function restore(chat: string, { since, texts }: TextsInFlight): void {
    setDraft(chat, [...texts, draft(chat)].filter((text) => text.trim()).join('\n'))
    restored.set(chat, since)
    writeLocalStorage(restoredKey(chat), String(since))
  }

  function forgetRestored(chat: string): void {
    if (restored.delete(chat)) writeLocalStorage(restoredKey(chat), undefined)
  }

  const draft = (chat: string): string => entry(chat).draft

  function keepDraft(chat: string): void {
    const text = draft(chat)
    if (chat) writes.keep(draftKey(chat), text.length, () => (text.trim() ? text : undefined))
  }

  function keepTargets(chat: string): void {
    if (!chat) return
    const { replyTo, editing } = entry(chat)
    const text = () => targetsText({ replyTo, editing })
    writes.keep(composerKey(chat), editing?.text.length ?? 0, text)
  }

  function setDraft(chat: string, text: string): void {
    if (entry(chat).draft === text) return
    entry(chat).draft = text
    keepDraft(chat)
    forgetRestored(chat)
  }

  function setTargets(chat: string, changes: Partial<ComposerEntry>): void {
    const before = targetIdOf(entry(chat))
    Object.assign(entry(chat), changes)
    // What ends here must not end an edit that another tab has stored since.
    const hasEnded = targetIdOf(entry(chat)) === undefined
    const stored = hasEnded && targetIdOf(readTargets(readLocalStorageJson(composerKey(chat))))
    if (!stored || stored === before) keepTargets(chat)
  }

  const setReplyTo = (chat: string, replyTo: ReplyTarget | null): void =>
    setTargets(chat, { replyTo, ...(replyTo && { editing: null }) })

  const setEditing = (chat: string, editing: EditTarget | null): void =>
    setTargets(chat, { editing, ...(editing && { replyTo: null }) })

  return {
    entry,
    draft,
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
    whileSending<Result>(chat: string, text: string, send: () => Promise<Result>): Promise<Result> {
      forgetRestored(chat)
      return inFlight.during(chat, text, send)
    },

    /**
     * Keeps the caption of files that are not being sent yet. If the page closes, it becomes the chat's draft.
     * An empty caption ends this.
     */
    keepCaption: inFlight.keepCaption,

    /** The texts that left the field and are not stored as messages yet. Reactive. */
    textsInFlight: inFlight.textsTo,

    /** Whether the draft begins with texts that a closed tab was still sending. Reactive. */
    hasRestored: (chat: string): boolean => restored.has(chat),

    /**
     * Takes texts out of a restored draft that have turned up among the user's messages. A local node
     * sends them even if the page is left before it answers.
     */
    dropSent(
      chat: string,
      own: readonly Pick<MessageView, 'content' | 'ts' | 'lastEditedAt'>[],
    ): void {
      const since = restored.get(chat)
      if (since === undefined) return
      let left = draft(chat)
      for (const { content, ts, lastEditedAt } of own) {
        const isNew = Math.max(ts / 1000, Number(lastEditedAt ?? 0)) >= since
        if (isNew && `${left}\n`.startsWith(`${content}\n`)) left = left.slice(content.length + 1)
      }
      setDraft(chat, left)
    },

    /** Removes everything held for a chat that was deleted. */
    clear(chat: string): void {
      entries.delete(chat)
      forgetRestored(chat)
      inFlight.clear(chat)
      writes.remove(draftKey(chat))
      writes.remove(composerKey(chat))
    },

    /**
     * Flushes pending writes and clears the in-memory state, as if the page were left. Stored drafts
     * remain.
     */
    reset(): void {
      writes.flush()
      inFlight.abandon()
      entries.clear()
      restored.clear()
    },
  }
}

const DRAFT_KEY = 'kiv-draft:'
const draftKey = (chat: string): string => DRAFT_KEY + chat
const COMPOSER_KEY = 'kiv-composer:'
const composerKey = (chat: string): string => COMPOSER_KEY + chat
const restoredKey = (chat: string): string => `kiv-restored:${chat}`

/** Identifies what is being edited or replied to. */
const targetIdOf = ({ replyTo, editing }: Targets): string | undefined =>
  editing ? `edit ${editing.messageId}` : replyTo ? `reply ${replyTo.id}` : undefined

const targetsText = ({ replyTo, editing }: Targets) =>
  replyTo || editing ? JSON.stringify({ replyTo, editing }) : undefined

function readTargets(saved: unknown): Targets {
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
