/*
 * Builds the stream that a call sends from a captured one, together with its gain, mute and stop
 * controls. Sound normally passes through a Web Audio graph; if that is impossible, the captured
 * stream is sent as it is. Both variants offer the same interface, so callers need not know which
 * one they hold.
 */
import type { LocalAudioChain } from './types'

/** Puts an adjustable gain between the captured microphone and the stream that the call sends. */
export function createLocalAudio(captured: MediaStream, gain: number): LocalAudioChain {
  if (!globalThis.AudioContext || !captured.getAudioTracks().length)
    return createDirectAudio(captured)
  // Declared outside the `try` so that a context whose graph failed to build can still be closed.
  let context: AudioContext | undefined
  try {
    context = new AudioContext()
    return createGainedAudio(captured, gain, context)
  } catch (error) {
    console.warn('[LocalAudio] Тракт микрофона не собрался, идём напрямую:', error)
    context?.close().catch(() => {})
    return createDirectAudio(captured)
  }
}

function createGainedAudio(
  captured: MediaStream,
  gain: number,
  context: AudioContext,
): LocalAudioChain {
  const volume = new GainNode(context, { gain })
  const output = new MediaStreamAudioDestinationNode(context)
  new MediaStreamAudioSourceNode(context, { mediaStream: captured }).connect(volume).connect(output)
  const tracks = output.stream.getAudioTracks()
  // Video bypasses the graph: the captured camera tracks themselves are sent.
  const stream = new MediaStream([...tracks, ...captured.getVideoTracks()])
  return {
    stream,
    // Changes the live node, so the stream stays the same and need not be sent anew.
    setGain: (value) => void (volume.gain.value = value),
    // Disabling the microphone's own track too turns off the system's recording mark.
    setMuted: (isMuted) => enable([...captured.getAudioTracks(), ...tracks], !isMuted),
    stop() {
      // The captured tracks hold the devices, and `stream` adds the generated sound track. A
      // camera track is in both; stopping it twice does no harm.
      stopTracks([captured, stream])
      context.close().catch(() => {})
    },
  }
}

const createDirectAudio = (stream: MediaStream): LocalAudioChain => ({
  stream,
  // There is no gain node here, so the level stays as captured.
  setGain: () => {},
  setMuted: (isMuted) => enable(stream.getAudioTracks(), !isMuted),
  stop: () => stopTracks([stream]),
})

function enable(tracks: readonly MediaStreamTrack[], enabled: boolean): void {
  for (const track of tracks) track.enabled = enabled
}

function stopTracks(streams: readonly MediaStream[]): void {
  for (const track of streams.flatMap((stream) => stream.getTracks())) track.stop()
}
