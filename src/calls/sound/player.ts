import { sleep } from '@/base/sleep'
import { type ReleaseLock, tryTabLock } from '@/platform/tabs/tab-locks'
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
/**
 * Building a melody's reverb blocks the page for a while. By then, the call should be on the screen,
 * and the offer on its way.
 */
const HEAD_START_MS = 100

interface CallSound {
  sound?: SoundHandle | undefined
  release?: ReleaseLock
}

/** The sounds of this tab. Replaced for every call, so that a late start notices that it is over. */
let ringing: CallSound | undefined
let ringback: CallSound | undefined
let preview: { sound?: SoundHandle | undefined; onDone: () => void } | undefined

/**
 * Rings until `stopRinging`, in one tab of the browser. Repeat the call while the phone should ring:
 * the tab that rings may be closed, and the browser keeps an untouched tab silent.
 */
export function startRinging(): void {
  if (ringing) return
  const ring: CallSound = {}
  ringing = ring
  void ringInOneTab(ring).then((isStarted) => {
    if (!isStarted && ringing === ring) ringing = undefined
  })
}

export function stopRinging(): void {
  ringing?.sound?.stop()
  ringing?.release?.()
  ringing = undefined
}

export const isRinging = (): boolean => ringing?.sound !== undefined

/** Returns whether the ring sounds now. */
async function ringInOneTab(ring: CallSound): Promise<boolean> {
  await sleep(HEAD_START_MS)
  if (ringing !== ring) return false
  // Asked first, because a silent tab must not even briefly hold the lock that another one needs.
  if (!(await canPlay())) return false
  const release = await takeLock(RING_LOCK)
  if (!release || ringing !== ring) {
    release?.()
    return false
  }
  stopPreview()
  const sound = ringtoneState.sound
    ? playSound(ringtoneState.sound, 'endless')
    : play(incomingById(catalogChoice.incoming), 'endless')
  if (sound) Object.assign(ring, { sound, release })
  else release()
  return sound !== undefined
}

/** If locks do not work, every tab plays. */
const takeLock = (name: string): Promise<ReleaseLock | undefined> =>
  tryTabLock(name).catch(() => () => {})

export async function startRingback(): Promise<void> {
  if (ringback) return
  const own: CallSound = {}
  ringback = own
  await sleep(HEAD_START_MS)
  if (ringback === own) own.sound = play(outgoingById(catalogChoice.outgoing), 'endless')
}

export function stopRingback(): void {
  ringback?.sound?.stop()
  ringback = undefined
}

export const playCallEndTone = () => playInOneTab(CALL_END_RINGTONE)
export const playDeclinedTone = () => playInOneTab(CALL_DECLINED_RINGTONE)
export const playReconnectKnock = () => playInOneTab(RECONNECT_KNOCK_RINGTONE)
export const playPeerReturnedTone = () => playInOneTab(PEER_RETURNED_RINGTONE)

/** Held by this tab until its last tone has died away, because one tone can follow another. */
let toneLock: Promise<ReleaseLock | undefined> | undefined
let tonesPlaying = 0

async function playInOneTab(tone: Melody): Promise<void> {
  if (!(await canPlay())) return
  tonesPlaying++
  toneLock ??= takeLock(TONE_LOCK)
  if (!(await toneLock) || !play(tone, 1, onToneDone)) onToneDone()
}

function onToneDone(): void {
  tonesPlaying--
  if (tonesPlaying > 0) return
  void toneLock?.then((release) => release?.())
  toneLock = undefined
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
