/*
 * Plays real audio through the shared player and checks resuming, overlapping starts, queues,
 * refusals, calls and volume. Tracks are built with a fake `acquire` that lends an object URL and
 * notes the loan in `held` until it is released. The player, its audio element and the ports live
 * for the whole run, so each test begins with no toasts and the 'stop' mode. After each test the
 * player is stopped, and a lease still held then fails that test.
 */
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { shallowRef } from 'vue'
import { setPlayerDuringCall } from '@/calls/player-during-call'
import { translate } from '@/locales'
import { filePorts } from '@/files/ports'
import { playbackMode } from '@/media/player/playback-mode'
import type { PlayRefusal, Track, TrackLease } from '@/media/player/types'
import { useAudioPlayer } from '@/media/player/use-audio-player'
import { mediaPorts } from '@/media/ports'
import { setMediaVolume } from '@/media/sound/media-volume'
import { db } from '@/storage/database'
import { fileStorePorts } from '@/stores/files/ports'
import { until } from '../support/until'
import { watchToasts } from './support/toasts'

const bytes = await (await fetch('/test/fixtures/media/tune.opus')).blob()
const short = await (await fetch('/test/fixtures/media/song.opus')).blob()
const junk = new Blob([new Uint8Array(5000)])

const toasts = watchToasts()
/**
 * Goes through the same translations as the interface, so the tests do not depend on the wording.
 */
const refusal = (why: PlayRefusal) => translate(`audio.cannot_play.${why}`)

const player = useAudioPlayer()
// Browsers let a page sound only once the user has pressed something.
await userEvent.click(document.body)

/**
 * Refs, so that the player can react when a test flips them in the middle of a track.
 */
const [isCallBusy, isRecording] = [shallowRef(false), shallowRef(false)]
// Without this service, the tracks have no tags to show.
fileStorePorts.fill({ whenFileService: () => new Promise(() => {}) })
mediaPorts.fill({ isCallBusy: () => isCallBusy.value, isRecording: () => isRecording.value })

/** The leases that nobody has released, by file id. */
const held: string[] = []
const elements: HTMLAudioElement[] = []

// The player's element is not in the document.
globalThis.Audio = class extends Audio {
  constructor() {
    super()
    elements.push(this)
  }
}
/**
 * Looked up at each call, because the list is empty until the player has made its element.
 */
const element = () => elements[0]!

const acquire = (fileId: string, content: Blob, ready?: Promise<unknown>) => async () => {
  // The wait comes before the loan is noted, so a delayed file is not in `held` until its bytes
  // arrive.
  await ready
  const url = URL.createObjectURL(content)
  held.push(fileId)
  const lease: TrackLease = {
    url,
    name: `${fileId}.opus`,
    mime: 'audio/ogg',
    release() {
      // Takes out a single entry, since the same file may be on loan more than once.
      held.splice(held.indexOf(fileId), 1)
      URL.revokeObjectURL(url)
    },
  }
  return lease
}

const track = (fileId: string, content = bytes, ready?: Promise<unknown>): Track => ({
  fileId,
  chatId: 'tea',
  kind: 'file',
  acquire: acquire(fileId, content, ready),
})

const start = (...args: Parameters<typeof track>) => player.startFile(track(...args))

const plays = (fileId: string) =>
  until(() => expect([player.currentFileId, player.isPlaying]).toEqual([fileId, true]))

beforeEach(() => {
  toasts.length = 0
  playbackMode.value = 'stop'
})
afterEach(async () => {
  player.stop()
  expect(held).toEqual([])
  // The tests reuse the id 'tune', and a remembered place would make the next one start in the
  // middle.
  await db.mediaPositions.clear()
})

it('goes on where a track was paused, and starts a finished one anew', async () => {
  await start('tune')
  await plays('tune')
  player.seek(9)
  player.pause()
  await until(async () =>
    expect(await db.mediaPositions.get('tune')).toMatchObject({ position: 9, kind: 'audio' }),
  )
  // Another track has to take over first, so that the return to 'tune' relies on the stored place
  // and not on an element that still holds it.
  await start('other')
  await plays('other')
  await start('tune')
  await plays('tune')
  expect(player.currentTime).toBeGreaterThanOrEqual(9)
  // Close enough to the end for the track to finish by itself, after which the stored 9 must no
  // longer apply.
  player.seek(19.9)
  await until(() => expect(player.endedFileId).toBe('tune'))
  player.stop()
  await start('tune')
  await plays('tune')
  expect(player.currentTime).toBeLessThan(9)
})

it('plays what was wished for last, whatever arrives late', async () => {
  // The placeholder is replaced at once, because a Promise runs its executor synchronously, before
  // `start` is even called.
  let arrive = (): void => {}
  const late = start('late', bytes, new Promise<void>((resolve) => (arrive = resolve)))
  await until(() => expect(player.isPreparing('late')).toBe(true))
  await start('tune')
  await plays('tune')
  // The bytes arrive when 'tune' already plays: the late start must resolve to undefined and give
  // its lease back without touching the current track.
  arrive()
  expect(await late).toBeUndefined()
  expect([player.currentFileId, held]).toEqual(['tune', ['tune']])

  const stopped = start('stopped')
  // Stops while the start is still under way, so a lease obtained after this point has to be
  // released as well.
  player.stop()
  expect(await stopped).toBeUndefined()
  expect([player.currentFileId, held]).toEqual([undefined, []])

  // Each of these ends the start before it, which is no failure.
  void start('first')
  await start('second')
  player.pause()
  await start('third')
  await plays('third')
  expect(toasts).toEqual([])
})

