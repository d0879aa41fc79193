const MAX_CODE_POINTS = 16

/** Returns the text to draw for a reaction. Members can send any text of any length as one. */
export const reactionLabel = (emoji: string): string =>
  Array.from(emoji.slice(0, MAX_CODE_POINTS * 2))
    .slice(0, MAX_CODE_POINTS)
    .join('')
