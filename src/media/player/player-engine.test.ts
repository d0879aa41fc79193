/*
 * Plays one track through `PlayerEngine` against a fake shell plugin and checks which plugin call
 * a resume leads to. The plugin keeps the engine's listeners by event kind, so the test can report
 * a position or an end as a shell would. Resuming after a pause must reach the plugin's `resume`,
 * and resuming after the end a second `playAudio`.
 */
import { expect, test, vi } from 'vitest'
import type { ShellEventKind, ShellPlayer } from '../shell/types'
import { playerState } from './player-state'

test('hands a track to the shell again after its end, because its player cannot resume it', async () => {
  const listeners = new Map<ShellEventKind, (event: object) => void>()
  const playAudio = vi.fn<ShellPlayer['playAudio']>(async () => ({ shown: true }))
  const resume = vi.fn<ShellPlayer['resume']>(async () => {})
  const addListener = async (kind: ShellEventKind, listener: (event: never) => void) => {
    listeners.set(kind, listener as (event: object) => void)
    return { remove() {} }
  }
  const others = {
    stop: async () => {},
    pause: async () => {},
    volume: async () => {},
    session: async () => {},
  }
  const plugin = { playAudio, resume, addListener, ...others }
  vi.stubGlobal('kivShell', { platform: 'ios', plugin: () => plugin })
  vi.stubGlobal('cancelAnimationFrame', () => {})
  // Imported here because a static import would be evaluated before the stubs are in place.
  const { PlayerEngine } = await import('./player-engine')
  const player = new PlayerEngine()

  const bytes = { url: 'https://node.example/rain', mime: 'audio/mpeg', name: 'rain.mp3' }
  const acquire = async () => ({ ...bytes, release() {} })
  const rain = { fileId: 'rain', chatId: 'tea', kind: 'file', acquire } as const
  // The queue has nothing to follow, so the end leaves this track held and the later resume
  // applies to it.
  const alone = { next: async () => undefined, hasOthers: async () => false, passOver() {} }
  expect(await player.startFile(rain, alone)).toEqual({ road: 'shell' })
  await vi.waitFor(() => expect(playerState.isPlaying).toBe(true))
  listeners.get('position')?.({ timeMs: 9000, durationMs: 10_000 })
  player.pause()
  player.resume()
  expect(resume).toHaveBeenCalledOnce()

  listeners.get('ended')?.({})
  expect(playerState.isPlaying).toBe(false)
  player.resume()
  await vi.waitFor(() => expect(playAudio).toHaveBeenCalledTimes(2))
  expect(resume).toHaveBeenCalledOnce()
  player.stop()
  vi.unstubAllGlobals()
})