it('passes over tracks that do not play, and counts only the starts that the user made', async () => {
  // Keyed by the track that came before: 'short' leads to 'junk', which cannot be decoded, then to
  // 'gone', which gets no lease, and then to 'tune'.
  const tracks: Record<string, Track> = {
    short: track('junk', junk),
    junk: { ...track('gone'), acquire: async () => undefined },
    gone: track('tune'),
  }
  const queue = {
    next: async (fileId: string) => tracks[fileId],
    hasOthers: async () => true,
    passOver() {},
  }
  playbackMode.value = 'down'
  // Copies the number before the start. Four tracks are tried, but the user asked for one, so the
  // count may grow by 1.
  const { playStarts } = player
  await player.startFile(track('short', short), queue)
  await plays('tune')
  expect(player.playStarts).toBe(playStarts + 1)

  toasts.length = 0
  await start('junk', junk)
  await until(() => expect(toasts).toContain(refusal('container-not-supported')))
  expect(player.isPlaying).toBe(false)
})

it('says that a file has no bytes if the local node could not get them', async () => {
  // The node knows the file but has not downloaded it, which must turn the failure to load into
  // 'no-bytes' and not into a complaint about the format.
  const nodeFiles = { find: async () => ({ downloadStatus: 'none' }), findInChat: async () => [] }
  fileStorePorts.fill({ nodeFiles: nodeFiles as never })
  onTestFinished(() => fileStorePorts.fill({ nodeFiles: null }))
  const lease = { url: `${location.origin}/absent.opus`, mime: 'audio/ogg', release() {} }
  await player.startFile({ ...track('absent'), acquire: async () => lease })
  await until(() => expect(toasts).toContain(refusal('no-bytes')))
})

it('plays on from the same place when the bytes have moved to another address', async () => {
  // Nothing ever arrives from this one.
  const lost = URL.createObjectURL(new MediaSource())
  const load = async () => undefined
  filePorts.fill({ nodeMedia: () => ({ load, isStreamLost: async (url) => url === lost }) })
  onTestFinished(() => filePorts.fill({ nodeMedia: null }))
  const tune = track('tune')
  // The first loan gives the dead address and later ones the real bytes, so recovery has to ask
  // for a second lease.
  const lend = vi.fn(tune.acquire).mockResolvedValueOnce({ url: lost, release() {} })
  await player.startFile({ ...tune, acquire: lend })
  const places: number[] = []
  const note = () => places.push(element().currentTime)
  element().addEventListener('playing', note, { once: true })
  // So near the end, the place is not remembered.
  player.seek(17)
  // With 0 digits, `closeTo` accepts less than half a second of difference, so a restart from the
  // beginning would fail.
  await until(() => expect(places).toEqual([expect.closeTo(17, 0)]))
  expect(lend).toHaveBeenCalledTimes(2)
})

it('lets a call pause the music or lower it, a recording only pause it, and brings it back', async () => {
  await start('tune')
  await plays('tune')
  isCallBusy.value = true
  await until(() => expect(element().paused).toBe(true))
  isCallBusy.value = false
  await plays('tune')

  setPlayerDuringCall('duck')
  isCallBusy.value = true
  // The music is lowered to a fifth and keeps playing, where the first call paused it.
  await until(() => expect(element().volume).toBeCloseTo(0.2))
  expect(player.isPlaying).toBe(true)
  isCallBusy.value = false
  await until(() => expect(element().volume).toBe(1))

  // The setting is still 'duck' here, yet a recording has to pause the music.
  isRecording.value = true
  await until(() => expect(element().paused).toBe(true))
  isRecording.value = false
  await plays('tune')
})

it('plays louder than 100 % through a gain, and follows a pause by the system', async () => {
  const gains: number[] = []
  // A plain function, because it needs the context as `this`. It builds the node with the
  // constructor, as calling `createGain` would lead back into the mock.
  const createGain = vi.spyOn(AudioContext.prototype, 'createGain').mockImplementation(function (
    this: AudioContext,
  ) {
    const gain = new GainNode(this)
    const { gain: parameter } = gain
    // Reads the value a task later, after the player has had the chance to set it on the new node.
    setTimeout(() => gains.push(parameter.value))
    return gain
  })
  await start('tune')
  await plays('tune')
  setMediaVolume(0.5)
  // An element's own volume reaches up to 1, so 0.5 needs no gain node. At 1.5 the element stays
  // at 1 and the gain does the rest.
  expect([element().volume, createGain.mock.calls.length]).toEqual([0.5, 0])
  setMediaVolume(1.5)
  await until(() => expect(gains).toEqual([1.5]))
  expect(element().volume).toBe(1)
  setMediaVolume(1)

  // Pauses the element behind the player's back, as the system would, and the player's state has
  // to follow.
  element().pause()
  await until(() => expect(player.isPlaying).toBe(false))
})
