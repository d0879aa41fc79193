import { type ReleaseLock, tryTabLock } from '@/platform/tab-locks'
import { catalogChoice } from '../ringtones/catalog-choice'
import { ringtoneState } from '../ringtones/ringtone-state'
import { incomingById, outgoingById } from './catalog'
import type { Melody } from './melody'
import {
  CALL_DECLINED_RINGTONE,
  CALL_END_RINGTONE,
  PEER_RETURNED_RINGTONE,
  RECONNECT_KNOCK_RINGTONE,
} from './outgoing-melodies'
import { canPlay, play, playSound, PREVIEW_CYCLES, type SoundHandle } from './synthesizer'

const RING_LOCK = 'kiv.call.ringtone'
const TONE_LOCK = 'kiv.call.sound'
/** While a call rings, a silent tab asks this often whether it should ring. */
const RING_RETRY_MS = 1000

/** The attempt to ring that is under way. Replaced for every call, so that an old one is noticed. */
let ringing: { sound?: SoundHandle; release?: ReleaseLock; retry?: Timer } | undefined
let ringback: SoundHandle | undefined
let preview: { sound?: SoundHandle | undefined; onDone: () => void } | undefined

type Timer = ReturnType<typeof setTimeout>

/**
 * Rings until `stopRinging`, in one tab of the browser. The other tabs keep trying, because the one
 * that rings may be closed, and because the browser keeps an untouched tab silent.
 */
export function startRinging(): void {
  if (ringing) return
  ringing = {}
  void tryToRing()
}

export function stopRinging(): void {
  if (!ringing) return
  clearTimeout(ringing.retry)
  ringing.sound?.stop()
  ringing.release?.()
  ringing = undefined
}

export const isRinging = (): boolean => ringing?.sound !== undefined

async function tryToRing(): Promise<void> {
  const attempt = ringing
  if (!attempt) return
  const release = await tryTabLock(RING_LOCK).catch(() => () => {})
  const isAudible = release !== undefined && (await canPlay())
  if (ringing === attempt && isAudible) {
    stopPreview()
    const sound = ringtoneState.sound
      ? playSound(ringtoneState.sound, 'endless')
      : play(incomingById(catalogChoice.incoming), 'endless')
    if (sound) return void Object.assign(attempt, { sound, release })
  }
  release?.()
  if (ringing === attempt) attempt.retry = setTimeout(() => void tryToRing(), RING_RETRY_MS)
}

export function startRingback(): void {
  ringback ??= play(outgoingById(catalogChoice.outgoing), 'endless')
}

export function stopRingback(): void {
  ringback?.stop()
  ringback = undefined
}

export const playCallEndTone = () => playInOneTab(CALL_END_RINGTONE)
export const playDeclinedTone = () => playInOneTab(CALL_DECLINED_RINGTONE)
export const playReconnectKnock = () => playInOneTab(RECONNECT_KNOCK_RINGTONE)
export const playPeerReturnedTone = () => playInOneTab(PEER_RETURNED_RINGTONE)

async function playInOneTab(tone: Melody): Promise<void> {
  const release = await tryTabLock(TONE_LOCK).catch(() => () => {})
  if (release && !((await canPlay()) && play(tone, 1, release))) release()
}

/** Plays a melody of the catalog. `onDone` is called exactly once, however the preview ends. */
export const previewMelody = (melody: Melody, onDone: () => void): void =>
  startPreview(onDone, (onEnd) => play(melody, PREVIEW_CYCLES, onEnd))

/** Like `previewMelody`, for the user's own sound. */
export const previewSound = (sound: AudioBuffer, onDone: () => void): void =>
  startPreview(onDone, (onEnd) => playSound(sound, 'once', onEnd))

export function stopPreview(): void {
  const ended = preview
  preview = undefined
  ended?.sound?.stop()
  ended?.onDone()
}

function startPreview(
  onDone: () => void,
  start: (onEnd: () => void) => SoundHandle | undefined,
): void {
  stopPreview()
  if (isRinging()) return onDone()
  const current: typeof preview = { onDone }
  preview = current
  current.sound = start(() => {
    if (preview === current) stopPreview()
  })
  if (!current.sound) stopPreview()
}
