/**
 * Picks the recording format for voice and video notes: the first type in each list that the
 * browser's MediaRecorder accepts, so the order of a list is its preference.
 */
const VOICE_MIMES = [
  'audio/webm;codecs=opus',
  'audio/mp4',
  'audio/webm',
  'audio/ogg;codecs=opus',
] as const

const VIDEO_NOTE_MIMES = [
  'video/mp4;codecs=avc1,mp4a.40.2',
  'video/mp4',
  'video/webm;codecs=vp9,opus',
  'video/webm;codecs=vp8,opus',
  'video/webm',
] as const

/**
 * Gives undefined where MediaRecorder does not exist, as well as when no type is supported.
 */
const firstSupported = (mimes: readonly string[]): string | undefined =>
  globalThis.MediaRecorder && mimes.find((mime) => MediaRecorder.isTypeSupported(mime))

export const pickVoiceMime = (): string | undefined => firstSupported(VOICE_MIMES)
export const pickVideoNoteMime = (): string | undefined => firstSupported(VIDEO_NOTE_MIMES)

export function voiceRecordingSupported(): boolean {
  const mime = pickVoiceMime()
  // Pages outside a secure context have no media devices.
  const hasGetUserMedia = 'mediaDevices' in navigator
  // Only logged, because without MediaRecorder `mime` is already undefined.
  const hasMediaRecorder = 'MediaRecorder' in globalThis
  console.log('[VoiceRecorder] support check:', { hasMediaRecorder, hasGetUserMedia, mime })
  return Boolean(hasGetUserMedia && mime)
}
