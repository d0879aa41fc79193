import type { AvatarRow } from '@/storage/schema'

/** An identity has no colour field: its description holds the colour, after this prefix. */
export const COLOUR_PREFIX = 'Color: '

/** Returns the colour that the user has chosen for an identity, if any. Only its own devices see it. */
export const chosenColour = ({ description }: Pick<AvatarRow, 'description'>): string | undefined =>
  description?.startsWith(COLOUR_PREFIX) ? description.slice(COLOUR_PREFIX.length) : undefined
