type PressedKey = Pick<KeyboardEvent, 'shiftKey' | 'ctrlKey' | 'metaKey'>

/** Returns whether Enter with the given modifiers sends or inserts a line break. Alt is ignored. */
export function enterKeyAction(
  { shiftKey, ctrlKey, metaKey }: PressedKey,
  enterToSend: boolean,
  isFullEditor = false,
): 'send' | 'newline' {
  if (enterToSend && !isFullEditor) return shiftKey ? 'newline' : 'send'
  const sends = ctrlKey || metaKey || (enterToSend && shiftKey)
  return sends ? 'send' : 'newline'
}

/** Whether the key press is part of an IME composition. */
export const isComposingKey = ({ isComposing, keyCode }: KeyboardEvent): boolean =>
  // Safari ends the composition before the keydown that confirms it, but still reports keyCode 229.
  isComposing || keyCode === 229
