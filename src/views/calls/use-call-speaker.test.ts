/*
 * Checks that the loudspeaker's state outlives one use of useCallSpeaker and belongs to a single
 * call. The mocked phone does whatever it is asked.
 */
import { expect, test, vi } from 'vitest'
import { shallowRef } from 'vue'
import type { setCallSpeaker } from '@/calls/native-calls'
import { type Calls, callStorePorts } from '@/stores/calls'
import { useCallSpeaker } from './use-call-speaker'

vi.mock('@/calls/native-calls', () => ({
  setCallSpeaker: vi.fn<typeof setCallSpeaker>(async (on) => on),
}))

test('still shows the loudspeaker as on when the controls are opened again during the call', async () => {
  const cid = shallowRef('first')
  const overview = () => ({ active: { cid: cid.value } }) as ReturnType<Calls['overview']>
  callStorePorts.fill({ calls: { overview } as Partial<Calls> as Calls })

  await useCallSpeaker().switchSpeaker(true)
  const { isSpeakerOn, switchSpeaker } = useCallSpeaker()
  expect(isSpeakerOn.value).toBe(true)
  // The remembered id is still 'first', so the comparison fails during the second call without
  // anything being switched off.
  cid.value = 'second'
  expect(isSpeakerOn.value).toBe(false)
  cid.value = 'first'
  await switchSpeaker(false)
  expect(isSpeakerOn.value).toBe(false)
})
