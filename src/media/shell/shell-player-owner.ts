import { Listeners } from '@/base/listeners'
import { clearShellSession, stopShellPlayer } from './shell-operations'

/** The audio player and the media viewer share the shell's one player. */
export type ShellPlayerOwner = 'audio' | 'video'

let owner: ShellPlayerOwner | null = null
const listeners = new Listeners<[ShellPlayerOwner | null]>('[ShellPlayer] owner:')

/** Only the owner acts on the shell's events and commands. */
export const shellPlayerOwner = (): ShellPlayerOwner | null => owner

export const takeShellPlayer = (next: ShellPlayerOwner): void => change(next)

/** Does nothing if another owner has taken the player meanwhile. */
export function releaseShellPlayer(from: ShellPlayerOwner): void {
  if (owner === from) change(null)
}

/**
 * Calls the listener with the next owner while the previous one still holds the player, and can pause
 * it. Returns a function that removes the listener.
 */
export const onShellPlayerOwnerChange = (
  listener: (next: ShellPlayerOwner | null) => void,
): (() => void) => listeners.add(listener)

function change(next: ShellPlayerOwner | null): void {
  if (next !== owner) listeners.emit(next)
  owner = next
}

/**
 * Stops what the shell has gone on playing while the page was reloaded. The new page knows nothing of
 * it, so the user could not stop it.
 */
export function stopAbandonedPlayback(): void {
  if (owner) return
  void stopShellPlayer()
  void clearShellSession()
}
