import { getLockhold } from './lockhold-service'

/** Whether the extension can sign for this page, or why it cannot. */
export type LockholdLinkState = 'ok' | 'not-connected' | 'locked' | 'no-extension'

export async function readLockholdLink(): Promise<LockholdLinkState> {
  try {
    const { unlocked, connected } = (await getLockhold()?.status()) ?? {}
    if (unlocked === undefined) return 'no-extension'
    if (!unlocked) return 'locked'
    return connected ? 'ok' : 'not-connected'
  } catch {
    return 'no-extension' // or one of another version
  }
}

/** Returns the key of the text that says why the extension cannot sign. */
export const lockholdLinkText = (link: Exclude<LockholdLinkState, 'ok'>): string =>
  `profile.coldkey.link_${link.replace('-', '_')}`
