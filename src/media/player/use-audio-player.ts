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

/** The engine is loaded with the first sound. Without it, there is nothing to pause or to move. */
async function loadEngine(): Promise<PlayerEngine> {
  loading ??= import('./engine').then((loaded) => (engine = loaded.playerEngine))
  return loading
}

/** Runs an operation in order behind a first start that is still loading the engine. */
function withEngine(operate: (player: PlayerEngine) => void): void {
  if (engine) operate(engine)
  else void loading?.then(operate)
}

const register = (kind: TrackKind) => (fileId: string, timestamp: number, play: () => unknown) =>
  registerRecording({ fileId, timestamp, kind, play })

const player: AudioPlayer = reactive({
  ...toRefs(playerState),
  play: async (...args: Parameters<AudioPlayer['play']>) => (await loadEngine()).play(...args),
  startFile: async (...args: Parameters<AudioPlayer['startFile']>) =>
    (await loadEngine()).startFile(...args),
  toggleFile: async (...args: Parameters<AudioPlayer['toggleFile']>) =>
    (await loadEngine()).toggleFile(...args),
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
  playNeighbour: async (mode: PlaybackMode) => (await loadEngine()).playNeighbour(mode),
  playNextRecordingAfter: async (fileId: string) =>
    (await loadEngine()).playNextRecordingAfter(fileId),
  registerTrack: (fileId: string, timestamp: number, kind: TrackKind, play: () => unknown) =>
    registerRecording({ fileId, timestamp, kind, play }),
  registerVoice: register('voice'),
  registerNote: register('note'),
  unregisterTrack: unregisterRecording,
  unregisterVoice: unregisterRecording,
})

export const useAudioPlayer = (): AudioPlayer => player
