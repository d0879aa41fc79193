import type { AudioDevice } from '@/calls/call-audio'
import { SYSTEM_DEVICE } from '@/calls/call-audio-settings'

/** Whether the browser can send an element's sound to a chosen device. */
export const canChooseOutput = (): boolean => 'setSinkId' in HTMLMediaElement.prototype

/** Names the devices for a list of choices. A chosen device that is unplugged stays in the list. */
export function deviceChoices(
  devices: readonly AudioDevice[],
  chosen: string,
  t: (key: string, values?: Record<string, unknown>) => string,
): { value: string; text: string }[] {
  const named = devices.map(({ deviceId, label }, index) => ({
    value: deviceId,
    text: label || t('call.audio.device_n', { n: index + 1 }),
  }))
  const choices = [
    { value: SYSTEM_DEVICE, text: t('call.audio.system') },
    // Until a microphone was allowed, browsers list one device without an id.
    ...named.filter(({ value }) => value),
  ]
  if (choices.some(({ value }) => value === chosen)) return choices
  return [...choices, { value: chosen, text: t('call.audio.unplugged') }]
}
