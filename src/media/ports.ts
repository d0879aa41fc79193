import { definePorts } from '@/base/ports'

/** The calls that media makes to features that can be absent. */
export interface MediaPorts {
  /** Whether a call is active or ringing. It is read reactively. If null, there are no calls. */
  isCallBusy: (() => boolean) | null
  /** Whether a voice message or video note is being recorded. It is read reactively. */
  isRecording: (() => boolean) | null
  /** Names a member of a chat, by DID, as the screens do. */
  personName: ((chatId: string, did: string) => string) | null
}

export const mediaPorts = definePorts<MediaPorts>('media', {
  isCallBusy: null,
  isRecording: null,
  personName: null,
})
