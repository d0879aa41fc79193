import { reactive, toRefs } from 'vue'
import type { PlayerEngine } from './engine'
import { type PlayerState, playerState } from './player-state'
import { registerRecording, unregisterRecording } from './recordings'
import type {
  AcquireTrack,
  AudioPlayOptions,
  PlaybackMode,
  PlaybackRoad,
  PlayRefusal,
  StartOptions,
  TrackKind,
} from './types'

/**
 * The page's one audio player. It plays voice messages and audio files of every chat, one at a time.
 * Read its state as `player.isPlaying`: destructuring it would lose the reactivity.
 */
export interface AudioPlayer extends Readonly<Omit<PlayerState, 'endedFileId'>> {
  /** A screen may clear it once it has reacted. */
  endedFileId: string | undefined
  /** Plays a URL that the caller has borrowed. The player releases it through `options.release`. */
  play(fileId: string, url: string, options: AudioPlayOptions): Promise<PlaybackRoad>
  /**
   * Borrows a track's bytes and plays them from the remembered position. Returns undefined if the
   * track was playing already, or if something else was started or stopped meanwhile.
   */
  startFile(
    fileId: string,
    acquire: AcquireTrack,
    duration?: number,
    onRefused?: (why: PlayRefusal) => void,
    options?: StartOptions,
  ): Promise<PlaybackRoad | undefined>
  /** Pauses the track if it is playing, and otherwise starts it as `startFile` does. */
  toggleFile: AudioPlayer['startFile']
  pause(): void
  resume(): void
  /** Moves to a position in milliseconds and plays. */
  playFrom(ms: number): void
  stop(): void
  /** Saves the current position now. */
  remember(): void
  /** Moves to a position in seconds. */
  seek(seconds: number): void
  /** Moves by a number of seconds; a negative one goes back. */
  skip(seconds: number): void
  toggleSpeed(): void
  isActiveFile(fileId: string): boolean
  /** Whether a track's bytes are being fetched or opened. */
  isPreparing(fileId: string): boolean
  /** Goes to a neighbour of the current track. Returns false if there is none that plays. */
  playNeighbour(mode: PlaybackMode): Promise<boolean>
  /** Starts the recording after another one. Returns false if there is none, or in mode "stop". */
  playNextRecordingAfter(fileId: string): Promise<boolean>
  /** Lists a recording while it is on screen, so that the player can go on to it. */
  registerTrack(fileId: string, timestamp: number, kind: TrackKind, play: () => unknown): void
  registerVoice(fileId: string, timestamp: number, play: () => unknown): void
  registerNote(fileId: string, timestamp: number, play: () => unknown): void
  unregisterTrack(fileId: string): void
  unregisterVoice(fileId: string): void
}

let engine: PlayerEngine | undefined
let loading: Promise<PlayerEngine> | undefined

/**
 * The engine is loaded with the first sound. Without it, there is nothing to pause or to move.
 * `fileId` counts as being prepared meanwhile.
 */
async function loadEngine(fileId?: string): Promise<PlayerEngine> {
  if (engine) return engine
  playerState.preparingFileId = fileId
  loading ??= import('./engine').then((loaded) => (engine = loaded.playerEngine))
  try {
    return await loading
  } catch (error) {
    // The next press tries again.
    loading = undefined
    playerState.preparingFileId = undefined
    throw error
  }
}

/** Runs an operation at once if the engine is there, so that a stop right after it comes second. */
const start = <Result>(
  fileId: string | undefined,
  operate: (player: PlayerEngine) => Promise<Result>,
): Promise<Result> => (engine ? operate(engine) : loadEngine(fileId).then(operate))

/** Runs an operation that makes sense only after a first start, even one that is still loading. */
function withEngine(operate: (player: PlayerEngine) => void): void {
  if (engine) operate(engine)
  // If the engine does not load, the start reports it.
  else if (loading) void loadEngine().then(operate, () => {})
}

const register = (kind: TrackKind) => (fileId: string, timestamp: number, play: () => unknown) =>
  registerRecording({ fileId, timestamp, kind, play })

const player: AudioPlayer = reactive({
  ...toRefs(playerState),
  play: (...args: Parameters<AudioPlayer['play']>) => start(args[0], (it) => it.play(...args)),
  startFile: (...args: Parameters<AudioPlayer['startFile']>) =>
    start(args[0], (it) => it.startFile(...args)),
  toggleFile: (...args: Parameters<AudioPlayer['toggleFile']>) =>
    start(args[0], (it) => it.toggleFile(...args)),
  pause: () => withEngine((it) => it.pause()),
  resume: () => withEngine((it) => it.resume()),
  playFrom: (ms: number) => withEngine((it) => it.playFrom(ms)),
  stop: () => withEngine((it) => it.stop()),
  remember: () => withEngine((it) => it.remember()),
  seek: (seconds: number) => withEngine((it) => it.seek(seconds)),
  skip: (seconds: number) => withEngine((it) => it.skip(seconds)),
  toggleSpeed: () => withEngine((it) => it.toggleSpeed()),
  isActiveFile: (fileId: string) => playerState.currentFileId === fileId,
  isPreparing: (fileId: string) =>
    playerState.preparingFileId === fileId ||
    (playerState.currentFileId === fileId && playerState.isLoading),
  playNeighbour: (mode: PlaybackMode) => start(undefined, (it) => it.playNeighbour(mode)),
  playNextRecordingAfter: (fileId: string) =>
    start(undefined, (it) => it.playNextRecordingAfter(fileId)),
  registerTrack: (fileId: string, timestamp: number, kind: TrackKind, play: () => unknown) =>
    registerRecording({ fileId, timestamp, kind, play }),
  registerVoice: register('voice'),
  registerNote: register('note'),
  unregisterTrack: unregisterRecording,
  unregisterVoice: unregisterRecording,
})

export const useAudioPlayer = (): AudioPlayer => player
