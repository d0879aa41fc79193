// The shell player's operations. None of them throws: a failure is logged and answered with false.

import { maxMediaVolume } from '../sound/media-volume'
import { desktopPlayer, isPhoneShellPlayer, shellPlayer } from './shell-player'
import { shellSurfaceRect } from './surface'
import type { MediaTrackKind, ShellPlayer, ShellTracks, ShellZoom } from './types'

/** Returns whether the operation succeeded. */
export async function runOnShellPlayer(
  operate: (player: ShellPlayer) => Promise<unknown>,
  failure: string,
): Promise<boolean> {
  const player = shellPlayer()
  if (!player) return false
  try {
    await operate(player)
    return true
  } catch (error) {
    console.warn(failure, error)
    return false
  }
}

export interface ShellStart {
  startMs?: number | undefined
  /** Set if the local node runs the queue that this file belongs to. */
  queue?: { chat: string; file: string } | undefined
}

/** Returns whether the shell has taken the file. */
export async function playAudioInShell(url: string, start: ShellStart = {}): Promise<boolean> {
  const { startMs = 0, queue } = start
  let isShown = false
  await runOnShellPlayer(async (player) => {
    const queueFields = queue && { queueChat: queue.chat, queueFile: queue.file }
    isShown = (await player.playAudio({ url, startMs, ...queueFields })).shown
  }, '[Звук] проигрыватель площадки не открыл запись')
  return isShown
}

/** Returns whether the shell shows the video. */
export async function showInShellPlayer(
  url: string,
  { title, startMs }: { title: string; startMs: number },
): Promise<boolean> {
  let isShown = false
  await runOnShellPlayer(async (player) => {
    isShown = (await player.play({ url, title, startMs })).shown === true
  }, '[Кино] проигрыватель площадки не открыл файл')
  return isShown
}

export const stopShellPlayer = () =>
  runOnShellPlayer((player) => player.stop(), '[Кино] проигрыватель площадки не закрылся')

/** Takes what plays off the system's media controls. */
export const clearShellSession = () =>
  runOnShellPlayer((player) => player.sessionClear(), '[AudioPlayer] площадка не сняла сеанс')

export const pauseShellPlayer = () =>
  runOnShellPlayer((player) => player.pause(), '[Кино] пауза площадки не сработала')

export const resumeShellPlayer = () =>
  runOnShellPlayer((player) => player.resume(), '[Кино] продолжение показа площадки не сработало')

export const seekShellPlayer = (ms: number) =>
  runOnShellPlayer(
    (player) => player.seek({ timeMs: Math.max(0, Math.round(ms)) }),
    '[Кино] перемотка площадки не сработала',
  )

export const setShellRate = (rate: number) =>
  runOnShellPlayer((player) => player.rate({ rate }), '[Звук] скорость площадки не применилась')

export function setShellVolume(percent: number): Promise<boolean> {
  const limited = Math.min(Math.max(Math.round(percent), 0), maxMediaVolume.value * 100)
  return runOnShellPlayer(
    (player) => player.volume({ percent: limited }),
    '[Звук] громкость площадки не применилась',
  )
}

export const pickShellAudioTrack = (id: number) =>
  runOnShellPlayer(
    (player) => player.audioTrack({ id }),
    '[Кино] звуковая дорожка площадки не переключилась',
  )

/** Null turns the subtitles off. */
export const pickShellSubtitleTrack = (id: number | null) =>
  runOnShellPlayer(
    (player) => player.subtitleTrack({ id }),
    '[Кино] субтитры площадки не переключились',
  )

/** Adds a file's sound or subtitles to the video. */
export const attachShellTrack = (kind: MediaTrackKind, url: string, select: boolean) =>
  runOnShellPlayer(
    (player) => player.addSlave({ kind, url, select }),
    `[Кино] площадка не взяла приложенную дорожку (${kind})`,
  )

/** Zooms the picture of the phone's player. */
export async function zoomShellPicture(zoom: ShellZoom): Promise<boolean> {
  if (!isPhoneShellPlayer() || !shellPlayer()?.view) return false
  return runOnShellPlayer(
    async (player) => player.view?.(zoom),
    '[Кино] площадка не взяла увеличение кадра',
  )
}

/** Moves the picture that the desktop shell draws to where the media viewer wants it. */
export async function placeShellSurface(): Promise<void> {
  try {
    await desktopPlayer()?.place?.(shellSurfaceRect())
  } catch (error) {
    console.warn('[Кино] поверхность не переставилась', error)
  }
}

export async function listShellTracks(): Promise<ShellTracks | undefined> {
  let tracks: ShellTracks | undefined
  await runOnShellPlayer(async (player) => {
    const { audio, subtitle } = await player.tracks()
    const listOf = <Item>(list: readonly Item[] | undefined) => (Array.isArray(list) ? list : [])
    tracks = { audio: listOf(audio), subtitle: listOf(subtitle) }
  }, '[Кино] площадка не назвала состав дорожек')
  return tracks
}
