import { ownIdentities } from '@/account/current-user'
import { colorForName } from './name-colour'

/**
 * Returns a person's colour. Our own rows may carry a local avatar id, which other devices never
 * see, so the colour is always derived from the DID.
 */
export const personColour = (id: string): string =>
  colorForName(ownIdentities().find((identity) => identity.id === id)?.did ?? id)

/** The inline style for an element of class `kiv-person`, which derives the text colours from it. */
export const personStyle = (id: string) => ({ '--kiv-person': personColour(id) })
