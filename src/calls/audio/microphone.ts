import { CallAudio } from '../call-audio'
import { createLocalAudio } from './local-audio'
import type {
  LocalStreamHandle,
  LocalAudioChain,
  OpenMicrophone,
  OpenMicrophoneOptions,
} from './types'

/** Rejects if the microphone cannot be captured. */
export const openMicrophone: OpenMicrophone = async (options) => {
  const deviceId = CallAudio.effectiveInput()
  const captured = await options.capture(deviceId)
  return new Microphone(options, deviceId, captured)
}

class Microphone implements LocalStreamHandle {
  #captured: MediaStream
  #chain: LocalAudioChain
  #isMuted: boolean
  #isStopped = false
  #isSwitching = false
  readonly #unsubscribe: () => void

  constructor(
    private readonly options: OpenMicrophoneOptions,
    /** The device that was captured or tried last. A failed one is not tried again. */
    private deviceId: string,
    captured: MediaStream,
  ) {
    this.#isMuted = options.isMuted
    this.#captured = captured
    this.#chain = this.#process(captured)
    this.#unsubscribe = CallAudio.subscribe(({ inputGain }) => {
      this.setGain(inputGain)
      void this.#switchInputDevice()
    })
    // The user may have chosen another device while this one was being opened.
    void this.#switchInputDevice()
  }

  get stream(): MediaStream {
    return this.#chain.stream
  }

  setGain(value: number): void {
    this.#chain.setGain(value)
  }

  setMuted(isMuted: boolean): void {
    this.#isMuted = isMuted
    this.#chain.setMuted(isMuted)
    // The user may have plugged the microphone in again, or allowed it.
    if (!isMuted && this.#isLost) void this.#switchInputDevice({ isLost: true })
  }

  stop(): void {
    this.#isStopped = true
    this.#unsubscribe()
    this.#chain.stop()
  }

  /** Whether the device was unplugged, or the browser no longer allows it. */
  get #isLost(): boolean {
    return this.#captured.getAudioTracks().every(({ readyState }) => readyState === 'ended')
  }

  #process(captured: MediaStream): LocalAudioChain {
    const chain = createLocalAudio(captured, CallAudio.state().inputGain)
    chain.setMuted(this.#isMuted)
    // Not reported when we stop a track ourselves.
    for (const track of captured.getAudioTracks())
      track.addEventListener('ended', () => void this.#switchInputDevice({ isLost: this.#isLost }))
    return chain
  }

  /** Captures the chosen device, and again if the choice changes meanwhile. */
  async #switchInputDevice({ isLost = false } = {}): Promise<void> {
    if (this.#isSwitching) return
    this.#isSwitching = true
    while (!this.#isStopped && (isLost || this.deviceId !== CallAudio.effectiveInput())) {
      isLost = false
      this.deviceId = CallAudio.effectiveInput()
      try {
        await this.#replaceChain(await this.options.capture(this.deviceId))
      } catch (error) {
        console.warn('[CallService] Микрофон не переключился:', error)
        if (!this.#isStopped && this.#isLost) this.options.onLost()
      }
    }
    this.#isSwitching = false
  }

  async #replaceChain(captured: MediaStream): Promise<void> {
    if (this.#isStopped) return captured.getTracks().forEach((track) => track.stop())
    const previous = this.#chain
    this.#captured = captured
    this.#chain = this.#process(captured)
    try {
      await this.options.onStream(this.#chain.stream)
    } finally {
      previous.stop()
    }
  }
}
