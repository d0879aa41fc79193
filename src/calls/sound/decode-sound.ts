import { readAudioDuration } from '@/files/describe/probes/player-probes'

const SAMPLE_RATE = 48_000
/** A longer file must be readable from its first bytes, because all of it would fill the memory. */
const MAX_DECODED_SECONDS = 600
const FIRST_BYTES = 128 * 1024

/** The file is too long to be decoded. */
export class SoundTooLongError extends Error {
  override readonly name = 'SoundTooLongError'
}

/**
 * Decodes at most the first `maxSeconds` of an audio file. Rejects if the bytes are no audio that this
 * browser plays.
 */
export async function decodeSound(file: Blob, maxSeconds: number): Promise<AudioBuffer> {
  const seconds = await readAudioDuration(new File([file], '', { type: file.type }))
  for (let size = firstSize(file.size, maxSeconds, seconds); ; size *= 4) {
    const isWhole = size >= file.size
    if (seconds && (seconds * Math.min(size, file.size)) / file.size > MAX_DECODED_SECONDS)
      throw new SoundTooLongError(`The sound file lasts ${Math.round(seconds)} s`)
    try {
      const sound = await decode(file.slice(0, size))
      if (isWhole || sound.duration >= maxSeconds) return cut(sound, maxSeconds)
    } catch (error) {
      if (isWhole) throw error
    }
  }
}

/** Some headers and pictures come before the sound, so take twice the share that is needed. */
function firstSize(size: number, maxSeconds: number, seconds: number | undefined): number {
  if (!seconds) return FIRST_BYTES
  return seconds <= 2 * maxSeconds ? size : Math.ceil((size * 2 * maxSeconds) / seconds)
}

/** An offline context decodes without opening the sound card. */
const decode = async (part: Blob): Promise<AudioBuffer> =>
  new OfflineAudioContext(1, 1, SAMPLE_RATE).decodeAudioData(await part.arrayBuffer())

function cut(sound: AudioBuffer, maxSeconds: number): AudioBuffer {
  const { sampleRate, numberOfChannels } = sound
  const length = Math.floor(maxSeconds * sampleRate)
  if (sound.length <= length) return sound
  const start = new AudioBuffer({ length, sampleRate, numberOfChannels })
  for (let channel = 0; channel < numberOfChannels; channel++)
    start.copyToChannel(sound.getChannelData(channel).subarray(0, length), channel)
  return start
}
