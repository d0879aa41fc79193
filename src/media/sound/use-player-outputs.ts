import { computed } from 'vue'
import { CallAudio } from '@/calls/call-audio'
import { useInterfaceLanguage } from '@/locales/language-choices'

const AS_CALLS = 'as-calls'

/** Whether the browser can send an element's sound to a chosen device. */
export const canChooseOutput = (): boolean => 'setSinkId' in HTMLMediaElement.prototype

/** The devices that can play recordings and videos, for a list of choices. */
export function usePlayerOutputs() {
  const { t } = useInterfaceLanguage()
  const chosen = computed(() => CallAudio.state().playerOutputDeviceId ?? AS_CALLS)
  const options = computed(() => {
    const outputs = CallAudio.state().outputs.map(({ deviceId, label }, index) => ({
      value: deviceId,
      text: label || t('call.audio.device_n', { n: index + 1 }),
    }))
    // Until a microphone was allowed, browsers list one device without an id.
    const known = outputs.filter(({ value }) => value)
    const listed = [
      { value: AS_CALLS, text: t('player_output.as_calls') },
      { value: '', text: t('call.audio.system') },
      ...known,
    ]
    const isListed = listed.some(({ value }) => value === chosen.value)
    return isListed ? listed : [...listed, { value: chosen.value, text: t('call.audio.unplugged') }]
  })
  return {
    chosen,
    options,
    choose: (value: string): void =>
      CallAudio.update({ playerOutputDeviceId: value === AS_CALLS ? null : value }),
  }
}
