/*
 * Links the player with the system's media controls in both directions. Outwards, watchers on the
 * player state announce a new track and publish its title, state and position. Inwards, commands
 * arrive from the shell's player where there is one, otherwise from the page's media session, and
 * take the same route to the player.
 */
import { watch } from 'vue'
import { announceTrack } from '../now-playing/announce-track'
import { mediaSessionOf, setMediaControlActions } from '../now-playing/media-session'
import { SESSION_POSITION_STEP_MS } from '../now-playing/now-playing-info'
import {
  currentChapters,
  publishedPositionMs,
  publishNowPlaying,
  shownExternalHandler,
} from '../now-playing/publish-now-playing'
import { runOnShellPlayer } from '../shell/shell-operations'
import { hasShellPlayer } from '../shell/shell-player'
import { chapterOrQueueStep } from './chapter-or-queue-step'
import type { PlayerEngine } from './player-engine'
import { playerState } from './player-state'

type Player = Pick<PlayerEngine, 'resume' | 'pause' | 'stop' | 'seek' | 'playNeighbour'>

/** Connects the player to the media controls of the system, which show and command it. */
export function followMediaControls(player: Player): void {
  watch(
    () => playerState.currentFileId,
    (fileId) => {
      // Read in the callback and not in the watched getter, so a change of chat alone announces
      // nothing.
      const { currentChatId } = playerState
      if (fileId && currentChatId) void announceTrack(fileId, currentChatId)
    },
  )
  watch(
    () => [
      playerState.currentFileId,
      playerState.title,
      playerState.isPlaying,
      playerState.duration,
      playerState.playbackRate,
      playerState.hasNeighbours,
    ],
    publishNowPlaying,
  )
  // The position changes with every frame, and this tells only when it has moved on by a second.
  watch(
    () =>
      Math.trunc(
        (playerState.currentTime * 1000 - publishedPositionMs()) / SESSION_POSITION_STEP_MS,
      ),
    (steps) => steps && publishNowPlaying(),
  )
  const route = (command: string, seekMs?: number) => routeWidgetCommand(player, command, seekMs)
  if (!hasShellPlayer()) return setMediaControlActions(route, mediaSessionOf())
  void runOnShellPlayer(
    (shell) => shell.addListener('command', ({ command, seekMs }) => route(command, seekMs)),
    '[AudioPlayer] команды виджета не придут:',
  )
}

function routeWidgetCommand(player: Player, command: string, seekMs?: number): void {
  const external = shownExternalHandler()
  // While an external handler is shown it takes every command, even an unknown one, and the page's
  // player stays untouched.
  if (external) return external(command, seekMs)
  if (command === 'play') return player.resume()
  if (command === 'pause') return player.pause()
  if (command === 'stop') {
    player.pause()
    return player.stop()
  }
  if (command === 'next' || command === 'previous') return step(player, command)
  // Commands count in milliseconds and the player in seconds: 1499 seeks to 1, 1500 to 2, and a
  // negative value to 0. A seek without a number ends in the warning below.
  if (command === 'seek' && typeof seekMs === 'number')
    return player.seek(Math.max(0, Math.round(seekMs / 1000)))
  console.warn('[AudioPlayer] виджет прислал незнакомую команду', command)
}

function step(player: Player, direction: 'next' | 'previous'): void {
  const positionMs = playerState.currentTime * 1000
  // With chapters at 0 and 60000 and no neighbours, "previous" at 62 s seeks to 0, but at 64 s to
  // 60.
  const next = chapterOrQueueStep(
    direction,
    positionMs,
    playerState.hasNeighbours,
    currentChapters(),
  )
  if (next?.kind === 'seek') player.seek(next.ms / 1000)
  if (next?.kind === 'queue') player.playNeighbour(direction === 'next' ? 'down' : 'up')
}
