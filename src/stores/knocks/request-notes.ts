/** Starts the localStorage key of the note of an own request that nobody has answered yet. */
export const REQUEST_NOTE_PREFIX = 'kiv-sending-request:'
