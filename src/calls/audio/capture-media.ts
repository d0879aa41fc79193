import { errorMessageOf } from '@/base/errors'
import type { CallMedia } from '../service/types'

/**
 * Captures the microphone and, for a video call, the camera. Falls back to the system's default
 * microphone if `deviceId` is empty or fails, and to sound alone if the camera cannot be used.
 */
export async function captureMedia(media: CallMedia, deviceId: string): Promise<MediaStream> {
  try {
    return await capture(media, deviceId)
  } catch (error) {
    if (media === 'audio') throw error
    console.warn('[CallService] No camera, so only sound is sent:', errorMessageOf(error))
    return capture('audio', deviceId)
  }
}

async function capture(media: CallMedia, deviceId: string): Promise<MediaStream> {
  const devices = globalThis.navigator?.mediaDevices
  if (!devices) throw new Error('This page cannot use the microphone')
  const video = media === 'video'
  if (!deviceId) return devices.getUserMedia({ audio: true, video })
  try {
    return await devices.getUserMedia({ audio: { deviceId: { exact: deviceId } }, video })
  } catch (error) {
    console.warn(
      '[ChatService] Выбранный микрофон недоступен, берём системный:',
      errorMessageOf(error),
    )
    return devices.getUserMedia({ audio: true, video })
  }
}
