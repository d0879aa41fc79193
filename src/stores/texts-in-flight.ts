import { shallowReactive } from 'vue'
import { randomUuid } from '@/base/uuid'
import { localStorageKeys, readLocalStorageJson, writeLocalStorage } from '@/platform/local-storage'
import { acquireTabLock, type ReleaseLock } from '@/platform/tabs/tab-locks'
import type { DelayedWrites } from './delayed-writes'

/** What one tab is sending to a chat. The stored record also has the caption of files that are not being sent yet. */
export interface TextsInFlight {
  /** When the first of them was sent, in milliseconds. */
  since: number
  texts: readonly string[]
}

/**
 * Keeps texts on disk that left the field and are not stored as messages yet, and the captions of files that
 * are not being sent yet, so that leaving the page does not lose them.
 *
 * Each tab writes under keys of its own and holds a lock until it closes. Other tabs, and this one
 * after a reload, take the texts over once they get that lock: while the tab lives, it may still send
 * them.
 */
export function createTextsInFlight(writes: DelayedWrites) {
  const tab = randomUuid()
  const ownKey = (chat: string): string => `${chatPrefix(chat)}${tab}`
  const sending = shallowReactive(new Map<string, TextsInFlight>())
  const captions = new Map<string, string>()
  let ownLock: Promise<ReleaseLock> | undefined

  function keep(chat: string): void {
    const { since = Date.now(), texts: sent = [] } = sending.get(chat) ?? {}
    const texts = [...sent, captions.get(chat) ?? ''].filter((text) => text.trim())
    if (!texts.length) return writes.remove(ownKey(chat))
    ownLock ??= acquireTabLock(lockName(tab))
    const length = texts.reduce((sum, text) => sum + text.length, 0)
    writes.keep(ownKey(chat), length, () => JSON.stringify({ since, texts }))
  }

  return {
    /** What this tab is sending to a chat. Reactive. */
    textsTo: (chat: string): readonly string[] => sending.get(chat)?.texts ?? [],

    /** Keeps a text until `send` ends. */
    async during<Result>(chat: string, text: string, send: () => Promise<Result>): Promise<Result> {
      if (!chat || !text.trim()) return send()
      const { since, texts } = sending.get(chat) ?? { since: Date.now(), texts: [] }
      sending.set(chat, { since, texts: [...texts, text] })
      keep(chat)
      try {
        return await send()
      } finally {
        const left = [...(sending.get(chat)?.texts ?? [])]
        left.splice(left.indexOf(text), 1)
        if (left.length) sending.set(chat, { since, texts: left })
        else sending.delete(chat)
        keep(chat)
      }
    },

    /** Keeps the caption as typed so far. An empty one ends this. */
    keepCaption: (chat: string, caption: string): void => {
      captions.set(chat, caption)
      keep(chat)
    },

    /** Calls back with what each tab that is gone, or goes later, was still sending to the chat. */
    onAbandoned(chat: string, restore: (abandoned: TextsInFlight) => void): void {
      for (const key of keysOf(chat)) {
        if (key === ownKey(chat)) continue
        void acquireTabLock(lockName(key.slice(chatPrefix(chat).length))).then((release) => {
          const abandoned = readTexts(key)
          writeLocalStorage(key, undefined)
          if (abandoned) restore(abandoned)
          release()
        })
      }
    },

    /** Removes what any tab keeps for a chat that was deleted. */
    clear(chat: string): void {
      sending.delete(chat)
      captions.delete(chat)
      writes.remove(ownKey(chat))
      for (const key of keysOf(chat)) writeLocalStorage(key, undefined)
    },

    /** Leaves the texts to other tabs, as if this one had been closed. */
    abandon(): void {
      void ownLock?.then((release) => release())
      ownLock = undefined
      sending.clear()
      captions.clear()
    },
  }
}

const lockName = (tab: string): string => `kiv.sending.${tab}`
const chatPrefix = (chat: string): string => `kiv-sending:${chat}:`

/** Returns the chat's key of each tab. Chat ids contain colons, so one can begin with another. */
const keysOf = (chat: string): string[] =>
  localStorageKeys(chatPrefix(chat)).filter(
    (key) => !key.slice(chatPrefix(chat).length).includes(':'),
  )

function readTexts(key: string): TextsInFlight | undefined {
  const { since, texts } = (readLocalStorageJson(key) ?? {}) as { since?: unknown; texts?: unknown }
  const isValid =
    typeof since === 'number' &&
    Array.isArray(texts) &&
    texts.every((text) => typeof text === 'string')
  return isValid ? { since, texts } : undefined
}
