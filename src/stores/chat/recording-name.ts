/** Returns a name such as "voice_20250307090542.webm", with the time in UTC. */
export function recordingName(kind: 'voice' | 'video', mime: string): string {
  const stamp = new Date().toISOString().replace(/\D/g, '').slice(0, 14)
  const mp4 = kind === 'voice' ? 'm4a' : 'mp4'
  return `${kind}_${stamp}.${mime.includes('mp4') ? mp4 : 'webm'}`
}

/** Whether the app has named this voice message itself. Such a name only tells when it was recorded. */
export const isVoiceRecordingName = (name: string): boolean => /^voice_\d{14}\./.test(name)
