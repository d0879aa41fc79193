/** An identity has no colour field: its description holds the colour, after this prefix. */
export const COLOUR_PREFIX = 'Color: '
