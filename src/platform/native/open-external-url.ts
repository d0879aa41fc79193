import type { BrowserPlugin } from './bridge'
import { nativePlatform } from './native-platform'
import { shellPlugin } from './plugins'

export interface ExternalOpener {
  /** Whether URLs are opened by a native shell instead of in a browser tab. */
  isNative: boolean
  openNative(url: string): Promise<void>
  /** Opens a new tab without giving it an opener reference or a referrer. */
  openTab(url: string): void
}

/** Opens a URL outside the app and returns how it was opened. */
export async function openExternalUrl(
  url: string | undefined,
  opener: ExternalOpener = appExternalOpener(nativePlatform.isNative),
): Promise<'native' | 'tab' | 'refused'> {
  if (!url) return 'refused'
  if (!opener.isNative) {
    opener.openTab(url)
    return 'tab'
  }
  try {
    await opener.openNative(url)
    return 'native'
  } catch (error) {
    console.error('[openExternal]', error)
    return 'refused'
  }
}

export const appExternalOpener = (isNative: boolean): ExternalOpener => ({
  isNative,
  async openNative(url) {
    const browser = shellPlugin<BrowserPlugin>('Browser')
    if (!browser) throw new Error('The shell has no browser')
    await browser.open({ url })
  },
  openTab: (url) => void window.open(url, '_blank', 'noopener,noreferrer'),
})
