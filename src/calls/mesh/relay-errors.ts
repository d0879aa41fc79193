import type { LinkTrouble } from './types'

/** Tells what a TURN server's error code means for the user, or undefined if it means nothing. */
export function classifyRelayError(code: number, url: string): LinkTrouble | undefined {
  if (!/^turns?:/.test(url)) return undefined
  if (code === 486 || code === 508) return 'relay_busy'
  return code === 401 || code === 403 || code === 438 ? 'relay_rejected' : undefined
}
