import { shellGlobal } from '../native/plugins'

/** Whether the window has just got the focus and nothing was pressed or moved since. */
let isFreshFocus = false
let isActivating = false

function forget(): void {
  isFreshFocus = isActivating = false
}

/**
 * Recognises the press that brings a desktop window to the front. The system passes it on to the
 * page, where it could confirm something that the user did not even see.
 */
export const activatingPressTracker = {
  noteFocus: (): void => {
    isFreshFocus = true
    isActivating = false
  },
  notePress: (): void => {
    isActivating = isFreshFocus
    isFreshFocus = false
  },
  noteRelease: (): void => void (isActivating = false),
  noteOtherInput: forget,
  reset: forget,
  /** Always false outside the desktop shell. */
  isActivatingPress: (): boolean =>
    isActivating && shellGlobal<{ pathFor: unknown }>('kivFiles', 'pathFor') !== undefined,
}

/** Returns a function that stops the tracking. */
export function installActivationTracking(
  target: Pick<EventTarget, 'addEventListener'> = window,
): () => void {
  const stop = new AbortController()
  const { signal } = stop
  const onInput = { capture: true, signal }
  const { noteFocus, reset, notePress, noteRelease, noteOtherInput } = activatingPressTracker
  target.addEventListener('focus', noteFocus, { signal })
  target.addEventListener('blur', reset, { signal })
  target.addEventListener('pointerdown', notePress, onInput)
  // The click comes right after this event, and still belongs to the press.
  target.addEventListener('pointerup', () => setTimeout(noteRelease), onInput)
  target.addEventListener('pointermove', noteOtherInput, onInput)
  target.addEventListener('keydown', noteOtherInput, onInput)
  return () => stop.abort()
}
