/** A video note that plays with sound. */
export interface NotePlayer {
  silence: () => void
}

let current: NotePlayer | undefined

/** Silences the note that plays with sound, and puts this one in its place. */
export function claimVideoNotePlayback(player: NotePlayer): void {
  const before = current
  current = player
  if (before !== player) before?.silence()
}

export function releaseVideoNotePlayback(player: NotePlayer): void {
  if (current === player) current = undefined
}
