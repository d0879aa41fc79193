// The shell player's operations. None of them throws: a failure is logged and answered with false.

import { maxMediaVolume } from '../sound/media-volume'
import { shellPlayer } from './shell-player'
import type { ShellPlayer, ShellTracks } from './types'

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

export const stopShellPlayer = () =>
  runOnShellPlayer((player) => player.stop(), '[Кино] проигрыватель площадки не закрылся')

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

export async function shellTracks(): Promise<ShellTracks | undefined> {
  let tracks: ShellTracks | undefined
  await runOnShellPlayer(async (player) => {
    const { audio, subtitle } = await player.tracks()
    const listOf = <Item>(list: readonly Item[] | undefined) => (Array.isArray(list) ? list : [])
    tracks = { audio: listOf(audio), subtitle: listOf(subtitle) }
  }, '[Кино] площадка не назвала состав дорожек')
  return tracks
}
