import { incomingById } from './catalog'
import { PREVIEW_CYCLES, renderOffline } from './synthesizer'
import { encodeWav } from './wav'

/** Renders a melody of the catalog as a WAV file. Returns undefined if the browser cannot. */
export async function nativeRingtoneBytes(id: string): Promise<Uint8Array | undefined> {
  const sound = await renderOffline(incomingById(id), PREVIEW_CYCLES)
  return sound && encodeWav(sound)
}
