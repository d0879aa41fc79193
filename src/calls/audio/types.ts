/** The microphone and camera as a call sends them. */
export interface LocalAudioChain {
  readonly stream: MediaStream
  setGain(value: number): void
  setMuted(isMuted: boolean): void
  /** Turns the microphone and the camera off. */
  stop(): void
}

export interface OpenMicrophoneOptions {
  /** Captures from the given input, or from the system's if the id is empty. */
  capture: (deviceId: string) => Promise<MediaStream>
  isMuted: boolean
  /**
   * Called with the new stream after the user has switched to another microphone. The old one stays
   * open until this resolves.
   */
  onStream: (stream: MediaStream) => void | Promise<void>
  /**
   * Called when the microphone was unplugged or taken away, and no other could be captured. The next
   * `setMuted(false)` tries again.
   */
  onLost: () => void
}

/**
 * The microphone of one call. It follows the chosen device and gain until it is stopped. A switch
 * that is under way by then releases what it captured.
 */
export interface LocalStreamHandle extends LocalAudioChain {}

export type OpenMicrophone = (options: OpenMicrophoneOptions) => Promise<LocalStreamHandle>
