// Every tab receives each message, but only the first to store it tells the user. If nobody looks at
// that tab, it offers its notice to the others.

import { RecentMap } from '@/base/recent-map'
import type { InAppNotice, OtherTabsPort } from '@/chat/ports'
import { createTabChannel } from '@/platform/tabs/tab-channel'
import { tryTabLock } from '@/platform/tabs/tab-locks'
import { personIsLooking } from '@/platform/window/window-visibility'
import { visibleChats } from '@/stores/panes'
import { inAppNotice } from './in-app-notice'

export const NOTICES_CHANNEL = 'kiv.notices'
/** Long enough for a busy tab. Only then does the user get a system notification. */
const ANSWER_MS = 1000
/** Two tabs can store a message at the same time. A busy one comes this much later with its notice. */
const RIVAL_MS = 10_000

/** A new tab says "hello", and the others answer "here". */
export type NoticesMessage =
  | { type: 'hello' | 'here' }
  | { type: 'offer'; notice: InAppNotice; hasCard: boolean }
  | { type: 'taken'; key: string }
  | { type: 'deleted'; keys: readonly string[] }

const tabs = createTabChannel<NoticesMessage>(NOTICES_CHANNEL, '[Notices] Another tab:')
let hasHeardOthers = false
/** The offers that no tab has taken yet, by key. */
const offers = new Map<string, () => void>()
/** The keys of the latest cards. Two tabs can store a message at the same time, and both tell of it. */
const shown = new RecentMap<string, true>(100)

export function showNotice(notice: InAppNotice): void {
  if (shown.has(notice.key)) return
  shown.set(notice.key, true)
  inAppNotice.show(notice)
}

/** Takes deleted messages off the cards, also in the other tabs: only one of them applies a deletion. */
export function forgetNotices(keys: readonly string[]): void {
  inAppNotice.forget(keys)
  if (hasHeardOthers) tabs.announce({ type: 'deleted', keys })
}

/** Joins the browser's other tabs. From then on, this one shows their notices while it is looked at. */
export function joinOtherTabs(): OtherTabsPort | null {
  if (typeof BroadcastChannel === 'undefined') return null
  tabs.subscribe(hear)
  tabs.announce({ type: 'hello' })
  return { exist: () => hasHeardOthers, offerNotice }
}

function hear(message: NoticesMessage): void {
  hasHeardOthers = true
  if (message.type === 'hello') return tabs.announce({ type: 'here' })
  if (message.type === 'taken') return offers.get(message.key)?.()
  if (message.type === 'deleted') return inAppNotice.forget(message.keys)
  if (message.type !== 'offer' || !personIsLooking()) return
  const { notice, hasCard } = message
  tabs.announce({ type: 'taken', key: notice.key })
  if (hasCard && !visibleChats.list.includes(notice.chatId)) showNotice(notice)
}

/** See `OtherTabsPort`. */
export async function offerNotice(notice: InAppNotice, hasCard: boolean): Promise<boolean> {
  if (!hasHeardOthers) return false
  const { key, preview } = notice
  // The notices of one call share a key, but each has its own text.
  const release = await tryTabLock(`${NOTICES_CHANNEL}:${key}:${preview}`)
  if (!release) return true
  setTimeout(release, RIVAL_MS)
  const answer = new Promise<boolean>((resolve) => {
    offers.set(key, () => resolve(true))
    setTimeout(() => resolve(false), ANSWER_MS)
  })
  tabs.announce({ type: 'offer', notice, hasCard })
  const isTaken = await answer
  offers.delete(key)
  return isTaken
}
