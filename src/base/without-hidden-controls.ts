/** Direction controls could make "gnp.exe" read as a PNG, and line breaks could hide an ending. */
const HIDDEN_CONTROLS = /[\p{Bidi_Control}\p{Cc}\u2028\u2029]/gu

/** Removes what would change the direction or the lines of the text around a name. */
export const withoutHiddenControls = (name: string): string => name.replace(HIDDEN_CONTROLS, '')
