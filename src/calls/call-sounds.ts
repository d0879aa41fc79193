import { logError } from '@/base/errors'

type SoundPlayer = typeof import('./sound/player')
type SoundName = {
  [Name in keyof SoundPlayer]: SoundPlayer[Name] extends () => unknown ? Name : never
}[keyof SoundPlayer]

let player: Promise<SoundPlayer> | undefined

/** Starts a sound. The synthesizer loads with the first one. */
function start(sound: SoundName): void {
  player ??= import('./sound/player')
  run(player, sound)
}

/** Stops a sound, even one whose start still waits for the synthesizer. */
function stop(sound: SoundName): void {
  if (player) run(player, sound)
}

function run(loading: Promise<SoundPlayer>, sound: SoundName): void {
  loading
    .then((sounds) => sounds[sound]())
    .catch((error: unknown) => {
      // The next sound tries again to load the synthesizer.
      if (player === loading) player = undefined
      logError('[CallSounds]')(error)
    })
}

/** The sounds of calls. A ring and the short tones play in one tab of the browser only. */
export const callSounds = {
  /** Safe to repeat while a call rings: a tab that was silent or late gets its turn. */
  startRinging: () => start('startRinging'),
  stopRinging: () => stop('stopRinging'),
  startRingback: () => start('startRingback'),
  stopRingback: () => stop('stopRingback'),
  playCallEndTone: () => start('playCallEndTone'),
  playDeclinedTone: () => start('playDeclinedTone'),
  playReconnectKnock: () => start('playReconnectKnock'),
  playPeerReturnedTone: () => start('playPeerReturnedTone'),
}
