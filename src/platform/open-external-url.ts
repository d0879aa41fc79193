import { platformFacts } from './native'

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
  opener: ExternalOpener = pageOpener,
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

const pageOpener: ExternalOpener = {
  isNative: platformFacts.isNative,
  openNative: () => Promise.reject(new Error('No shell hosts this page')),
  openTab: (url) => void window.open(url, '_blank', 'noopener,noreferrer'),
}
