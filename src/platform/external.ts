import { platformFacts } from './native'

export interface ExternalOpener {
  /** Opens through the shell. */
  isNative: boolean
  openNative(url: string): Promise<void>
  /** The opened page learns neither of this one nor of its address. */
  openTab(url: string): void
}

/** Opens an address outside the app, and says how. */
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
