import { computed, watch, watchEffect } from 'vue'
import { playerDuringCallMode } from '@/calls/player-during-call'
import { mediaPorts } from '../ports'
import { onPauseDue, pauseOtherTabs } from '../sound/other-tabs'
import { CallPlayerBridge } from './call-player-bridge'
import { followMediaControls } from './media-commands'
import { PlayerEngine } from './player-engine'
import { playerState } from './player-state'

// The page's player. It is loaded with the first sound.

export type { PlayerEngine } from './player-engine'

export const playerEngine = new PlayerEngine()
followMediaControls(playerEngine)
onPauseDue(() => playerEngine.pause())
watch(
  () => playerState.isPlaying,
  (isPlaying) => isPlaying && pauseOtherTabs(),
)

const bridge = new CallPlayerBridge({
  isPlaying: () => playerState.isPlaying,
  userStarts: () => playerState.playStarts,
  pause: () => playerEngine.pause(),
  resume: () => playerEngine.resume(),
  canDuck: () => playerEngine.canDuck(),
  duck: (isDucked) => playerEngine.duck(isDucked),
})
// A change within a call, such as a muted microphone, must not pause what the user has resumed.
const isCallBusy = computed(() => mediaPorts.get().isCallBusy?.() ?? false)
// What plays would be heard in the recording, even at a low volume.
const isRecording = computed(() => mediaPorts.get().isRecording?.() ?? false)
watchEffect(() =>
  isRecording.value
    ? bridge.step(true, 'pause')
    : bridge.step(isCallBusy.value, playerDuringCallMode.value),
)
