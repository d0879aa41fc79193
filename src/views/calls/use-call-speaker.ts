import { computed, shallowRef } from 'vue'
import { setCallSpeaker } from '@/calls/native-calls'
import { calls } from '@/stores/calls'

/**
 * The call in which the loudspeaker was turned on. A phone's shell does not tell whether it is on, and the
 * controls may be closed and opened again during the call.
 */
const callOnSpeaker = shallowRef<string>()

/** Switches a phone's loudspeaker. Each call begins without it. */
export function useCallSpeaker() {
  const currentCall = () => {
    const { active } = calls().overview()
    // A local node does not tell the call's id.
    return active ? (active.cid ?? active.chatId) : ''
  }
  const isSpeakerOn = computed(() => callOnSpeaker.value === currentCall())
  const isSpeakerRefused = shallowRef(false)

  async function switchSpeaker(wanted: boolean): Promise<void> {
    const isOn = await setCallSpeaker(wanted)
    callOnSpeaker.value = isOn ? currentCall() : undefined
    isSpeakerRefused.value = isOn !== wanted
  }
  return { isSpeakerOn, isSpeakerRefused, switchSpeaker }
}
