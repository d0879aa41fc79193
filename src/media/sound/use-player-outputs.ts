/*
 * Turns the call audio state into a list of choices and the chosen value, and writes a new choice
 * back to that state.
 */
import { computed } from 'vue'
import { CallAudio } from '@/calls/call-audio'
import { SYSTEM_DEVICE } from '@/calls/call-audio-settings'
import { useInterfaceLanguage } from '@/locales/language-choices'
import { deviceChoices } from './device-choices'

/**
 * Represents a null `playerOutputDeviceId` in the list; `choose` turns it back into null, so this
 * string is never stored.
 */
const AS_CALLS = 'as-calls'

/** The devices that can play recordings and videos, for a list of choices. */
export function usePlayerOutputs() {
  const { t } = useInterfaceLanguage()
  const chosen = computed(() => CallAudio.state().playerOutputDeviceId ?? AS_CALLS)
  const options = computed(() => {
    const { outputs, playerOutputDeviceId } = CallAudio.state()
    // With no device set, `SYSTEM_DEVICE` is passed because `deviceChoices` always lists it, and
    // so adds no "unplugged" entry.
    return [
      { value: AS_CALLS, text: t('player_output.as_calls') },
      ...deviceChoices(outputs, playerOutputDeviceId ?? SYSTEM_DEVICE, t),
    ]
  })
  return {
    chosen,
    options,
    choose: (value: string): void =>
      CallAudio.update({ playerOutputDeviceId: value === AS_CALLS ? null : value }),
  }
}
