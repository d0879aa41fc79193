import { playerState } from './player-state'
import type { HasNeighbours, NextTrack, PlayableTrack, PlaybackMode } from './types'

interface NeighbourProvider {
  next: NextTrack
  has: HasNeighbours
}

let chat: NeighbourProvider | null = null
let playlist: NeighbourProvider | null = null
let latestQuestion = 0

/** Sets what follows a file in the chat on screen. Pass null to clear it. */
export function setNeighbourProvider(next: NextTrack | null, has?: HasNeighbours): void {
  chat = next && { next, has: has ?? (() => false) }
  void refreshHasNeighbours()
}

/** Sets what follows a file in the playlist that is playing. It is asked before the chat. */
export function setPlaylistNeighbourProvider(next: NextTrack | null, has?: HasNeighbours): void {
  playlist = next && { next, has: has ?? (() => undefined) }
  void refreshHasNeighbours()
}

export async function nextTrack(
  fileId: string,
  mode: PlaybackMode,
): Promise<PlayableTrack | null | undefined> {
  const inPlaylist = await playlist?.next(fileId, mode)
  return inPlaylist === undefined ? chat?.next(fileId, mode) : inPlaylist
}

/** Runs whenever the current track or a provider changes. A slow, older answer is dropped. */
export async function refreshHasNeighbours(): Promise<void> {
  const question = ++latestQuestion
  const has = await askForNeighbours(playerState.currentFileId)
  if (question === latestQuestion) playerState.hasNeighbours = has
}

async function askForNeighbours(fileId: string | undefined): Promise<boolean> {
  if (!fileId) return false
  try {
    return (await playlist?.has(fileId)) ?? (await chat?.has(fileId)) === true
  } catch (error) {
    console.warn('[AudioPlayer] соседей записи не спросить:', error)
    return false
  }
}
