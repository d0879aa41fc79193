/*
 * Looks up a ringtone's score by id, with separate lists for incoming and outgoing ones. The `!`
 * holds only while each default id stays in its own list.
 */
import { DEFAULT_INCOMING, DEFAULT_OUTGOING } from '../ringtones/catalog-choice'
import { INCOMING_RINGTONES } from './incoming-melodies'
import type { Melody } from './melody'
import { OUTGOING_RINGTONES } from './outgoing-melodies'

/** Both return the default melody for an unknown id. */
export const incomingById = (id: string): Melody =>
  find(INCOMING_RINGTONES, id) ?? find(INCOMING_RINGTONES, DEFAULT_INCOMING)!
export const outgoingById = (id: string): Melody =>
  find(OUTGOING_RINGTONES, id) ?? find(OUTGOING_RINGTONES, DEFAULT_OUTGOING)!

const find = (melodies: readonly Melody[], id: string) => melodies.find((it) => it.id === id)
