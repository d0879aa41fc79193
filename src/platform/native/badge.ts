import type { BadgePlugin, DockBridge } from './bridge'
import { nativePlatform } from './native-platform'
import { shellGlobal, shellPlugin } from './plugins'

interface BadgeChat {
  unreadCount?: number | undefined
  /** When the chat's mute ends, in milliseconds. */
  mutedUntil?: number | null | undefined
}

let shown: number | undefined

/** Shows how many chats have unread messages and are not muted on the app's icon. */
export async function updateBadgeCount(chats: readonly BadgeChat[], now: number): Promise<void> {
  const count = chats.filter(
    ({ unreadCount, mutedUntil }) => (unreadCount ?? 0) > 0 && (mutedUntil ?? 0) <= now,
  ).length
  if (count === shown) return
  shown = count
  await setAppBadge(count)
}

/** Does nothing in a browser. */
export async function setAppBadge(count: number): Promise<void> {
  try {
    const dock = shellGlobal<DockBridge>('dock', 'setBadge')
    const badge = nativePlatform.hasNativeCallBridge && shellPlugin<BadgePlugin>('Badge')
    if (dock) await dock.setBadge(count)
    else if (badge) await (count > 0 ? badge.set({ count }) : badge.clear())
  } catch (error) {
    console.warn('[Значок]', error)
  }
}
