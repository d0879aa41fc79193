import { hasCallButton } from './has-calls'

const REASONS = new Map([
  ['no-binary', 'no_binary'],
  ['version', 'version'],
  ['crashed', 'crashed'],
  ['timeout', 'timeout'],
  ['no-mic', 'no_mic'],
  ['no-media', 'no_media'],
])

/** These tell of the last attempt only, so the next one may work. */
const PASSING = new Set(['no-mic', 'no-media'])

export interface CallNotice {
  /** Whether there is a call button at all. */
  shown: boolean
  /** The text key of why a call cannot be made. */
  reason?: string
  /** Whether the reason keeps the user from calling. */
  blocks: boolean
}

/** Says what the call button of a chat does, given why calls are unavailable there, if they are. */
export function callNoSoundNotice(unavailable: string | undefined): CallNotice {
  if (!unavailable) return { shown: true, blocks: false }
  if (!hasCallButton(unavailable)) return { shown: false, blocks: true }
  const reason = `call.no_sound.${REASONS.get(unavailable) ?? 'unknown'}`
  return { shown: true, reason, blocks: !PASSING.has(unavailable) }
}
