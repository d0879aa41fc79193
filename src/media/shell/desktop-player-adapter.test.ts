/*
 * Tests the desktop adapter against a fake desktop player whose events are fired by hand, and the
 * video state functions without any player.
 */
import { expect, test, vi } from 'vitest'
import { desktopPlayerAdapter } from './desktop-player-adapter'
import {
  initialShellVideoState,
  reduceShellVideoState,
  shellVideoStatus,
} from './shell-video-state'
import type { DesktopPlayer, DesktopPlayerEvent } from './types'

/**
 * Operations succeed by default, and `answers` is spread last so that a test can replace single
 * ones. The fake has no `output`.
 */
function desktopPlayer(answers: Partial<DesktopPlayer> = {}) {
  const listeners = new Set<(event: DesktopPlayerEvent) => void>()
  const seeks: number[] = []
  const yes = async () => true
  const desktop: DesktopPlayer = {
    available: true,
    play: yes,
    playAudio: yes,
    stop: yes,
    pause: yes,
    resume: yes,
    seek: async (timeMs) => void seeks.push(timeMs),
    rate: yes,
    volume: yes,
    audioTrack: yes,
    subtitleTrack: yes,
    addSlave: yes,
    tracks: async () => ({}),
    nowPlaying: yes,
    nowPlayingArtwork: yes,
    nowPlayingClear: yes,
    onEvent(listener) {
      listeners.add(listener)
      return () => listeners.delete(listener)
    },
    ...answers,
  }
  // Runs the listeners synchronously, so a test can check the effects right away. A listener may
  // remove itself meanwhile, as a `Set` allows deletion during `forEach`.
  const emit = (event: DesktopPlayerEvent) => listeners.forEach((listener) => listener(event))
  return { player: desktopPlayerAdapter(desktop), emit, seeks, listeners }
}

test('seeks to the start position once the file plays, and never in another file', async () => {
  const { player, emit, seeks, listeners } = desktopPlayer()
  await player.playAudio({ url: 'http://a', startMs: 5000 })
  // A `playing: false` must not use up the waiting seek, and the second `true` must not repeat it.
  emit({ kind: 'playing', playing: false })
  emit({ kind: 'playing', playing: true })
  emit({ kind: 'playing', playing: true })
  expect(seeks).toEqual([5000])

  // These files never report playing, so their seeks stay pending. The next start has to cancel
  // the first one and `stop` the second, or the last event would add 9000 to the list.
  await player.playAudio({ url: 'http://never-plays', startMs: 9000 })
  await player.playAudio({ url: 'http://b' })
  await player.playAudio({ url: 'http://never-plays', startMs: 9000 })
  await player.stop()
  emit({ kind: 'playing', playing: true })
  expect(seeks).toEqual([5000])
  expect(listeners.size).toBe(0)
})

test('takes any answer but true as a refusal, and reports a missing widget once', async () => {
  const no = async () => false
  const warn = vi.spyOn(console, 'warn').mockReturnValue()
  const { player } = desktopPlayer({ volume: no, nowPlaying: no, playAudio: no })
  await expect(player.volume({ percent: 50 })).rejects.toThrow('площадка не взяла: громкость')
  // A refused `playAudio` resolves with `shown: false`, whereas a refused `volume` rejects.
  expect(await player.playAudio({ url: 'http://a', startMs: 1 })).toEqual({ shown: false })
  const info = { title: 'Song', playing: true, positionMs: 0, canSkip: false, rate: 1 }
  await player.session(info)
  await player.session(info)
  expect(warn).toHaveBeenCalledTimes(1)
  // The adapter offers `output` only if the desktop has it.
  expect(player).not.toHaveProperty('output')
})

test('tells why a video shows no picture', () => {
  const playing = reduceShellVideoState(initialShellVideoState(), 'playing', {
    playing: true,
    videoTracks: 0,
  })
  expect(shellVideoStatus(playing, 0.256)).toEqual({
    kind: 'loading',
    stage: 'playing',
    percent: 26,
    noPicture: 'no-video-track',
  })
  // Once a frame has been shown, there is no status left to display, even though the track count
  // was 0.
  expect(shellVideoStatus(reduceShellVideoState(playing, 'frame', {}))).toBeUndefined()
  const failed = reduceShellVideoState(playing, 'error', { bytes: true })
  expect(shellVideoStatus(failed)).toEqual({ kind: 'failed', failure: 'decode' })
})
