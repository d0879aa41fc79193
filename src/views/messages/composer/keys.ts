type PressedKey = Pick<KeyboardEvent, 'shiftKey' | 'ctrlKey' | 'metaKey'>

/** What Enter does in the field. Alt changes nothing. */
export function enterKeyAction(
  { shiftKey, ctrlKey, metaKey }: PressedKey,
  enterToSend: boolean,
): 'send' | 'newline' {
  const sends = enterToSend ? !shiftKey : ctrlKey || metaKey
  return sends ? 'send' : 'newline'
}

/** The key belongs to an input method, which is still putting a word together. */
export const isComposingKey = ({ isComposing, keyCode }: KeyboardEvent): boolean =>
  // Safari ends the word before it tells of the key that did it.
  isComposing || keyCode === 229
