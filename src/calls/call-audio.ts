import { shallowReactive } from 'vue'
import { Listeners } from '@/base/listeners'
import {
  type CallAudioSettings,
  loadCallAudioSettings,
  mergeCallAudioSettings,
  onCallAudioSettings,
  saveCallAudioSettings,
  SYSTEM_DEVICE,
} from './call-audio-settings'

export interface AudioDevice {
  deviceId: string
  label: string
}

export interface CallAudioState extends CallAudioSettings {
  inputs: readonly AudioDevice[]
  outputs: readonly AudioDevice[]
  /**
   * False if the browser withholds the devices' names until the microphone has been used once. True
   * until the devices have been read.
   */
  labelsKnown: boolean
}

const state = shallowReactive<CallAudioState>({
  ...loadCallAudioSettings(),
  inputs: [],
  outputs: [],
  labelsKnown: true,
})

let listeners = new Listeners<[CallAudioState]>('[CallAudio]')
let stopWatching: (() => void) | undefined

/**
 * This device's audio choices for calls and for the media player. A chosen device that is unplugged
 * stays chosen, and the system's default stands in for it.
 */
export const CallAudio = {
  state: (): Readonly<CallAudioState> => state,

  update(patch: Partial<CallAudioSettings>): void {
    if (adopt(patch)) saveCallAudioSettings(state)
  },

  effectiveInput: () => effectiveDevice(state.inputDeviceId, state.inputs),
  effectiveOutput: () => effectiveDevice(state.outputDeviceId, state.outputs),
  effectivePlayerOutput: () =>
    effectiveDevice(state.playerOutputDeviceId ?? state.outputDeviceId, state.outputs),

  /** Returns null for the system's default, and for a device whose name is not known. */
  effectivePlayerOutputName(): string | null {
    const chosen = CallAudio.effectivePlayerOutput()
    if (chosen === SYSTEM_DEVICE) return null
    return state.outputs.find(({ deviceId }) => deviceId === chosen)?.label || null
  },

  async refreshDevices(): Promise<void> {
    const before = effectiveDevices()
    try {
      setDevices((await globalThis.navigator?.mediaDevices?.enumerateDevices?.()) ?? [])
    } catch (error) {
      console.warn('[CallAudio] Список устройств недоступен:', error)
    }
    // Otherwise a running call would keep a microphone that has been unplugged.
    if (effectiveDevices() !== before) listeners.emit(state)
  },

  /** Keeps the device lists current from now on. */
  watchDevices(): void {
    const devices = globalThis.navigator?.mediaDevices
    if (!devices?.addEventListener || stopWatching) return
    const refresh = () => void CallAudio.refreshDevices()
    devices.addEventListener('devicechange', refresh)
    stopWatching = () => devices.removeEventListener('devicechange', refresh)
    refresh()
  },

  /** Calls the listener after every change of a setting or of a device in use. */
  subscribe: (listener: (state: CallAudioState) => void): (() => void) => listeners.add(listener),

  /** Drops the listeners and the device lists, and reads the stored settings again. */
  reset(): void {
    listeners = new Listeners('[CallAudio]')
    stopWatching?.()
    stopWatching = undefined
    setDevices([])
    Object.assign(state, loadCallAudioSettings())
  },
}

// Follows the other tabs. Storing their settings again could undo a later change.
onCallAudioSettings(adopt)

/** Returns whether anything has changed. */
function adopt(patch: Partial<CallAudioSettings>): boolean {
  const next = mergeCallAudioSettings(state, patch)
  const fields = Object.keys(next) as (keyof CallAudioSettings)[]
  if (fields.every((field) => next[field] === state[field])) return false
  Object.assign(state, next)
  listeners.emit(state)
  return true
}

const effectiveDevices = (): string =>
  JSON.stringify([
    CallAudio.effectiveInput(),
    CallAudio.effectiveOutput(),
    CallAudio.effectivePlayerOutput(),
  ])

function setDevices(devices: readonly MediaDeviceInfo[]): void {
  const ofKind = (wanted: MediaDeviceKind) =>
    devices
      .filter(({ kind }) => kind === wanted)
      .map(({ deviceId, label }): AudioDevice => ({ deviceId, label }))
  const [inputs, outputs] = [ofKind('audioinput'), ofKind('audiooutput')]
  const all = [...inputs, ...outputs]
  const labelsKnown = all.length > 0 && all.every(({ label }) => label)
  Object.assign(state, { inputs, outputs, labelsKnown })
}

const effectiveDevice = (id: string, devices: readonly AudioDevice[]): string =>
  devices.some(({ deviceId }) => deviceId === id) ? id : SYSTEM_DEVICE
