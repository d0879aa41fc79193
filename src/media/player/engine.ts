import { watchEffect } from 'vue'
import { playerDuringCallMode } from '@/calls/player-during-call'
import { mediaPorts } from '../ports'
import { CallPlayerBridge } from './call-player-bridge'
import { followMediaControls } from './media-commands'
import { PlayerEngine } from './player-engine'
import { playerState } from './player-state'

// The page's player. It is loaded with the first sound.

export type { PlayerEngine } from './player-engine'

export const playerEngine = new PlayerEngine()
followMediaControls(playerEngine)

const bridge = new CallPlayerBridge({
  isPlaying: () => playerState.isPlaying,
  pause: () => playerEngine.pause(),
  resume: () => playerEngine.resume(),
  canDuck: () => playerEngine.canDuck(),
  duck: (isDucked) => playerEngine.duck(isDucked),
})
watchEffect(() => bridge.step(mediaPorts.get().isCallBusy?.() ?? false, playerDuringCallMode.value))
