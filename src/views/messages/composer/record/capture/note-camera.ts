import { shallowReactive, shallowReadonly } from 'vue'
import { readLocalStorageJson, writeLocalStorage } from '@/platform/local-storage'
import { isRecord } from '@/protocol/encoding'

const STORAGE_KEY = 'kiv.videoNote.camera'

export interface NoteCameraState {
  cameras: readonly Pick<MediaDeviceInfo, 'deviceId' | 'label'>[]
  /** A device id, or an empty string for the system's camera. */
  chosen: string
  /** Whether the chosen camera is not connected. */
  missing: boolean
  /** False while the browser hides the cameras' names, until the user has allowed the camera. */
  labelsKnown: boolean
}

const state = shallowReactive<NoteCameraState>({
  cameras: [],
  chosen: storedChoice() ?? '',
  missing: false,
  labelsKnown: true,
})
let isWatchingDevices = false

/** The camera that this device records video notes with. */
export const NoteCamera = {
  state: shallowReadonly(state),

  /** Reloads the list of cameras, and keeps it current from then on. */
  async refresh(): Promise<void> {
    state.chosen = storedChoice() ?? state.chosen
    state.cameras = await listCameras()
    state.labelsKnown = state.cameras.every(({ label }) => label)
    updateMissing()
  },

  choose(deviceId: string): void {
    state.chosen = deviceId
    writeLocalStorage(STORAGE_KEY, JSON.stringify({ deviceId }))
    updateMissing()
  },

  /** Returns undefined if the system shall choose, also because the chosen camera is missing. */
  deviceForRecording: (): string | undefined =>
    state.missing ? undefined : state.chosen || undefined,
}

function storedChoice(): string | undefined {
  const stored = readLocalStorageJson(STORAGE_KEY)
  return isRecord(stored) && typeof stored.deviceId === 'string' ? stored.deviceId : undefined
}

async function listCameras(): Promise<NoteCameraState['cameras']> {
  // Pages outside a secure context have no media devices.
  if (!('mediaDevices' in navigator)) return []
  const { mediaDevices } = navigator
  try {
    const all = await mediaDevices.enumerateDevices()
    if (!isWatchingDevices)
      mediaDevices.addEventListener('devicechange', () => NoteCamera.refresh())
    isWatchingDevices = true
    return all
      .filter(({ kind }) => kind === 'videoinput')
      .map(({ deviceId, label }) => ({ deviceId, label }))
  } catch (error) {
    console.warn('[NoteCamera] список камер не получен:', error)
    return []
  }
}

function updateMissing(): void {
  const { cameras, chosen } = state
  // Until the user has allowed the camera, browsers hide the ids too, and the chosen one may be there.
  state.missing = chosen !== '' && cameras.every(({ deviceId }) => deviceId && deviceId !== chosen)
}

// ── Opening ──

const SQUARE = { width: { ideal: 720 }, height: { ideal: 720 } }

export type FacingMode = 'user' | 'environment'

/** Opens the chosen camera with the microphone, or the front camera if that one is not available. */
export async function openNoteCamera(): Promise<MediaStream> {
  await NoteCamera.refresh()
  const deviceId = NoteCamera.deviceForRecording()
  if (deviceId)
    try {
      const video = { ...SQUARE, deviceId: { exact: deviceId } }
      return await navigator.mediaDevices.getUserMedia({ video, audio: true })
    } catch (error) {
      if (!isUnavailable(error)) throw error
      console.warn('[VideoNote] выбранная камера не отдалась, пишем с системной', error)
    }
  const video = { ...SQUARE, facingMode: 'user' }
  return navigator.mediaDevices.getUserMedia({ video, audio: true })
}

export const openCameraFacing = (facingMode: FacingMode): Promise<MediaStream> =>
  navigator.mediaDevices.getUserMedia({ video: { ...SQUARE, facingMode } })

const UNAVAILABLE = ['OverconstrainedError', 'NotFoundError', 'NotReadableError']

const isUnavailable = (error: unknown): boolean =>
  error instanceof Error && UNAVAILABLE.includes(error.name)
