import { CallAudio } from '@/calls/call-audio'

/** Makes an element louder than 100 %. */
interface MediaGain {
  context: AudioContext
  gain: GainNode
  /** The last change of the output device. They must not overlap. */
  sinkChange: Promise<void>
}

/** TypeScript's DOM types know `setSinkId` only for elements. */
type WithSink = Partial<Pick<HTMLMediaElement, 'setSinkId'>>

/** Once an element plays through a context, it does so for good. */
const gains = new WeakMap<HTMLMediaElement, MediaGain>()

/** Returns the element's gain, made on first use, or undefined if the browser has no Web Audio. */
export function mediaGainFor(element: HTMLMediaElement): MediaGain | undefined {
  const known = gains.get(element)
  if (known) return known
  if (!globalThis.AudioContext) {
    console.warn('[MediaGain] Площадка без Web Audio: громче ста процентов не будет')
    return undefined
  }
  try {
    const context = new AudioContext()
    const gain = context.createGain()
    context.createMediaElementSource(element).connect(gain).connect(context.destination)
    const made = { context, gain, sinkChange: Promise.resolve() }
    gains.set(element, made)
    // From now on the context decides where the element is heard.
    void applyPlayerSink(element)
    wakeElementGain(element)
    return made
  } catch (error) {
    console.warn('[MediaGain] Усиление не подключилось:', error)
    return undefined
  }
}

/** Plays an element at a volume that may exceed 1. */
export function applyElementVolume(element: HTMLMediaElement, volume: number): void {
  const wanted = Number.isFinite(volume) ? Math.max(volume, 0) : 1
  element.volume = Math.min(wanted, 1)
  const stage = wanted > 1 ? mediaGainFor(element) : gains.get(element)
  if (stage) stage.gain.gain.value = Math.max(wanted, 1)
}

/** Browsers suspend a context that was made without a user's gesture. Call this at every start. */
export function wakeElementGain(element: HTMLMediaElement): void {
  const context = gains.get(element)?.context
  if (context?.state !== 'suspended') return
  context.resume().catch((error: unknown) => {
    console.warn('[MediaGain] Контекст усиления не разбудился:', error)
  })
}

/** Frees the context of an element that will not play again. */
export function closeElementGain(element: HTMLMediaElement): void {
  void gains.get(element)?.context.close()
}

/** Sends an element to the output device that the user chose for the player. */
export async function applyPlayerSink(element: HTMLMediaElement): Promise<void> {
  const stage = gains.get(element)
  // Some browsers lack `setSinkId`.
  const direct: WithSink = element
  try {
    if (!stage) return await direct.setSinkId?.(CallAudio.effectivePlayerOutput())
    stage.sinkChange = stage.sinkChange.catch(() => {}).then(() => moveContext(stage.context))
    await stage.sinkChange
  } catch (error) {
    console.warn('[Проигрыватель] устройство вывода не применилось:', error)
  }
}

async function moveContext(context: AudioContext & WithSink & { sinkId?: unknown }): Promise<void> {
  const wanted = CallAudio.effectivePlayerOutput()
  if (!context.setSinkId || context.sinkId === wanted) return
  await context.setSinkId(wanted)
  // In Chromium, a context that changes its device while it starts stands still until it is woken.
  await context.suspend()
  void context.resume()
}
