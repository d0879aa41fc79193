/*
 * Tests how activity signals are sent, throttled, expired and listed, on a fake clock that starts
 * at 0. Most tests join two services: what Anna's sends goes straight into Boris's, and a Vue
 * effect records what he would see. So `sent` shows the sender's throttle and timers, and `shown`
 * the receiver's expiry. The last test uses one service with a local node instead.
 */
import { effect } from 'vue'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { ProtocolEvent } from '@/protocol/types'
import { ActivityService } from './activity'

const CHAT = 'dev:tea:1'
const [ANNA, BORIS, CLARA] = ['did:kiv:anna', 'did:kiv:boris', 'did:kiv:clara'] as const

beforeEach(() => void vi.useFakeTimers({ now: 0 }))
afterEach(() => void vi.useRealTimers())

/** Creates activity services for Anna and Boris. Anna's signals reach Boris synchronously. */
function twoPeople() {
  const [anna, boris] = [new ActivityService(), new ActivityService()]
  const state = { did: ANNA as string, isEnabled: true }
  const sent: string[] = []
  anna.init({
    sendEnvelope: (event: ProtocolEvent) => {
      const { S, act, on } = event as ProtocolEvent & { act: string; on: boolean }
      sent.push(`${Date.now() / 1000} ${act} ${on}`)
      boris.handleIncoming(CHAT, S, 'Anna', act, on)
      // Boris has the signal by now. The rejection must be caught by the service, or it would
      // surface as an unhandled error in the run.
      return Promise.reject(new Error('offline'))
    },
    getCurrentDid: () => state.did,
    isEnabled: () => state.isEnabled,
  })
  boris.init({ getCurrentDid: () => BORIS })
  const shown: string[] = []
  // The effect also runs once at creation, so `shown` starts with an empty entry.
  effect(() =>
    shown.push(
      boris
        .getActivities(CHAT)
        .map(({ activity }) => activity)
        .join(),
    ),
  )
  return { anna, boris, sent, shown, state }
}

test('sends typing immediately, repeats it every 3 s, and lets it expire when idle', () => {
  const { anna, sent, shown } = twoPeople()
  for (let tenth = 0; tenth < 100; tenth++) {
    anna.sendActivity(CHAT, 'typing')
    vi.advanceTimersByTime(100)
  }
  expect(sent).toEqual(['0 typing true', '3 typing true', '6 typing true', '9 typing true'])
  // The last call was at 9.9 s, so its renewal goes out at 12.9 s and expires for Boris at 17.9 s.
  // The clock now moves from 10 to 17.8 s.
  vi.advanceTimersByTime(7800)
  expect([sent.length, sent.at(-1), shown.at(-1)]).toEqual([5, '12.9 typing true', 'typing'])
  vi.advanceTimersByTime(100)
  expect(shown.at(-1)).toBe('')
  expect(vi.getTimerCount()).toBe(0)
})

test('stops typing for the others when a text is sent after a pause, if they still see it', () => {
  const { anna, sent, shown } = twoPeople()
  anna.sendActivity(CHAT, 'typing')
  vi.advanceTimersByTime(4500)
  expect(shown.at(-1)).toBe('typing')
  // Typing paused at 4 s, but the renewal sent at 3 s stays visible until 8 s, so a stop is still
  // sent.
  anna.sendStop(CHAT)
  expect([sent.at(-1), shown.at(-1)]).toEqual(['4.5 typing false', ''])
  anna.sendActivity(CHAT, 'typing')
  vi.advanceTimersByTime(8000)
  const count = sent.length
  // The last renewal was at 7.5 s and it is now 12.5 s. After exactly 5 s the signal counts as
  // expired, so no stop goes out.
  anna.sendStop(CHAT)
  expect(sent).toHaveLength(count)
})

test('a new activity stops the previous one, and nothing is sent when disabled or already stopped', () => {
  const { anna, sent, shown, state } = twoPeople()
  anna.sendActivity(CHAT, 'typing')
  anna.sendActivity(CHAT, 'uploading')
  anna.sendActivity(CHAT, 'uploading')
  expect(sent).toEqual(['0 typing true', '0 typing false', '0 uploading true'])
  vi.advanceTimersByTime(3100)
  anna.sendActivity(CHAT, 'uploading')
  anna.sendStop(CHAT, 'typing')
  expect([sent.length, shown.at(-1)]).toEqual([4, 'uploading'])
  anna.clearChat(CHAT)
  anna.sendStop(CHAT)
  expect([sent.length, sent.at(-1), shown.at(-1)]).toEqual([5, '3.1 uploading false', ''])
  state.isEnabled = false
  anna.sendActivity(CHAT, 'typing')
  state.isEnabled = true
  state.did = ''
  anna.sendActivity(CHAT, 'typing')
  expect(sent.length).toBe(5)
})

test("announces activities to a local node, and shows the node's list of active members", () => {
  const service = new ActivityService()
  const announce = vi.fn()
  service.handleIncoming(CHAT, ANNA, 'Anna', 'typing', true)
  service.init({ announce, getCurrentDid: () => BORIS })
  service.sendActivity(CHAT, 'note')
  expect(announce).toHaveBeenCalledWith({ chat: CHAT, kind: 'note', active: true })

  const busy = (...people: [did: string, kind: string][]) =>
    service.setBusy(
      CHAT,
      people.map(([did, kind]) => ({ did, kind, name: did.slice(8) })),
    )
  const shown = () =>
    service.getActivities(CHAT).map((each) => `${each.senderName} ${each.activity}`)
  busy([ANNA, 'typing'], [BORIS, 'note'], [CLARA, 'recording'])
  // Clara's entry is replaced in place, since a map keeps the position of an existing key, so Anna
  // stays first. Boris was left out as the service's own user.
  busy([CLARA, 'sticker'], [ANNA, 'typing'])
  expect(shown()).toEqual(['anna typing', 'clara sticker'])
  // Anna goes because the new list lacks her, and Dora's unknown kind is not stored.
  busy([CLARA, 'sticker'], ['did:kiv:dora', 'dancing'])
  expect(shown()).toEqual(['clara sticker'])
  service.clear()
  expect([shown(), service.isInitialized(), vi.getTimerCount()]).toEqual([[], false, 0])
})
