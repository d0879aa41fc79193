import type { BadgePlugin, DockBridge } from './bridge'
import { nativePlatform } from './native-platform'
import { shellGlobal, shellPlugin } from './plugins'

/** Shows a count on the app's icon. Does nothing in a browser. */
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
