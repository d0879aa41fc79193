import { reactive, toRefs } from 'vue'
import type { PlayerEngine } from './engine'
import { type PlayerState, playerState } from './player-state'

/** The engine's operations that have nothing to act on before the first start. */
const CONTROLS = [
  'playNeighbour',
  'pause',
  'resume',
  'playFrom',
  'stop',
  'seek',
  'skip',
  'toggleSpeed',
] as const

type Controls = Pick<PlayerEngine, (typeof CONTROLS)[number]>

/**
 * The page's one audio player. It plays voice messages and audio files of every chat, one at a time.
 * Read its state as `player.isPlaying`: destructuring it would lose the reactivity.
 */
export interface AudioPlayer
  extends
    Readonly<Omit<PlayerState, 'endedFileId'>>,
    Pick<PlayerEngine, 'startFile' | 'toggleFile'>,
    Controls {
  /** A screen may clear it once it has reacted. */
  endedFileId: string | undefined
  isActiveFile(fileId: string): boolean
  /** Whether a track's bytes are being fetched or opened. */
  isPreparing(fileId: string): boolean
}

let engine: PlayerEngine | undefined
let loading: Promise<PlayerEngine> | undefined

/** The engine comes with the first sound. `fileId` counts as being prepared meanwhile. */
async function loadEngine(fileId: string): Promise<PlayerEngine> {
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

const control = (name: keyof Controls) =>
  function forward(...args: unknown[]): void {
    const operate = (it: PlayerEngine) => void Reflect.apply(it[name], it, args)
    if (engine) operate(engine)
    // A start that is still loading the engine. It reports a failure itself.
    else loading?.then(operate, () => {})
  }

const player: AudioPlayer = reactive({
  ...toRefs(playerState),
  // `Object.fromEntries` does not keep the names.
  ...(Object.fromEntries(CONTROLS.map((name) => [name, control(name)])) as unknown as Controls),
  // If the engine is there, it starts at once, so that a stop right after it comes second.
  startFile: async (...[track, queue]: Parameters<PlayerEngine['startFile']>) =>
    (engine ?? (await loadEngine(track.fileId))).startFile(track, queue),
  toggleFile: async (track: Parameters<PlayerEngine['toggleFile']>[0]) =>
    (engine ?? (await loadEngine(track.fileId))).toggleFile(track),
  isActiveFile: (fileId: string) => playerState.currentFileId === fileId,
  isPreparing: (fileId: string) =>
    playerState.preparingFileId === fileId ||
    (playerState.currentFileId === fileId && playerState.isLoading),
})

export const useAudioPlayer = (): AudioPlayer => player
