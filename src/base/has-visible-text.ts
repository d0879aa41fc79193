// Zero-width characters and direction marks are valid inside emoji and right-to-left text, but alone
// they show nothing. U+2800 is the empty braille pattern.
const VISIBLE = /[^\s\p{Control}\p{Default_Ignorable_Code_Point}\u2800]/u

/** Whether a text has anything to show. Blank texts are not sent as messages. */
export const hasVisibleText = (text: string): boolean => VISIBLE.test(text)
