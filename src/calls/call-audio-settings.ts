import { onStoredElsewhere, readLocalStorageJson } from '@/platform/local-storage'

const STORAGE_KEY = 'kiv.callAudio'

/** The id of the system's default device. */
export const SYSTEM_DEVICE = ''
export const MAX_INPUT_GAIN = 2

export interface CallAudioSettings {
  inputDeviceId: string
  outputDeviceId: string
  /** From 0 to 2; 1 leaves the microphone's level unchanged. */
  inputGain: number
  /** The volume of the other participants, from 0 to 1. */
  outputVolume: number
  /** The output of the media player. If null, it plays where calls do. */
  playerOutputDeviceId: string | null
}

export const CALL_AUDIO_DEFAULTS: Readonly<CallAudioSettings> = {
  inputDeviceId: SYSTEM_DEVICE,
  outputDeviceId: SYSTEM_DEVICE,
  inputGain: 1,
  outputVolume: 1,
  playerOutputDeviceId: null,
}

export const loadCallAudioSettings = (): CallAudioSettings =>
  mergeCallAudioSettings(CALL_AUDIO_DEFAULTS, readLocalStorageJson(STORAGE_KEY))

/** Calls back with the settings that another tab has stored. */
export const onCallAudioSettings = (callback: (settings: CallAudioSettings) => void): void =>
  onStoredElsewhere(STORAGE_KEY, () => callback(loadCallAudioSettings()))

/** Not `writeLocalStorage`, because a failure is worth a line in the log. */
export function saveCallAudioSettings(settings: Readonly<CallAudioSettings>): void {
  const { inputDeviceId, outputDeviceId, inputGain, outputVolume, playerOutputDeviceId } = settings
  const stored = { inputDeviceId, outputDeviceId, inputGain, outputVolume, playerOutputDeviceId }
  try {
    localStorage.setItem(STORAGE_KEY, JSON.stringify(stored))
  } catch (error) {
    console.warn('[CallAudio] Настройки звука не сохранились:', error)
  }
}

/** Takes over the well-formed fields of a patch, with the numbers clamped to their ranges. */
export function mergeCallAudioSettings(
  current: Readonly<CallAudioSettings>,
  patch: unknown,
): CallAudioSettings {
  const fields: Partial<Record<keyof CallAudioSettings, unknown>> = Object(patch)
  const device = (value: unknown, fallback: string) =>
    typeof value === 'string' ? value : fallback
  const { playerOutputDeviceId: output } = fields
  return {
    inputDeviceId: device(fields.inputDeviceId, current.inputDeviceId),
    outputDeviceId: device(fields.outputDeviceId, current.outputDeviceId),
    inputGain: clampNumber(fields.inputGain, 0, MAX_INPUT_GAIN, current.inputGain),
    outputVolume: clampNumber(fields.outputVolume, 0, 1, current.outputVolume),
    playerOutputDeviceId:
      output === null || typeof output === 'string' ? output : current.playerOutputDeviceId,
  }
}

const clampNumber = (value: unknown, min: number, max: number, fallback: number): number =>
  typeof value === 'number' && Number.isFinite(value)
    ? Math.min(Math.max(value, min), max)
    : fallback
