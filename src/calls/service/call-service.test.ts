/*
 * Lets the call services of several simulated devices talk to each other in one `CallRoom`, and
 * checks what each person sees, hears and logs. Time moves with `room.pass`, so the order of an
 * act and a pass decides which events have crossed by then. Trouble is set up through the room and
 * its devices, such as lines that are cut, closed pages, refused microphones and lost seats. Late
 * or forged events go straight into `handleEvent`. What was sent can be read from the room
 * afterwards, which is how the summaries of calls are checked.
 */
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest'
import { computed } from 'vue'
import { randomUuid } from '@/base/uuid'
import { CallRoom, type CallDevice, LINK_FAILS_AFTER_MS } from '@test/support/calls/call-room'
import { MemoryStorage } from '@test/support/memory-storage'
import {
  buildCallDeclineEnvelope,
  buildCallEndEnvelope,
  buildCallExitEnvelope,
  buildCallJoinEnvelope,
  buildCallLeaveEnvelope,
  buildCallOfferEnvelope,
  buildCallSignalEnvelope,
} from '@/protocol/events/builders'

let room: CallRoom
/**
 * Destructured from an empty array, so both are undefined until `beforeEach` has run. That is why
 * the tests write `anna!` and `boris!`.
 */
let [anna, boris]: CallDevice[] = []

// Further devices are added with `room.device(did, deviceId)`. A device without an explicit id is
// called after its person, such as 'boris-phone', so asking for 'boris-phone' once more gives a
// second page of the same device, while 'boris-tablet' is another device of the same person.
beforeEach(() => {
  room = new CallRoom()
  anna = room.device('anna')
  boris = room.device('boris')
})
afterEach(() => room.close())

/**
 * Brings two devices into a talk and returns the call's id. The 100 ms after each step let the
 * events cross, so on a working line both hear each other when it returns.
 */
const call = async (from = anna!, to = boris!) => {
  const cid = await from.service.startCall('chat')
  await room.pass(100)
  await to.service.acceptCall('chat')
  await room.pass(100)
  return cid!
}

/** Makes the id of the next call the smallest ("0") or the greatest ("f"). */
const nextCallId = (digit: '0' | 'f') => {
  // `\w` spares the dashes. Only the next id is fixed, and later calls get random ids again.
  const id = randomUuid().replace(/\w/g, digit) as ReturnType<Crypto['randomUUID']>
  vi.spyOn(crypto, 'randomUUID').mockReturnValueOnce(id)
}

/**
 * Looks at the devices that are still listed in the room. One that a test has spliced out of
 * `room.devices` is not counted.
 */
const allOff = () => room.devices.every(({ openMicrophones }) => openMicrophones === 0)

describe('a call of two', () => {
  // Losing the microphone has to look like a mute on both sides and to be announced once. The user
  // can then undo it like any other mute, without entering the call anew.
  it('shows somebody as muted whose microphone is taken away', async () => {
    const onLost = vi.fn()
    anna!.service.onMicrophoneLost(onLost)
    await call()
    const [microphone] = anna!.microphones
    microphone!.lose()
    await room.pass(100)
    // A function rather than a value, because the view has to be read again after the microphone
    // is back.
    const annaAtBoris = () =>
      boris!.service.viewFor('chat').participants.find(({ did }) => did === 'anna')
    expect([anna!.service.viewFor('chat').muted, annaAtBoris()?.muted]).toEqual([true, true])
    expect(onLost).toHaveBeenCalledTimes(1)
    anna!.service.setMuted(false)
    await room.pass(100)
    expect(annaAtBoris()?.muted).toBe(false)
  })

  it('connects both, carries the mute, and ends for both with one summary', async () => {
    const cid = await call()
    expect([anna!.hears, boris!.hears]).toEqual([['boris'], ['anna']])
    anna!.service.setMuted(true)
    await room.pass(100)
    expect(boris!.hears).toEqual([])
    const [shown] = boris!.service.viewFor('chat').participants.filter(({ did }) => did === 'anna')
    expect(shown!.muted).toBe(true)

    // Together with the two short passes since the answer, the talk lasts 60.2 s, which is logged
    // as 60 whole seconds. Although both sides end the call, the list of summaries must hold
    // exactly one.
    await room.pass(60_000)
    await anna!.service.leaveCall()
    await room.pass(100)
    expect([anna!.phase, boris!.phase, allOff()]).toEqual(['idle', 'idle', true])
    const ends = room.sent.filter(({ type }) => type === 'CE')
    expect(ends).toEqual([
      expect.objectContaining({ event: expect.objectContaining({ cid, dur: 60 }) }),
    ])
  })

  // The acts are functions, because the table is built before `beforeEach` has filled `anna` and
  // `boris`.
  it.each([
    ['declined', () => boris!.service.declineCall('chat')],
    ['cancelled', () => void anna!.service.leaveCall()],
    ['not answered', () => {}],
  ])('ends a call that is %s', async (_, act) => {
    await anna!.service.startCall('chat')
    await room.pass(100)
    expect(boris!.phase).toBe('ringing_in')
    act()
    // Long enough for the third case, in which nobody acts and the call has to give up by itself.
    await room.pass(48_000)
    expect([anna!.phase, boris!.phase, allOff()]).toEqual(['idle', 'idle', true])
    expect(room.types().filter((type) => type === 'CE')).toHaveLength(1)
    // A last heartbeat does not ring again.
    await room.pass(20_000)
    expect(boris!.phase).toBe('idle')
  })

  // Anna is 'anna-work' in one chat and 'anna' in the other. She declines a call in the first
  // while her own call runs in the second. The sets are compared exactly, so an event that left
  // under the wrong identity would show up in one of them.
  it('takes part in each chat under the identity that belongs there', async () => {
    anna!.otherDids.set('work', 'anna-work')
    await boris!.service.startCall('work')
    await room.pass(100)
    await anna!.service.startCall('chat')
    await room.pass(100)
    anna!.service.declineCall('work')
    await anna!.service.leaveCall()
    await room.pass(100)
    const sentBy = (did: string) =>
      new Set(room.sent.filter(({ from }) => from === did).map(({ type }) => type))
    expect(sentBy('anna-work')).toEqual(new Set(['CD', 'CR']))
    expect(sentBy('anna')).toEqual(new Set(['CO', 'CJ', 'CN', 'CL', 'CX', 'CE']))
  })

  // The start and `sentAt` are both told by the caller's clock, so their distance of one second is
  // right however wrong that clock is. The receiver has to subtract this distance from its own
  // time, which gives `Date.now() - 1000` for both skews.
  it.each([-600_000, 600_000])('rings if the caller’s clock is off by %i ms', (skew) => {
    const now = Date.now() + skew
    const cid = randomUuid().replaceAll('-', '')
    const heartbeat = buildCallJoinEnvelope('anna', cid, now - 1000, { device: 'phone' })
    boris!.service.handleEvent('chat', heartbeat, { arrival: 'live', sentAt: now })
    expect(boris!.service.viewFor('chat')).toMatchObject({ phase: 'ringing_in', joinable: false })
    expect(boris!.service.viewFor('chat').startedAt).toBe(Date.now() - 1000)
  })

  // Here the clocks agree and `delayMs` tells that the event was held back for ten minutes, so its
  // age is real. `joinable: true` marks a call that is offered without ringing, while a ringing
  // one has `phase: 'ringing_in'` with `joinable: false`.
  it('does not ring for a heartbeat that arrives long after it was sent', () => {
    const sentAt = Date.now() - 600_000
    const cid = randomUuid().replaceAll('-', '')
    const heartbeat = buildCallJoinEnvelope('anna', cid, sentAt - 1000, { device: 'phone' })
    const arrival = { arrival: 'live', sentAt, delayMs: 600_000 } as const
    boris!.service.handleEvent('chat', heartbeat, arrival)
    expect(boris!.service.viewFor('chat')).toMatchObject({ joinable: true })
  })

  // The call rings for 20 s, and then the line is cut so early that the link fails just at the
  // 60th second of the talk. The 10 s for which Anna stays alone afterwards must not count either.
  // So the length is 60, where 70 or 80 would include the waiting or the ringing.
  it('counts neither the ringing nor the time after the other one has vanished as talk', async () => {
    await anna!.service.startCall('chat')
    await room.pass(20_000)
    await boris!.service.acceptCall('chat')
    await room.pass(100)
    const answeredAt = Date.now()
    const clocks = () => [anna!, boris!].map(({ service }) => service.viewFor('chat').startedAt)
    for (const startedAt of clocks()) expect(startedAt).toBeGreaterThanOrEqual(answeredAt - 100)
    await room.pass(60_000 - LINK_FAILS_AFTER_MS)
    room.cut(boris!)
    await room.pass(LINK_FAILS_AFTER_MS + 10_000)
    await anna!.service.leaveCall()
    await room.pass(100_000)
    const ends = room.ends().map(({ dur }) => dur)
    expect(ends).toEqual([60])
  })

  it.each([
    ['the time that it rang if nobody answers', true, false, 30],
    ['none if only the caller joins it from a second device', true, true, 0],
    ['the talk of the caller’s devices in a chat of their own', false, true, 30],
  ])('logs as the length of a call %s', async (_, hasOthers, joins, seconds) => {
    // Without Boris, the chat has nobody but Anna, and a talk between her own devices counts with
    // its 30 s. With him in the chat, her tablet is no answer to the call, so the length is 0.
    if (!hasOthers) room.devices.splice(room.devices.indexOf(boris!), 1)
    const tablet = room.device('anna', 'anna-tablet')
    await anna!.service.startCall('chat')
    await room.pass(100)
    if (joins) await tablet.service.acceptCall('chat')
    await room.pass(30_000)
    await anna!.service.leaveCall()
    await room.pass(20_000)
    const ends = room.ends().map(({ dur }) => dur)
    expect(ends).toEqual([seconds])
  })

  // Boris answers at second 0, Clara comes 3 s later and Dora after another 60 s. All hang up 7 s
  // after that, so each of them has to log about 70 s, even Dora, who was there for only 7.
  it('has the same clock and length for everybody, from the moment when the first one answered', async () => {
    const [clara, dora] = [room.device('clara'), room.device('dora')]
    await anna!.service.startCall('chat')
    await room.pass(20_000)
    await boris!.service.acceptCall('chat')
    await room.pass(100)
    const answeredAt = Date.now()
    await room.pass(3000)
    await clara.service.acceptCall('chat')
    await room.pass(60_000)
    await dora.service.acceptCall('chat')
    await room.pass(7000)
    const clocks = room.devices.map(({ service }) => service.viewFor('chat').startedAt)
    // Each of them logs the end of the call if they hang up at the same moment.
    await Promise.all(room.devices.map(({ service }) => service.leaveCall()))
    await room.pass(15_000)
    const ends = room.ends()
    expect(ends).toHaveLength(4)
    for (const startedAt of [...clocks, ...ends.map(({ st }) => st)])
      expect(Math.abs(Number(startedAt) - answeredAt)).toBeLessThan(1000)
    // The four devices may round differently, so a length may be off by one second.
    for (const { dur } of ends) expect(Math.abs(Number(dur) - 70)).toBeLessThanOrEqual(1)
  })

  it('rings at once for somebody who is in another call', async () => {
    await boris!.service.startCall('other')
    // Publishing takes 300 ms and the check comes after 400 ms. Boris must be ringing by then
    // although he is in the call of another chat, and he must show the same start as Anna does.
    anna!.publishMs = 300
    void anna!.service.startCall('chat')
    await room.pass(400)
    const { startedAt } = anna!.service.viewFor('chat')
    const rings = { phase: 'ringing_in', live: true, startedAt }
    expect(boris!.service.viewFor('chat')).toMatchObject(rings)
  })

  // As they leave together, each one still counts the other as present when they go. The summary
  // may therefore come later than at the hang-up, and the test allows 15 s for it.
  it('logs a summary if both hang up at the same moment', async () => {
    await call()
    await Promise.all([anna!.service.leaveCall(), boris!.service.leaveCall()])
    await room.pass(15_000)
    expect(room.types()).toContain('CE')
  })

  // The second call begins one second after the first was left, while the summary of the first may
  // still be outstanding. It must not displace that one. Sets are compared, because a call may be
  // logged by both.
  it('logs a summary for each of two short calls that both hang up at the same moment', async () => {
    const cids = []
    for (let round = 0; round < 2; round++) {
      cids.push(await call())
      await Promise.all([anna!.service.leaveCall(), boris!.service.leaveCall()])
      await room.pass(1000)
    }
    await room.pass(15_000)
    const ended = room.ends().map(({ cid }) => cid)
    expect(new Set(ended)).toEqual(new Set(cids))
  })

  // Clara hears nothing of the call in both halves. In the first it is her own line that is down,
  // which proves nothing about the others, so she must not log an end. In the second she is online
  // and the others have gone silent, and then nobody but her is left to log it.
  it('logs the summary of a call that we left if the others vanish, but not for an outage of our own', async () => {
    const clara = room.device('clara')
    await call()
    await clara.service.acceptCall('chat')
    await room.pass(1000)
    await clara.service.leaveCall()
    room.offline.add(clara)
    await room.pass(90_000)
    room.offline.delete(clara)
    await room.pass(30_000)
    expect(room.types(clara)).not.toContain('CE')
    for (const device of [anna!, boris!]) room.cut(device)
    await room.pass(75_000)
    expect(room.types(clara)).toContain('CE')
  })

  it('logs no end of a call of others that we gave up because our line broke as we entered', async () => {
    const clara = room.device('clara')
    await call()
    void clara.service.acceptCall('chat')
    // After 5 ms Clara has begun to enter but is not connected yet. Having failed, she knows too
    // little to declare the call of the other two over.
    await room.pass(5)
    room.cut(clara)
    await room.pass(30_000)
    expect(clara.phase).not.toBe('active')
    room.offline.clear()
    await room.pass(30_000)
    expect([anna!.hears, boris!.hears]).toEqual([['boris'], ['anna']])
    expect(room.types()).not.toContain('CE')
  })

  it('no longer shows a call that we left once we have logged its summary', async () => {
    const clara = room.device('clara')
    await call()
    await clara.service.acceptCall('chat')
    await room.pass(1000)
    await clara.service.leaveCall()
    await room.pass(6000)
    expect(clara.phase).toBe('ringing_in')
    await Promise.all([anna!.service.leaveCall(), boris!.service.leaveCall()])
    // Stops in the step in which Clara's summary goes out, after 10 s at most. A single check at
    // the end could not tell whether the call was still shown for a while after its summary.
    for (let tick = 0; tick < 100 && !room.types(clara).includes('CE'); tick++) await room.pass(100)
    expect([room.types(clara).at(-1), clara.phase]).toEqual(['CE', 'idle'])
  })

  // Clara has left after 10 s, but the others talk for another 60 s. Whoever logs the call has to
  // say 70, and a device that takes its own departure for the end would say 10.
  it('logs the whole length of a call that others continued after somebody had left', async () => {
    const clara = room.device('clara')
    await call()
    await clara.service.acceptCall('chat')
    await room.pass(10_000)
    await clara.service.leaveCall()
    await room.pass(60_000)
    await Promise.all([anna!.service.leaveCall(), boris!.service.leaveCall()])
    await room.pass(15_000)
    const lengths = room.ends().map(({ dur }) => dur)
    expect(new Set(lengths)).toEqual(new Set([70]))
  })

  // Clara's answer crosses the two hang-ups after 12 s of talk. If she stays, she is alone and the
  // earlier talk of 12 s is what is logged. If she leaves, too, a length of 0 appears beside it,
  // but no length that counts her waiting.
  it.each([
    ['and waits for them', false, [12]],
    ['and hangs up, too', true, [0, 12]],
  ])(
    'logs how long people talked if somebody else answers just as they hang up, %s',
    async (_, hangsUp, expected) => {
      const clara = room.device('clara')
      await call()
      await room.pass(12_000)
      const leaving = [anna!, boris!].map(({ service }) => service.leaveCall())
      await Promise.all([...leaving, clara.service.acceptCall('chat')])
      await room.pass(500)
      if (hangsUp) await clara.service.leaveCall()
      await room.pass(15_000)
      const lengths = room.ends().map(({ dur }) => dur)
      expect([clara.phase, new Set(lengths)]).toEqual(['idle', new Set(expected)])
    },
  )

  it('does not count the ringing as talk if both reload their pages in turn', async () => {
    // All devices of the room use this one storage, in which the services keep their notes of
    // unfinished calls. The stub is removed even if an expectation fails.
    vi.stubGlobal('localStorage', new MemoryStorage())
    onTestFinished(() => void vi.unstubAllGlobals())
    await anna!.service.startCall('chat')
    await room.pass(20_000)
    await boris!.service.acceptCall('chat')
    await room.pass(60_000)
    room.closePage(boris!)
    const back = room.device('boris', 'boris-phone')
    await room.pass(5500)
    room.closePage(anna!)
    const alsoBack = room.device('anna', 'anna-phone')
    await back.service.acceptCall('chat')
    await room.pass(5500)
    await alsoBack.service.acceptCall('chat')
    // The length runs from Boris's first answer through both reloads: 60 + 5.5 + 5.5 + 29 = 100 s.
    // It would be 120 if the ringing counted.
    await room.pass(29_000)
    await back.service.leaveCall()
    await room.pass(100)
    const lengths = room.ends().map(({ dur }) => dur)
    expect(lengths).toEqual([100])
  })

  it('begins anew for those who join it only after everybody else has left', async () => {
    const [clara, dora] = [room.device('clara'), room.device('dora')]
    await call()
    await room.pass(60_000)
    // Clara must not hear that the first call ends, so that she still joins it under its old id
    // afterwards.
    room.offline.add(clara)
    await anna!.service.leaveCall()
    await room.pass(100)
    room.offline.delete(clara)
    await clara.service.acceptCall('chat')
    await room.pass(1000)
    await dora.service.acceptCall('chat')
    await room.pass(30_000)
    await dora.service.leaveCall()
    await room.pass(100)
    // The first length is the talk of Anna and Boris. The second starts with Dora's entry and not
    // with Clara's, who had waited alone for a second before it, so it is 30 and not 31.
    const lengths = room.ends().map(({ dur }) => dur)
    expect(lengths).toEqual([60, 30])
  })

  it('soon leaves a call that everybody else has left while the connections were being prepared', async () => {
    const clara = room.device('clara')
    await call()
    await room.pass(6000)
    // Clara needs 500 ms to prepare her connections. The others leave 100 ms after she has begun,
    // so she enters a call that is empty already. She may be 'active' at first, but has to notice
    // it within the next 10 s and close her microphone.
    clara.iceMs = 500
    void clara.service.acceptCall('chat')
    await room.pass(100)
    await Promise.all([anna!.service.leaveCall(), boris!.service.leaveCall()])
    await room.pass(500)
    expect(clara.phase).toBe('active')
    await room.pass(10_000)
    expect([clara.phase, clara.openMicrophones]).toEqual(['idle', 0])
  })

  // Clara has left the call and then loses her seat in the chat before the others hang up. Being
  // seated and online again, she hears nobody in the call, but unlike a member who stayed, she
  // must not conclude from this that its end is still to be logged.
  it('logs no summary of a call that we left together with its chat, once we are back', async () => {
    const clara = room.device('clara')
    await call()
    await clara.service.acceptCall('chat')
    await room.pass(1000)
    await clara.service.leaveCall()
    room.removed.add('clara')
    room.offline.add(clara)
    await room.pass(3000)
    await Promise.all([anna!.service.leaveCall(), boris!.service.leaveCall()])
    await room.pass(10_000)
    room.removed.clear()
    room.offline.clear()
    await room.pass(90_000)
    expect(room.types(clara)).not.toContain('CE')
  })

  it('logs the end of an unanswered call if the caller’s page was closed, once it is open again', async () => {
    vi.stubGlobal('localStorage', new MemoryStorage())
    onTestFinished(() => void vi.unstubAllGlobals())
    // This note belongs to a call that no page runs any more. The call started next leaves a note,
    // too, but its page is still open. The reopened page has to log the first and keep its hands
    // off the second.
    localStorage.setItem(
      'kiv-unfinished-call:lost',
      JSON.stringify({ chatId: 'chat', did: 'anna', startedAt: Date.now() }),
    )
    const cid = await anna!.service.startCall('chat')
    const reopened = room.device('anna', 'anna-phone')
    await room.pass(12_000)
    const ends = room.ends()
    expect(ends).toEqual([expect.objectContaining({ cid: 'lost', dur: 0, ps: ['anna'] })])
    expect([anna!.phase, reopened.phase]).toEqual(['ringing_out', 'elsewhere'])
    expect(localStorage.getItem(`kiv-unfinished-call:${cid}`)).not.toBeNull()
    await boris!.service.acceptCall('chat')
    await room.pass(100)
    await anna!.service.leaveCall()
    await room.pass(100)
    // The note of the second call disappears with its proper end.
    expect(localStorage).toHaveLength(0)
  })

  it.each([
    ['ends an unanswered call', false, 0, ['idle', 'idle']],
    ['ends a call that is not logged yet', false, 3000, ['idle', 'idle']],
    ['leaves an answered call to the others', true, 0, ['active', 'active']],
  ])('%s when the caller closes the page', async (_, isAnswered, publishMs, phases) => {
    // With 3000 ms, the offer is still being published when the page closes after 100 ms. The call
    // has to end for both nevertheless.
    anna!.publishMs = publishMs
    if (isAnswered) await call()
    else void anna!.service.startCall('chat')
    await room.pass(100)
    anna!.service.leavePage()
    await room.pass(100)
    // After an answer, closing the page does not end the call for the other one, so both phases
    // are still 'active' at this moment.
    expect([anna!.phase, boris!.phase]).toEqual(phases)
  })

  it('logs the very end that was sent while the caller closed the page, once it is open again', async () => {
    vi.stubGlobal('localStorage', new MemoryStorage())
    onTestFinished(() => void vi.unstubAllGlobals())
    const cid = await anna!.service.startCall('chat')
    await room.pass(100)
    anna!.service.leavePage()
    // The closed page still holds the lock on its note here.
    const note = localStorage.getItem(`kiv-unfinished-call:${cid}`)!
    // Under another key, the note is free to be taken up by the reopened page.
    localStorage.setItem('kiv-unfinished-call:closed', note)
    room.device('anna', 'anna-phone')
    await room.pass(12_000)
    const ends = room.ends()
    const sealed = expect.objectContaining({ cid, o: 1 })
    // The end goes out once as the page closes and once more from the reopened page. Both have to
    // carry the id of the same call.
    expect(ends).toEqual([sealed, sealed])
  })

  it.each([
    ['left by closing both apps', '', [expect.objectContaining({ dur: 120 })]],
    ['whose end is known from the history', 'end', []],
    ['in a chat that the user was out of meanwhile', 'exit', []],
  ])('logs the end of a call %s, once nobody restores it', async (_, meanwhile, expected) => {
    vi.stubGlobal('localStorage', new MemoryStorage())
    onTestFinished(() => void vi.unstubAllGlobals())
    const cid = await call()
    await room.pass(120_000)
    // Taken before the reset and put back after it, so that the storage looks as if both apps had
    // been closed without any chance to tidy up.
    const note = localStorage.getItem(`kiv-unfinished-call:${cid}`)!
    for (const device of [anna!, boris!]) {
      room.cut(device)
      device.service.reset()
    }
    localStorage.setItem(`kiv-unfinished-call:${cid}`, note)
    const reopened = room.device('anna', 'anna-phone')
    // For these 500 s the summary has to wait, because somebody might still restore the call. It
    // is due only in the 205 s that follow, unless the history has told the end or the user was
    // out of the chat in between.
    await room.pass(500_000)
    expect(room.types()).not.toContain('CE')
    const end = buildCallEndEnvelope('boris', cid, 0, 1, [])
    // It was Boris's page that wrote the note last.
    if (meanwhile === 'exit') room.removed.add('boris')
    await room.pass(5000)
    room.removed.clear()
    // Arrives from the history and not live, as it does for a page that was closed when the call
    // ended.
    if (meanwhile === 'end') reopened.service.handleEvent('chat', end, { arrival: 'history' })
    await room.pass(200_000)
    const ends = room.ends()
    expect(ends).toEqual(expected)
  })

  it('logs how long a person’s own devices have talked if both were closed', async () => {
    vi.stubGlobal('localStorage', new MemoryStorage())
    onTestFinished(() => void vi.unstubAllGlobals())
    room.devices.splice(room.devices.indexOf(boris!), 1)
    const tablet = room.device('anna', 'anna-tablet')
    const cid = await call(anna, tablet)
    await room.pass(60_000)
    // Read while the call still runs, so it knows of 60 s of talk. Under the key 'lost' it belongs
    // to neither of the two closed pages, and the new page has to log it with that length.
    const note = localStorage.getItem(`kiv-unfinished-call:${cid}`)!
    for (const device of [anna!, tablet]) room.closePage(device)
    localStorage.setItem('kiv-unfinished-call:lost', note)
    room.device('anna', 'anna-phone')
    await room.pass(30_000)
    const ends = room.ends()
    expect(ends).toEqual([expect.objectContaining({ cid: 'lost', dur: 60, ps: ['anna'] })])
  })

  it.each([
    ['before the next one, if everybody else who was still in it is gone', true, 100, ['CE', 'CO']],
    ['later, if somebody may be restoring it', false, 100, ['CO']],
    ['before the next one, if nobody has restored it', false, 120_000, ['CE', 'CO']],
  ])('logs the end of a call left by closing the app %s', async (_, isAlone, ms, expected) => {
    vi.stubGlobal('localStorage', new MemoryStorage())
    onTestFinished(() => void vi.unstubAllGlobals())
    const clara = room.device('clara')
    const cid = await call()
    await clara.service.acceptCall('chat')
    await room.pass(100)
    await clara.service.leaveCall()
    await room.pass(100)
    anna!.service.setMuted(true)
    const note = localStorage.getItem(`kiv-unfinished-call:${cid}`)!
    // Ends the service on all devices. The note is put back afterwards, as closing the app would
    // have left it behind.
    for (const { service } of room.devices) service.reset()
    localStorage.setItem(`kiv-unfinished-call:${cid}`, note)
    room.offline.add(anna!)
    // If Boris is silent as well, nobody is left who could restore the call. If he is not, the
    // reopened page has to wait, because he may be about to do so.
    if (isAlone) room.offline.add(boris!)
    const reopened = room.device('anna', 'anna-phone')
    await room.pass(ms)
    // From here on, only what the start of the next call sends is compared. 'CE' has to come
    // before 'CO', so that the old call is closed in the log before the new one appears there.
    room.sent.length = 0
    await reopened.service.startCall('chat')
    expect(room.types().filter((type) => ['CE', 'CO'].includes(type))).toEqual(expected)
  })

  // Boris's old page vanishes without a farewell, and his new page hears of a call in which he was
  // himself. It offers the call without ringing. After 15 s, the old page no longer counts as
  // somebody in the call, so only Anna is left in `heard`.
  it('does not ring again for somebody who has reloaded the page', async () => {
    vi.stubGlobal('localStorage', new MemoryStorage())
    onTestFinished(() => void vi.unstubAllGlobals())
    await call()
    room.cut(boris!)
    boris!.isTabClosed = true
    const reloaded = room.device('boris', 'boris-phone')
    await room.pass(6000)
    expect(reloaded.service.viewFor('chat')).toMatchObject({ phase: 'ringing_in', joinable: true })
    await room.pass(9000)
    expect(reloaded.service.viewFor('chat').heard).toEqual(['anna'])
  })

  it('tells a page that has just been opened who is in the call, and when it has heard all of them', async () => {
    await call()
    const page = room.device('clara')
    // Created once and read twice, so the test also shows that the view updates by itself as more
    // is heard.
    const view = computed(() => page.service.viewFor('chat'))
    await room.pass(6000)
    expect(view.value).toMatchObject({ heard: ['anna', 'boris'], hasHeardAll: false })
    await room.pass(9000)
    // After 6 s both people are heard, but a third could still follow, so `hasHeardAll` is false.
    // After 15 s it is true with the same two names.
    expect(view.value).toMatchObject({ heard: ['anna', 'boris'], hasHeardAll: true })
  })

  it('is over at once for somebody who has just reloaded the page when the other hangs up', async () => {
    await call()
    room.cut(boris!)
    boris!.isTabClosed = true
    const reloaded = room.device('boris', 'boris-phone')
    // Asks for the call instead of waiting until it is heard of by itself. One second is enough
    // here, where other tests wait for six.
    reloaded.service.queryCall('chat')
    await room.pass(1000)
    expect(reloaded.phase).toBe('ringing_in')
    await anna!.service.leaveCall()
    await room.pass(100)
    expect(reloaded.phase).toBe('idle')
  })

  // Boris's closed page has never said that it left. Both the reloaded page and Clara, who was not
  // in the call, must still see that with Anna the last one has gone, and not wait for Boris's old
  // page to time out.
  it('is over at once for everybody in a group if one reloads the page and the other hangs up', async () => {
    const clara = room.device('clara')
    await call()
    await room.pass(10_000)
    room.closePage(boris!)
    const reloaded = room.device('boris', 'boris-phone')
    reloaded.service.queryCall('chat')
    await room.pass(1000)
    expect([reloaded.phase, clara.phase]).toEqual(['ringing_in', 'ringing_in'])
    await anna!.service.leaveCall()
    await room.pass(100)
    expect([reloaded.phase, clara.phase]).toEqual(['idle', 'idle'])
  })

  it('does not come back when what a silent line has held back arrives after its end', async () => {
    const clara = room.device('clara')
    await call()
    await clara.service.acceptCall('chat')
    await room.pass(10_000)
    room.offline.add(anna!)
    // Marks where the record of sent events stands when Anna's line falls silent, so that
    // everything she sends from then on can be replayed later.
    const before = room.sent.length
    await room.pass(6000)
    await anna!.service.leaveCall()
    await room.pass(15_000)
    await Promise.all([boris!.service.leaveCall(), clara.service.leaveCall()])
    await room.pass(1000)
    const held = room.sent
      .slice(before)
      .filter(({ from, type }) => from === 'anna' && type !== 'CX')
    // Makes sure that there is something to replay. If Anna had sent nothing while offline, the
    // check after it would pass without showing anything.
    expect(held.map(({ type }) => type)).toEqual(['CJ', 'CL'])
    for (const { event } of held)
      for (const { service } of [boris!, clara])
        service.handleEvent('chat', event, { arrival: 'live' })
    // The late events come after the end of the call, and must neither bring Anna back nor make
    // the call ring again.
    await room.pass(1)
    expect([boris!.phase, clara.phase]).toEqual(['idle', 'idle'])
  })

  // The tablet first shows that the user is in the call elsewhere, then nothing once the phone has
  // left. Only after hearing that the others go on does it offer the call, without ringing.
  it('can be joined on another device of whoever has left it', async () => {
    const clara = room.device('clara')
    const tablet = room.device('anna', 'anna-tablet')
    await call()
    await clara.service.acceptCall('chat')
    await room.pass(100)
    expect(tablet.phase).toBe('elsewhere')
    await anna!.service.leaveCall()
    await room.pass(100)
    expect(tablet.phase).toBe('idle')
    await room.pass(6000)
    expect(tablet.service.viewFor('chat')).toMatchObject({ phase: 'ringing_in', joinable: true })
  })

  it('goes on for somebody who leaves it on one device while another one is entering', async () => {
    const clara = room.device('clara')
    const tablet = room.device('anna', 'anna-tablet')
    await call()
    await clara.service.acceptCall('chat')
    await room.pass(100)
    // The tablet is busy entering for 300 ms, and the phone leaves after 100. The phone's farewell
    // comes from the same person, but must not count for the tablet.
    tablet.iceMs = 300
    void tablet.service.acceptCall('chat')
    await room.pass(100)
    await anna!.service.leaveCall()
    await room.pass(100)
    // The others greet the tablet late.
    for (const other of [boris!, clara]) room.offline.add(other)
    await room.pass(2500)
    room.offline.clear()
    await room.pass(6000)
    expect([tablet.phase, tablet.hears]).toEqual(['active', ['boris', 'clara']])
  })

  it('does not ring again for somebody who left it', async () => {
    const clara = room.device('clara')
    await call()
    await clara.service.acceptCall('chat')
    await room.pass(1000)
    const rang = vi.fn<() => void>()
    // Registered only after Clara has entered, so the ringing that she has answered is not
    // counted.
    clara.service.onIncoming(rang)
    await clara.service.leaveCall()
    await room.pass(10_000)
    expect(clara.service.viewFor('chat')).toMatchObject({ phase: 'ringing_in', joinable: true })
    expect(rang).not.toHaveBeenCalled()
  })

  it.each([
    ['at once', 0],
    ['later', 10_000],
  ])('lets somebody who has declined it join it %s', async (_, delayMs) => {
    const clara = room.device('clara')
    await call()
    await room.pass(1000)
    clara.service.declineCall('chat')
    await room.pass(delayMs)
    expect(clara.phase).toBe('idle')
    await clara.service.call('chat')
    // Someone who joins long after the decline has heard the others meanwhile and is connected
    // within 100 ms. Someone who joins at once is given up to 15 s.
    await room.pass(delayMs ? 100 : 15_000)
    expect(clara.hears).toEqual(['anna', 'boris'])
  })

  it('tells somebody who has declined it whether others are still in it', async () => {
    const clara = room.device('clara')
    const tablet = room.device('clara', 'clara-tablet')
    const cid = await call()
    const heard = computed(() => clara.service.viewFor('chat').cid)
    clara.service.declineCall('chat')
    // The decline hides the call at first. Its id comes back after 6 s, when the others were heard
    // again, but the phase stays 'idle', so the screen can offer the call without ringing. The
    // tablet of the same person must show the same.
    expect([clara.phase, heard.value]).toEqual(['idle', undefined])
    await room.pass(6000)
    expect([clara.phase, heard.value]).toEqual(['idle', cid])
    expect([tablet.phase, tablet.service.viewFor('chat').cid]).toEqual(['idle', cid])
    await anna!.service.leaveCall()
    await room.pass(100)
    expect(clara.service.viewFor('chat').cid).toBeUndefined()
  })

  it('does not ring again for a declined call after a reload, but lets the user join it', async () => {
    const clara = room.device('clara')
    await call()
    // Replace the storage only now. Otherwise it would also hold the notes that the other devices
    // keep of their calls.
    vi.stubGlobal('localStorage', new MemoryStorage())
    onTestFinished(() => void vi.unstubAllGlobals())
    clara.service.declineCall('chat')
    // The old page only has to be silent. The reopened one knows of the decline through the
    // storage, and offers the call without ringing for it.
    room.offline.add(clara)
    const reopened = room.device('clara', 'clara-phone')
    await room.pass(6000)
    expect(reopened.service.viewFor('chat')).toMatchObject({ phase: 'ringing_in', joinable: true })
  })

  // The failed answer must not be taken for a decline. `joinable: false` shows that the call
  // really rings again rather than being merely offered.
  it('rings again after an answer that failed for want of a connection', async () => {
    await anna!.service.startCall('chat')
    await room.pass(100)
    room.offline.add(boris!)
    await expect(boris!.service.acceptCall('chat')).rejects.toThrow('No connection')
    room.offline.delete(boris!)
    await room.pass(6000)
    expect(boris!.service.viewFor('chat')).toMatchObject({ phase: 'ringing_in', joinable: false })
  })

  // `unavailable` keeps the reason for the screen after the promise has been rejected. It must not
  // block the second try, which succeeds once the microphone is allowed.
  it('says why an answer failed, and lets the next try succeed', async () => {
    await anna!.service.startCall('chat')
    await room.pass(100)
    boris!.isRefusing = true
    await expect(boris!.service.acceptCall('chat')).rejects.toThrow('Permission denied')
    expect(boris!.service.viewFor('chat').unavailable).toBe('no-mic')
    boris!.isRefusing = false
    await room.pass(6000)
    await boris!.service.call('chat')
    await room.pass(100)
    expect(boris!.hears).toEqual(['anna'])
  })
})

describe('without a path between the devices', () => {
  beforeEach(() => void (room.isPathless = true))

  // The two devices exchange events but get no sound across. After 20 s each blames the path, and
  // after 40 s each has given up. Only one 'CO' in all shows that such a call is not redialled,
  // since another try would fail in the same way.
  it('says why nobody is heard, and then ends for good', async () => {
    const unreached = vi.fn<() => void>()
    for (const { service } of room.devices) service.onUnreached(unreached)
    await call()
    await room.pass(20_000)
    const troubles = [anna!, boris!].map(({ service }) =>
      service.viewFor('chat').participants.flatMap(({ trouble }) => trouble ?? []),
    )
    expect(troubles).toEqual([['no_route'], ['no_route']])
    await room.pass(20_000)
    expect([anna!.phase, boris!.phase, allOff()]).toEqual(['idle', 'idle', true])
    // Each of the two devices has told its user once, and with the reason.
    expect(unreached.mock.calls).toEqual(Array(2).fill(['chat', 'no_route']))
    await room.pass(60_000)
    expect(room.types().filter((type) => type === 'CO')).toHaveLength(1)
    // The summary must not claim that anybody talked.
    const durations = room.sent.flatMap(({ type, event }) => (type === 'CE' ? event.dur : []))
    expect(new Set(durations)).toEqual(new Set([0]))
  })

  // A call that has worked before is worth restoring, so it is still alive after 300 s without a
  // path. After another 420 s, which is beyond ten minutes in all, it has to be over with the
  // microphones closed.
  it('restores a call that once had one for ten minutes, and not for ever', async () => {
    room.isPathless = false
    await call()
    room.isPathless = true
    for (const mesh of room.meshes) mesh.break()
    await room.pass(300_000)
    expect([anna!.phase, boris!.phase]).not.toContain('idle')
    await room.pass(420_000)
    expect([anna!.phase, boris!.phase, allOff()]).toEqual(['idle', 'idle', true])
  })
})

describe('giving up while something is awaited', () => {
  const waits = ['promptMs', 'iceMs', 'publishMs'] as const
  const acts = {
    'hanging up': (device: CallDevice) => device.service.leaveCall(),
    'erasing the chat': async (device: CallDevice) => device.service.forgetChat('chat'),
    'losing the seat': async (device: CallDevice) => void room.removed.add(device.did),
  }
  // Pairs each act with each wait, which makes nine cases. The names of the waits are the fields
  // of the device that hold their length.
  const cases = waits.flatMap((wait) => Object.keys(acts).map((act) => [act, wait] as const))

  it.each(cases)('turns everything off after %s during %s', async (act, wait) => {
    anna![wait] = 5000
    const starting = anna!.service.call('chat')
    await room.pass(1000)
    // The act comes one second into a wait of five. It is not awaited, because it may itself need
    // time to move on before it is done.
    void acts[act as keyof typeof acts](anna!)
    await room.pass(10_000)
    // The abandoned start has to resolve. If it rejected instead, the user would see an error for
    // a call that they have given up themselves.
    await starting
    expect([anna!.phase, allOff()]).toEqual(['idle', true])
    await room.pass(60_000)
    expect([anna!.phase, boris!.phase, allOff()]).toEqual(['idle', 'idle', true])
  })

  it('opens one microphone for two presses', async () => {
    anna!.promptMs = 500
    // `room.pass` runs beside the two calls, since neither of them could finish its prompt of 500
    // ms if time stood still.
    await Promise.all([anna!.service.call('chat'), anna!.service.call('chat'), room.pass(1000)])
    expect([anna!.phase, anna!.microphones.length]).toEqual(['ringing_out', 1])
  })

  it('stops answering, without declining, when the caller gives up', async () => {
    await anna!.service.startCall('chat')
    await room.pass(100)
    boris!.promptMs = 5000
    const answering = boris!.service.acceptCall('chat')
    await anna!.service.leaveCall()
    await room.pass(60_000)
    await answering
    // Boris has sent nothing at all. If giving up counted as his decline, an event of his would be
    // in the list.
    expect([boris!.phase, allOff(), room.types(boris!)]).toEqual(['idle', true, []])
  })
})

it('stops ringing once the caller is removed from the chat', async () => {
  await anna!.service.startCall('chat')
  await room.pass(100)
  expect(boris!.phase).toBe('ringing_in')
  room.removed.add('anna')
  await room.pass(3000)
  expect([boris!.phase, allOff()]).toEqual(['idle', true])
})

// Looks every second for 20 s, so that even a short pause in the ringing would be noticed. The
// call has to keep its id and only change the name under which it rings.
it('rings on in the name of somebody who has answered, once the caller is removed from the chat', async () => {
  const [clara, dora] = [room.device('clara'), room.device('dora')]
  const cid = await call()
  await dora.service.acceptCall('chat')
  await room.pass(100)
  room.removed.add('anna')
  for (let seconds = 0; seconds < 20; seconds++) {
    await room.pass(1000)
    expect(clara.phase).toBe('ringing_in')
  }
  const { cid: ringing, caller } = clara.service.viewFor('chat')
  expect([ringing, caller?.did]).toEqual([cid, 'boris'])
})

it.each([
  ['and ends the call if nobody else is in it', false],
  ['and goes on with the others', true],
])('soon drops a former author of a channel who hangs up, %s', async (_, hasOthers) => {
  const clara = room.device('clara')
  await call(boris, anna)
  if (hasOthers) await clara.service.acceptCall('chat')
  await room.pass(10_000)
  room.readers.add('boris')
  await room.pass(30_000)
  expect(anna!.hears).toContain('boris')
  // Boris is now a reader, and what readers send is not accepted, so his hang-up tells the others
  // nothing. They have to find out from the failed connection, which is why the wait is built on
  // that constant.
  await boris!.service.leaveCall()
  await room.pass(LINK_FAILS_AFTER_MS + 3000)
  const { phase, participants } = anna!.service.viewFor('chat')
  expect([phase, participants.map(({ did }) => did)]).toEqual(
    hasOthers ? ['active', ['anna', 'clara']] : ['idle', []],
  )
  const ends = room.sent.filter(({ type, from }) => type === 'CE' && from === 'anna')
  // Anna logs the end only if she is the last one. With Clara in the call it goes on, and a
  // summary by Anna would declare it over too early.
  expect(ends).toHaveLength(hasOthers ? 0 : 1)
})

// In a channel, only those who may publish can take part in calls. Once Boris loses that right
// nobody is left who could answer, so Anna must not ring on. His answer in the second case comes
// after the loss and must not rescue the call.
it.each([
  ['before they answer', false],
  ['just as they answer', true],
])(
  'stops ringing if the only other author of a channel loses that right %s',
  async (_, answers) => {
    await anna!.service.startCall('chat')
    await room.pass(2500)
    room.readers.add('boris')
    if (answers) await boris!.service.acceptCall('chat')
    await room.pass(2000)
    expect([anna!.phase, boris!.phase, allOff()]).toEqual(['idle', 'idle', true])
  },
)

it.each([
  ['stops ringing', false],
  ['rings on in the name of somebody who has answered', true],
])('%s soon after the caller loses the right to publish in a channel', async (_, isAnswered) => {
  const [clara, dora] = [room.device('clara'), room.device('dora')]
  await anna!.service.startCall('chat')
  await room.pass(100)
  if (isAnswered) for (const { service } of [boris!, dora]) await service.acceptCall('chat')
  await room.pass(100)
  room.readers.add('anna')
  await room.pass(10_000)
  const shown = () => [clara.phase, clara.service.viewFor('chat').caller?.did]
  const expected = isAnswered ? ['ringing_in', 'boris'] : ['idle', undefined]
  expect(shown()).toEqual(expected)
  // Checked a second time after another 10 s, in case the call stops ringing only for a moment or
  // goes back to the name of the former caller.
  await room.pass(10_000)
  expect(shown()).toEqual(expected)
})

it('is no longer offered to somebody who has lost the right to publish in the channel', async () => {
  const clara = room.device('clara')
  await call()
  // After 50 s the call no longer rings and is only offered. The offer has to go away as soon as
  // Clara may not take part any more, while the call itself goes on for the others.
  await room.pass(50_000)
  expect(clara.service.viewFor('chat')).toMatchObject({ phase: 'ringing_in', joinable: true })
  room.readers.add('clara')
  await room.pass(2000)
  expect(clara.phase).toBe('idle')
  await room.pass(10_000)
  expect([clara.phase, boris!.phase]).toEqual(['idle', 'active'])
})

// A reader gets the call's id and the people in it, but the phase stays 'idle', as there is
// nothing that they could answer. Blocking one person removes only that name from the list. When
// both pages have closed, the id goes as well.
it('tells the readers of a channel who is in a call, without offering it to them', async () => {
  const clara = room.device('clara')
  room.readers.add('clara')
  const cid = await call()
  await room.pass(60_000)
  const { phase, cid: shown, heard } = clara.service.viewFor('chat')
  expect([phase, shown, heard]).toEqual(['idle', cid, ['anna', 'boris']])
  clara.blocked.add('anna')
  await room.pass(10_000)
  expect(clara.service.viewFor('chat').heard).toEqual(['boris'])
  for (const device of [anna!, boris!]) room.closePage(device)
  await room.pass(10_000)
  expect(clara.service.viewFor('chat').cid).toBeUndefined()
})

it('logs how long a call lasted if only a former author of the channel stays in it', async () => {
  await call()
  await room.pass(30_000)
  room.readers.add('boris')
  await room.pass(30_000)
  await anna!.service.leaveCall()
  await room.pass(2000)
  const [end] = room.sent.filter(({ type, from }) => type === 'CE' && from === 'anna')
  // Boris loses his right after 30 s, but the two talk on until Anna hangs up after 60. His loss
  // is not the end of the talk.
  expect(end?.event.dur).toBe(60)
})

it('stops calling once everybody else has left the chat, but not while the member list loads anew', async () => {
  await anna!.service.startCall('chat')
  // While the list of members is being loaded, it can't tell who has left. An empty list at this
  // time must not end the call, in contrast to the real departure further down.
  room.isLoading = true
  await room.pass(3000)
  expect(anna!.phase).toBe('ringing_out')
  room.isLoading = false
  room.devices.splice(room.devices.indexOf(boris!), 1)
  await room.pass(2000)
  expect([anna!.phase, anna!.openMicrophones, room.types().at(-1)]).toEqual(['idle', 0, 'CE'])
})

// A call is hidden from Clara as long as nobody but the blocked Anna is in it. Boris's answer
// makes it visible in his name, but without ringing. If she joins, she hears Anna as well, since
// blocking concerns the invitation and not the sound of a shared call.
it('shows nothing of a call by somebody whom the user has blocked, until another member is in it', async () => {
  const clara = room.device('clara')
  const rings = vi.fn<() => void>()
  clara.service.onIncoming(rings)
  clara.blocked.add('anna')
  await anna!.service.startCall('chat')
  await room.pass(10_000)
  expect([boris!.phase, clara.phase]).toEqual(['ringing_in', 'idle'])

  await boris!.service.acceptCall('chat')
  await room.pass(10_000)
  expect(clara.service.viewFor('chat')).toMatchObject({ joinable: true, caller: { did: 'boris' } })
  expect(rings).not.toHaveBeenCalled()
  await clara.service.acceptCall('chat')
  await room.pass(100)
  expect(clara.hears).toEqual(['anna', 'boris'])
})

it('stops showing a call once the user has blocked the caller', async () => {
  await anna!.service.startCall('chat')
  await room.pass(100)
  boris!.blocked.add('anna')
  await room.pass(6000)
  expect(boris!.phase).toBe('idle')
  // The user can call them nevertheless.
  await boris!.service.startCall('chat')
  // Anna is still calling when Boris calls her, so two calls have met. Both people have to end up
  // in one of them.
  await room.pass(20_000)
  expect([anna!.hears, boris!.hears]).toEqual([['boris'], ['anna']])
})

// A caller who hangs up says so, and 100 ms are enough. One who vanishes has to be missed first,
// for which the test allows 21 s. Either of the two people who remain is a correct name.
it.each([
  ['left it', () => anna!.service.leaveCall(), 100],
  ['vanished', async () => room.cut(anna!), 21_000],
])('names somebody who is still in the call once the caller has %s', async (_, go, ms) => {
  const [clara, dora] = [room.device('clara'), room.device('dora')]
  await call()
  await clara.service.acceptCall('chat')
  await room.pass(100)
  const caller = () => dora.service.viewFor('chat').caller?.did
  expect(caller()).toBe('anna')
  await go()
  await room.pass(ms)
  expect(['boris', 'clara']).toContain(caller())
  await dora.service.acceptCall('chat')
  const { participants } = dora.service.viewFor('chat')
  expect(participants.map(({ did }) => did)).not.toContain('anna')
})

// After 21 s of silence the call rings in Boris's name. When Anna's new page enters the same call,
// her name has to return, and the call still rings because it was not over in between.
it('names the caller again who comes back after a reload while the call still rings', async () => {
  vi.stubGlobal('localStorage', new MemoryStorage())
  onTestFinished(() => void vi.unstubAllGlobals())
  const clara = room.device('clara')
  const caller = () => clara.service.viewFor('chat').caller?.did
  await call()
  room.cut(anna!)
  anna!.isTabClosed = true
  const reloaded = room.device('anna', 'anna-phone')
  await room.pass(21_000)
  expect(caller()).toBe('boris')
  await reloaded.service.call('chat')
  await room.pass(100)
  expect(clara.service.viewFor('chat')).toMatchObject({ phase: 'ringing_in', joinable: false })
  expect(caller()).toBe('anna')
})

it.each([
  ['of the caller, once the history tells who that is', false, 'anna'],
  ['of somebody in it, if the caller is no longer heard', true, 'boris'],
])('rings for whoever comes online during a call in the name %s', async (_, isGone, name) => {
  const cid = await call()
  const clara = room.device('clara')
  const at = Date.now()
  clara.service.handleEvent('chat', buildCallJoinEnvelope('boris', cid, at, {}), {
    arrival: 'live',
  })
  const caller = () => clara.service.viewFor('chat').caller?.did
  expect(caller()).toBe('boris')
  // Registered after the first heartbeat, so the list holds only what is announced once the
  // history has told who called.
  const announced: string[] = []
  clara.service.onIncoming(({ from }) => announced.push(from))
  const offer = buildCallOfferEnvelope('anna', cid, 'video', 'anna-phone')
  clara.service.handleEvent('chat', offer, { arrival: 'history' })
  expect(clara.service.viewFor('chat')).toMatchObject({ phase: 'ringing_in', media: 'video' })
  expect([caller(), announced]).toEqual(['anna', ['anna']])
  // If Anna has vanished, naming her would send the user into a call without her. After 14 s of
  // silence the name has to fall back to somebody who is still heard.
  if (isGone) room.cut(anna!)
  await room.pass(14_000)
  expect(caller()).toBe(name)
})

// The offer names Anna, and the heartbeat that follows comes from Boris. The two together must
// lead to one announcement, and to the name of the one who has called rather than of the one who
// was heard.
it('rings in the name of the caller if the history is here before the first heartbeat', async () => {
  const cid = await call()
  const clara = room.device('clara')
  const announced: string[] = []
  clara.service.onIncoming(({ from }) => announced.push(from))
  const offer = buildCallOfferEnvelope('anna', cid, 'audio', 'anna-phone')
  clara.service.handleEvent('chat', offer, { arrival: 'history', sentAt: Date.now() })
  const heartbeat = buildCallJoinEnvelope('boris', cid, Date.now(), {})
  clara.service.handleEvent('chat', heartbeat, { arrival: 'live' })
  expect(announced).toEqual(['anna'])
})

it.each(['anna', 'boris'])(
  'names nobody in a call that %s is already talking in, until the history tells who has called',
  async (first) => {
    const cid = await call()
    const clara = room.device('clara')
    const announced: unknown[] = []
    clara.service.onIncoming(({ from, isCallerUnknown }) =>
      announced.push(isCallerUnknown ? undefined : from),
    )
    const ringing = () => {
      const { phase, joinable, caller } = clara.service.viewFor('chat')
      return { phase, joinable, caller: caller?.did }
    }
    // Three seconds of talk tell that somebody has answered already. The sender may then be the
    // caller or the one who answered, so no name may be shown, not even if it happens to be Anna.
    const heartbeat = buildCallJoinEnvelope(first, cid, Date.now(), { secondsTalked: 3 })
    clara.service.handleEvent('chat', heartbeat, { arrival: 'live' })
    await room.pass(12_000)
    expect(ringing()).toEqual({ phase: 'ringing_in', joinable: false, caller: undefined })
    const offer = buildCallOfferEnvelope('anna', cid, 'audio', 'anna-phone')
    clara.service.handleEvent('chat', offer, { arrival: 'history', sentAt: Date.now() })
    expect(ringing()).toEqual({ phase: 'ringing_in', joinable: false, caller: 'anna' })
    // The call is announced twice on purpose, first without a name and then with it, so that the
    // screen can fill in the caller.
    expect(announced).toEqual([undefined, 'anna'])
  },
)

it('keeps ringing in the name of the caller if another member claims to have called', async () => {
  const clara = room.device('clara')
  const cid = await anna!.service.startCall('chat')
  await room.pass(100)
  const claim = buildCallOfferEnvelope('boris', cid!, 'audio', 'boris-phone')
  clara.service.handleEvent('chat', claim, { arrival: 'history', sentAt: Date.now() })
  expect(clara.service.viewFor('chat').caller?.did).toBe('anna')
})

it('shows a new call, and lets it be cancelled, while the microphone is being opened', async () => {
  anna!.promptMs = 5000
  const starting = anna!.service.call('chat')
  // Read before any time has passed, so the call has to be visible at once, while the prompt is
  // still open. `declineCall` then also cancels a call of one's own, and no event may have left
  // for it.
  expect(anna!.service.viewFor('chat')).toMatchObject({
    phase: 'answering',
    answering: { waitingFor: 'mic' },
    actions: { canHangUp: true },
  })
  anna!.service.declineCall('chat')
  expect(anna!.phase).toBe('idle')
  await room.pass(10_000)
  await starting
  expect([anna!.phase, allOff(), room.types()]).toEqual(['idle', true, []])
})

// Anna vanishes before Boris presses the button, so he enters a call in which nobody will ever
// connect to him. He has 18 s to give up and close the microphone.
it('soon gives up an answer to a caller who has vanished', async () => {
  await anna!.service.startCall('chat')
  await room.pass(100)
  room.cut(anna!)
  await boris!.service.acceptCall('chat')
  await room.pass(18_000)
  expect([boris!.phase, boris!.openMicrophones]).toEqual(['idle', 0])
})

// Clara still sees a call that is over, because its end has not reached her. Pressing the button
// then means to talk to these people, so an empty call has to turn into one that rings for them.
describe('calling just after a call has ended', () => {
  let clara: CallDevice
  let cid: string

  beforeEach(async () => {
    clara = room.device('clara')
    cid = await call()
    await room.pass(50_000)
    expect(clara.service.viewFor('chat')).toMatchObject({ cid, joinable: true })
  })

  const endCall = async () => {
    await anna!.service.leaveCall()
    await room.pass(100)
  }
  // Clara is offline just while Anna hangs up. She comes back without having heard of it, and her
  // press is aimed at the old call.
  const pressBeforeTheEndArrives = async () => {
    room.offline.add(clara)
    await endCall()
    room.offline.delete(clara)
    void clara.service.call('chat')
  }
  // Delivers to Clara alone the end that she has missed, so that each case can choose the moment.
  const sendEnd = () => {
    const end = buildCallEndEnvelope('boris', cid, 0, 50, [])
    clara.service.handleEvent('chat', end, { arrival: 'live' })
  }
  const offersBy = (device: CallDevice) => room.types(device).filter((type) => type === 'CO')

  it.each([
    ['while the microphone is being opened', 'promptMs', 1000],
    ['while the connection is being prepared', 'iceMs', 1000],
    ['after the entry', undefined, 1000],
    ['never', undefined, undefined],
  ] as const)('rings the others if the end arrives %s', async (_, wait, endsAfter) => {
    if (wait) clara[wait] = 3000
    await pressBeforeTheEndArrives()
    // In the last case the end never arrives. Clara has to find out by herself within 14 s that
    // nobody is in the call.
    await room.pass(endsAfter ?? 10_000)
    if (endsAfter) sendEnd()
    await room.pass(4000)
    expect([clara.phase, anna!.phase, boris!.phase]).toEqual([
      'ringing_out',
      'ringing_in',
      'ringing_in',
    ])
    expect(anna!.service.viewFor('chat')).toMatchObject({ joinable: false })
    // The microphone that was opened for the old call is kept for the new one, so the user is not
    // asked twice.
    expect(clara.microphones).toHaveLength(1)
    await room.pass(60_000)
    expect([clara.phase, offersBy(clara), allOff()]).toEqual(['idle', ['CO'], true])
  })

  it.each(['promptMs', 'iceMs', undefined] as const)(
    'calls nobody after hanging up (%s)',
    async (wait) => {
      if (wait) clara[wait] = 3000
      await pressBeforeTheEndArrives()
      await room.pass(1000)
      // Clara gives up first and the end arrives afterwards. It must not start the call to the
      // others that she no longer wants, so she sends no 'CO' at all.
      await clara.service.leaveCall()
      sendEnd()
      await room.pass(20_000)
      expect([clara.phase, offersBy(clara), allOff()]).toEqual(['idle', [], true])
    },
  )
})

it('rings for the next call though two have left the last one at the same moment', async () => {
  const clara = room.device('clara')
  // Where two calls meet, the smaller id attracts people. The ended call has the smallest one
  // here, so it would win against the next call if it still counted.
  nextCallId('0')
  const ended = await call()
  await room.pass(6000)
  await Promise.all([anna!.service.leaveCall(), boris!.service.leaveCall()])
  await room.pass(100)
  // Shortly after both have left together, Clara still shows the old call. This is the state in
  // which the next one has to ring for her.
  expect(clara.service.viewFor('chat').cid).toBe(ended)
  const next = await boris!.service.startCall('chat')
  await room.pass(100)
  expect([anna!, clara].map(({ service }) => service.viewFor('chat').cid)).toEqual([next, next])
})

it.each([
  ['before', 100],
  ['after', 1000],
])(
  'starts a new call though a late heartbeat of the last one arrives %s its end',
  async (_, ms) => {
    const clara = room.device('clara')
    const ended = await call()
    await clara.service.acceptCall('chat')
    await room.pass(3000)
    // Anna's logged events take 500 ms, so 100 ms lie before the end of the call is published and
    // 1000 ms after it.
    anna!.publishMs = 500
    await clara.service.leaveCall()
    await boris!.service.leaveCall()
    await room.pass(ms)
    // A heartbeat and a farewell of Clara arrive late, in this order. They must not revive the old
    // call, or the presses below would join it instead of starting a new one.
    for (const build of [
      () => buildCallJoinEnvelope('clara', ended, Date.now(), { device: 'clara-phone' }),
      () => buildCallLeaveEnvelope('clara', ended, 'clara-phone'),
    ])
      for (const { service } of [anna!, boris!])
        service.handleEvent('chat', build(), { arrival: 'live' })
    await room.pass(1000)
    expect(room.types(anna)).toContain('CE')
    for (const { service } of [anna!, boris!]) void service.call('chat')
    await room.pass(1000)
    expect([anna!.hears, boris!.hears]).toEqual([['boris'], ['anna']])
    expect(anna!.service.viewFor('chat').cid).not.toBe(ended)
  },
)

// Clara and her tablet have been told that she left, and Dora has never been in the call. All
// three have to see it end within 100 ms, though each of the two farewells names only one person.
it('is over at once for those who hear that the last two in it leave at the same moment', async () => {
  const tablet = room.device('clara', 'clara-tablet')
  const clara = room.device('clara')
  const dora = room.device('dora')
  await call()
  await clara.service.acceptCall('chat')
  await room.pass(10_000)
  await clara.service.leaveCall()
  await room.pass(6000)
  const others = [clara, tablet, dora]
  expect(others.map(({ phase }) => phase)).toEqual(others.map(() => 'ringing_in'))
  await Promise.all([anna!.service.leaveCall(), boris!.service.leaveCall()])
  await room.pass(100)
  expect(others.map(({ phase }) => phase)).toEqual(others.map(() => 'idle'))
})

describe('calling at the same time', () => {
  // Everybody presses the button before hearing of the others, so as many calls begin as there are
  // people. After 16 s one id must be left and everybody must hear all others. In the third case,
  // Anna's call begins only 5 s after the rest.
  it.each([
    ['two', 2, 0],
    ['three', 3, 0],
    ['three, one of them with a slow prompt', 3, 5000],
  ])('brings %s people into one call', async (_, count, promptMs) => {
    if (count > 2) room.device('clara')
    anna!.promptMs = promptMs
    for (const { service } of room.devices) void service.call('chat')
    await room.pass(16_000)
    const everybody = room.devices.map(({ did }) => did)
    for (const { did, hears } of room.devices)
      expect(hears).toEqual(everybody.filter((other) => other !== did))
    const ids = new Set(room.devices.map(({ service }) => service.viewFor('chat').cid))
    // One open microphone per device shows that those of the abandoned calls were closed.
    expect([ids.size, ...room.devices.map(({ openMicrophones }) => openMicrophones)]).toEqual([
      1,
      ...everybody.map(() => 1),
    ])
    // The calls that were given up must not look missed.
    for (const { type, event } of room.sent)
      if (type === 'CE') expect(event.ps).not.toEqual([event.S])
  })

  // No id is smaller, so people who are not talking yet move to a call with this one. The tests
  // use it to decide in advance which call attracts the others.
  const smallest = '0'.repeat(32)

  it('brings two pairs into one call who are talking before they hear of each other', async () => {
    const pairs = [[anna!, boris!] as const, [room.device('clara'), room.device('dora')] as const]
    for (const pair of pairs) {
      // Lets only the current pair hear anything. After both rounds two separate talks exist that
      // know nothing of each other, and each device hears one person.
      for (const device of room.devices)
        if (pair.includes(device)) room.offline.delete(device)
        else room.offline.add(device)
      await call(...pair)
    }
    room.offline.clear()
    expect(room.devices.map(({ hears }) => hears.length)).toEqual([1, 1, 1, 1])
    await room.pass(10_000)
    expect(room.devices.map(({ hears }) => hears.length)).toEqual([3, 3, 3, 3])

    // From then on, nobody can draw them out of it.
    const options = { device: 'x', secondsTalked: 1 }
    const heartbeat = buildCallJoinEnvelope('eve', smallest, Date.now(), options)
    // Eve's call has the smallest id and claims to have been answered. This must not move people
    // who are already together in a talk.
    for (const { service } of room.devices)
      service.handleEvent('chat', heartbeat, { arrival: 'live' })
    await room.pass(1000)
    expect(room.devices.map(({ hears }) => hears.length)).toEqual([3, 3, 3, 3])
  })

  it('follows the only other one in our call who moves to another one while we connect', async () => {
    const clara = room.device('clara')
    nextCallId('0')
    await clara.service.startCall('chat')
    // Nobody has heard of it yet.
    room.offline.add(anna!).add(boris!)
    // Clara's first events go out while the others are offline. Then the sides are swapped, so
    // that Boris's call starts without her knowing either.
    await room.pass(100)
    room.offline.clear()
    room.offline.add(clara)
    nextCallId('f')
    await boris!.service.startCall('chat')
    await room.pass(100)
    void anna!.service.acceptCall('chat')
    // The connection works already for Boris, but not yet for Anna, when both hear of the other call.
    await room.pass(10)
    room.offline.clear()
    // The mute makes Clara send something right now, so that Anna and Boris hear of her call at
    // the same moment.
    clara.service.setMuted(true)
    await room.pass(20)
    // Confirms the uneven state that the test is about: Boris already hears Anna, but she does not
    // hear him yet. Were they both connected, or neither, the test would examine another case.
    expect([anna!.hears, boris!.hears]).toEqual([[], ['anna']])
    await room.pass(1000)
    expect(anna!.service.viewFor('chat').cid).toBe(smallest)
    // A muted person is not in `hears`, so Clara has to be audible again before the people are
    // counted.
    clara.service.setMuted(false)
    await room.pass(100)
    expect(room.devices.map(({ hears }) => hears.length)).toEqual([2, 2, 2])
  })

  // An offer alone does not prove that anybody is in the call, so Anna starts her own. Only the
  // heartbeat shows that Boris is really there, and then the smaller id draws her over.
  it('moves to a call that was only announced when ours began', async () => {
    const offer = buildCallOfferEnvelope('boris', smallest, 'audio', 'tablet')
    anna!.service.handleEvent('chat', offer, { arrival: 'live', sentAt: Date.now() })
    await anna!.service.startCall('chat')
    const heartbeat = buildCallJoinEnvelope('boris', smallest, Date.now(), { device: 'tablet' })
    anna!.service.handleEvent('chat', heartbeat, { arrival: 'live' })
    await room.pass(100)
    expect(anna!.service.viewFor('chat').cid).toBe(smallest)
  })

  it('follows a caller who moves to another call while we answer', async () => {
    await boris!.service.startCall('chat')
    await room.pass(100)
    anna!.promptMs = 5000
    void anna!.service.acceptCall('chat')
    // Arrives while Anna's prompt is still open. Boris moves to the other call at once, and her
    // answer, aimed at his old one, has to lead to where he is now.
    const heartbeat = buildCallJoinEnvelope('clara', smallest, Date.now(), { device: 'tablet' })
    for (const { service } of room.devices)
      service.handleEvent('chat', heartbeat, { arrival: 'live' })
    await room.pass(6000)
    expect(anna!.service.viewFor('chat').cid).toBe(smallest)
    expect([anna!.hears, boris!.hears]).toEqual([['boris'], ['anna']])
  })

  // Clara's own call has the smallest id in one case and the greatest in the other. In both she
  // has to come to the people who are talking, so a talk counts for more than the order of the
  // ids.
  it.each(['0', 'f'] as const)('joins those who are already talking (id %s)', async (digit) => {
    const clara = room.device('clara')
    room.offline.add(clara)
    await call()
    room.offline.delete(clara)
    nextCallId(digit)
    await clara.service.startCall('chat')
    await room.pass(15_000)
    expect(room.devices.map(({ hears }) => hears.length)).toEqual([2, 2, 2])
  })

  it('keeps a listener and a muted microphone as they are', async () => {
    await boris!.service.startCall('chat', 'audio', { listenOnly: true })
    const event = buildCallJoinEnvelope('anna', '0'.repeat(32), Date.now(), { device: 'tablet' })
    boris!.service.handleEvent('chat', event, { arrival: 'live' })
    await room.pass(100)
    expect(boris!.service.viewFor('chat')).toMatchObject({ cid: '0'.repeat(32), listenOnly: true })
    // Moving to another call opens no microphone for somebody who only wanted to listen.
    expect(boris!.microphones).toEqual([])
  })
})

describe('a call that is cut off', () => {
  it.each([
    ['ends for whoever was offline when the other side hung up', 12_000, true, 'idle'],
    ['also ends for whoever was offline for almost too long', 30_000, true, 'idle'],
    ['goes on if the other side has come back since', 12_000, false, 'active'],
  ])('%s', async (_, cutFor, hasLeft, expected) => {
    const cid = await call()
    room.cut(anna!)
    await room.pass(cutFor)
    if (hasLeft) await boris!.service.leaveCall()
    await room.pass(100)
    room.offline.clear()
    // The same exit arrives in all three cases. In the last one Boris has not left, so he is heard
    // again afterwards, and what the history tells is out of date.
    const exit = buildCallExitEnvelope('boris', cid, 'boris-phone')
    anna!.service.handleEvent('chat', exit, { arrival: 'history' })
    await room.pass(14_000)
    expect(anna!.phase).toBe(expected)
  })

  // Leaves Boris, who was muted, without a line until he is trying to restore the call with his
  // microphone closed. Returns the id of the call that was cut off. Anna has vanished for him as
  // he has for her, and the line stays down until a test clears `room.offline`.
  const cutOff = async () => {
    const cid = await call()
    boris!.service.setMuted(true)
    await room.pass(1000)
    room.cut(boris!)
    await room.pass(40_000)
    expect([boris!.phase, boris!.openMicrophones]).toEqual(['reconnecting', 0])
    return cid
  }

  it('comes back by itself, with the microphones as they were', async () => {
    await cutOff()
    const opened = boris!.microphones.length
    await room.pass(30_000)
    // Redialling without a line does not open the microphone.
    expect(boris!.microphones).toHaveLength(opened)
    room.offline.clear()
    await room.pass(50_000)
    expect([anna!.phase, boris!.phase]).toEqual(['active', 'active'])
    // Anna hears nothing because Boris was muted before the cut, and restoring the call must not
    // unmute him.
    expect([anna!.hears, boris!.hears]).toEqual([[], ['anna']])
    await boris!.service.leaveCall()
    await room.pass(60_000)
    expect([anna!.phase, boris!.phase, allOff()]).toEqual(['idle', 'idle', true])
  })

  it.each([
    ['the other redials', () => boris!],
    ['we redial', () => anna!],
  ])('asks once for a refused microphone when %s, and then rings', async (_, refusing) => {
    await cutOff()
    const device = refusing()
    device.isRefusing = true
    const { requests } = device
    // Waits until Anna has noticed the loss, too. If the line came back earlier, it would not be a
    // redial that is tested.
    while (anna!.phase !== 'reconnecting') await room.pass(1000)
    room.offline.clear()
    await room.pass(40_000)
    // One refusal is enough to stop asking. The device then rings like that of anybody who is
    // called, so that the user can decide.
    expect([device.requests - requests, device.phase]).toEqual([1, 'ringing_in'])
  })

  it('stays ended if the user stops it while a redial opens the microphone', async () => {
    await cutOff()
    anna!.promptMs = 3000
    const { requests } = anna!
    // Goes on until a redial has asked for the microphone. The prompt takes 3 s and the loop looks
    // every 100 ms, so the user stops it while it is still open.
    while (anna!.requests === requests) await room.pass(100)
    anna!.service.stopReconnecting()
    await room.pass(10_000)
    expect([anna!.phase, anna!.openMicrophones]).toEqual(['idle', 0])
  })

  it('does not blame the path if nothing is heard of the other device', async () => {
    await call()
    room.cut(boris!)
    await room.pass(20_000)
    const [other] = anna!.service.viewFor('chat').participants.filter(({ isSelf }) => !isSelf)
    // The connection has failed, but Boris's events are missing as well, so he is simply gone. The
    // reason 'no_route' is for somebody who is heard of and still can't be reached.
    expect(other).toMatchObject({ state: 'failed', trouble: undefined })
  })

  it('goes on with a redial that comes before we have given up', async () => {
    await call()
    room.cut(boris!)
    await room.pass(17_000)
    expect(anna!.phase).toBe('active')
    // The greatest id can't attract anybody by its order. Anna has to move because it is Boris,
    // whom she has just lost, who waits in that call.
    const cid = 'f'.repeat(32)
    const redial = buildCallJoinEnvelope('boris', cid, Date.now(), { device: 'boris-phone' })
    anna!.service.handleEvent('chat', redial, { arrival: 'live' })
    await room.pass(100)
    expect(anna!.service.viewFor('chat')).toMatchObject({ phase: 'active', cid })
  })

  it('comes back while others talk in another chat', async () => {
    await call()
    room.cut(boris!)
    for (let waited = 0; waited < 200_000; waited += 5000) {
      if (waited === 100_000) room.offline.clear()
      // Keeps the services busy with a call of another chat every 5 s for 200 s. The line comes
      // back halfway, and these events must not disturb or end the restoring in 'chat'.
      const join = buildCallJoinEnvelope('eve', 'f'.repeat(32), 0, { device: 'x' })
      for (const { service } of room.devices)
        service.handleEvent('other', join, { arrival: 'live' })
      await room.pass(5000)
    }
    expect([anna!.phase, boris!.phase]).toEqual(['active', 'active'])
  })

  // Anna is in a second call when the time for the first one is up. The first has to end with a
  // summary under its own id, and the second must not be touched.
  it('is given up after ten minutes, even while the user talks in another chat', async () => {
    const cid = await cutOff()
    while (anna!.phase !== 'reconnecting') await room.pass(1000)
    const clara = room.device('clara')
    await anna!.service.startCall('other')
    await room.pass(100)
    await clara.service.acceptCall('other')
    await room.pass(100)
    expect(anna!.phase).toBe('reconnecting')
    await room.pass(600_000)
    expect([anna!.phase, anna!.service.phaseOf('other')]).toEqual(['idle', 'active'])
    const end = expect.objectContaining({ type: 'CE', event: expect.objectContaining({ cid }) })
    expect(room.sent).toContainEqual(end)
  })

  it.each([
    ['stops restoring it', 0, 'clara'],
    ['gives it up after ten minutes', 610_000, 'clara'],
    ['stops restoring it on one of two devices', 0, 'anna'],
  ])('is not declared over by whoever %s offline while others go on', async (_, wait, did) => {
    room.isOlder = true
    const third = room.device(did, 'tablet')
    await call()
    await third.service.acceptCall('chat')
    await room.pass(10_000)
    room.cut(anna!)
    await room.pass(40_000)
    expect(anna!.phase).toBe('reconnecting')
    // With no wait the user stops the restoring, otherwise it runs out after 610 s. Both happen
    // without a line, when Anna can't know that the others still talk.
    if (!wait) anna!.service.stopReconnecting()
    await room.pass(wait)
    expect(anna!.phase).toBe('idle')
    room.offline.clear()
    await room.pass(60_000)
    expect([boris!.phase, third.phase]).toEqual(['active', 'active'])
    expect(room.types()).not.toContain('CE')
    // Back online, Anna has to tell that she is out, but not that the call is over.
    expect(room.types(anna)).toContain('CX')
  })

  it.each([
    ['somebody who was in it', 'anna'],
    ['somebody who has joined it since', 'dan'],
  ])('is rejoined, and not declared over, by whoever first hears %s', async (_, first) => {
    const [clara, dan] = [room.device('clara'), room.device('dan')]
    const cid = await call()
    await clara.service.acceptCall('chat')
    await room.pass(1000)
    room.cut(clara)
    await room.pass(45_000)
    expect(clara.phase).toBe('reconnecting')
    await dan.service.acceptCall('chat')
    await room.pass(100)
    room.offline.clear()
    // The microphone's state is told at once, before the next heartbeats.
    room.devices.find(({ did }) => did === first)!.service.setMuted(true)
    await room.pass(10_000)
    // The id has to be the old one, since starting a new call would split the group.
    expect(clara.service.viewFor('chat')).toMatchObject({ phase: 'active', cid })
    expect(room.types()).not.toContain('CE')
  })

  it.each([
    ['at once', 'anna', 'boris'],
    ['after a while', 'boris', 'anna'],
  ])('is not declared over by whoever had left it if it is redialled %s', async (_, did, lost) => {
    const clara = room.device('clara')
    // Looks the devices up by name, because the two cases swap the roles of Anna and Boris.
    const [caller, other] = [did, lost].map((each) => room.devices.find((it) => it.did === each)!)
    const cid = await call(caller, other)
    await clara.service.acceptCall('chat')
    await room.pass(1000)
    room.closePage(other!)
    room.device(lost, `${lost}-phone`)
    await room.pass(15_000)
    await clara.service.leaveCall()
    // Clara, who has left, sees her old call fall silent while the one person left in it is
    // redialling. For 300 s she must not log its end.
    await room.pass(300_000)
    const ended = () => room.ends().filter((end) => end.cid === cid)
    expect(ended()).toEqual([])
    // Should the last one close the app as well, nobody else tells.
    room.closePage(caller!)
    await room.pass(80_000)
    expect(ended()).toMatchObject([{ S: 'clara' }])
  })

  // Of two devices, the one with the smaller DID makes the offer.
  it.each(['ada', 'clara'])('goes on with %s, who joins it before anybody redials', async (did) => {
    const newcomer = room.device(did)
    const cid = await call(boris, anna)
    room.closePage(anna!)
    // Waits until Boris has lost Anna, and a bit longer for the pause before he redials.
    while (boris!.phase !== 'reconnecting') await room.pass(1000)
    await room.pass(5000)
    // Keeps Boris busy opening the microphone for a redial while the newcomer enters.
    boris!.promptMs = 500
    await newcomer.service.acceptCall('chat')
    await room.pass(3000)
    expect([boris!.hears, newcomer.hears]).toEqual([[did], ['boris']])
    expect(room.types()).not.toContain('CE')
    await newcomer.service.leaveCall()
    await room.pass(20_000)
    expect([boris!.phase, newcomer.phase]).toEqual(['idle', 'idle'])
    // One end in all, under the id of the first call. The redial that was prepared must not appear
    // in the log.
    expect(room.ends().map((end) => end.cid)).toEqual([cid])
  })

  it('is redialled without telling those who were not in it before it is restored', async () => {
    const clara = room.device('clara')
    await call()
    room.closePage(boris!)
    const onRing = vi.fn()
    clara.service.onIncoming(onRing)
    while (anna!.phase === 'active') await room.pass(100)
    // Clara could join until Anna gave up the connection. Once the call is only being restored, it
    // is hidden from her, because nobody is in it whom she could talk to.
    expect(clara.phase).toBe('ringing_in')
    await room.pass(100)
    expect(clara.phase).toBe('idle')
    const tablet = room.device('boris', 'boris-tablet')
    while (tablet.phase !== 'ringing_in') await room.pass(1000)
    await room.pass(5000)
    expect(clara.phase).toBe('idle')
    await tablet.service.acceptCall('chat')
    await room.pass(100)
    expect(anna!.phase).toBe('active')
    expect(clara.service.viewFor('chat')).toMatchObject({ phase: 'ringing_in', joinable: true })
    // After Boris has come back the call is offered to her again, but it is no new call for which
    // it should ring.
    expect(onRing).not.toHaveBeenCalled()
  })

  it.each(['0', 'f'] as const)(
    'does not keep others from calling meanwhile (%s)',
    async (digit) => {
      const clara = room.device('clara')
      await call()
      room.closePage(boris!)
      while (anna!.phase !== 'ringing_out') await room.pass(1000)
      // Clara's own call gets an id that is either smaller or greater than that of the redial.
      // Whichever of the two wins, Anna and Clara have to find each other.
      nextCallId(digit)
      await clara.service.call('chat')
      await room.pass(6000)
      expect([anna!.hears, clara.hears]).toEqual([['clara'], ['anna']])
    },
  )

  it('is redialled without filling the log: only the offer and the end are kept until somebody answers', async () => {
    const cid = await call()
    room.closePage(boris!)
    while (anna!.phase !== 'reconnecting') await room.pass(1000)
    // Forgets the first call, so that only the events of the redials are left.
    room.sent.length = 0
    await room.pass(300_000)
    // Looks at four types only. Over 300 s of redialling, just two of them may occur, and the
    // others have to wait until somebody answers.
    const logged = () => room.types(anna).filter((type) => /CO|CN|CX|CE/.test(type))
    expect(new Set(logged())).toEqual(new Set(['CO', 'CE']))
    const tablet = room.device('boris', 'boris-tablet')
    while (tablet.phase !== 'ringing_in') await room.pass(1000)
    const view = () => anna!.service.viewFor('chat')
    // A redial is a call with an id of its own. `reconnect.cid` still names the one that was cut
    // off, and goes away when that has been restored.
    expect(view()).toMatchObject({ phase: 'ringing_out', reconnect: { cid } })
    await tablet.service.acceptCall('chat')
    await room.pass(100)
    expect(view().reconnect).toBeUndefined()
    await anna!.service.leaveCall()
    expect(logged().slice(-3)).toEqual(['CE', 'CN', 'CX'])
  })

  it('is redialled without a trace for others if the redial is given up for another call', async () => {
    const clara = room.device('clara')
    await call()
    room.cut(anna!)
    while (boris!.phase !== 'ringing_out') await room.pass(1000)
    const { cid } = boris!.service.viewFor('chat')
    // The smallest id makes sure that it is the redial that gives way and not Clara's call.
    nextCallId('0')
    await clara.service.startCall('chat')
    await room.pass(1000)
    const redial = room.sent.filter(({ type, event }) => event.cid === cid && /^C[OE]$/.test(type))
    expect(redial.map(({ type, event }) => [type, event.pd])).toEqual([
      ['CO', ['anna']],
      ['CE', ['anna']],
    ])
  })

  // Clara has hung up, Boris declines on his new page, and Dora's new page lets it ring. So Clara
  // must not be rung at all, Boris once, and Dora with several attempts.
  it('is redialled only to those who have neither hung up nor declined', async () => {
    const [clara, dora] = [room.device('clara'), room.device('dora')]
    await call()
    for (const { service } of [clara, dora]) await service.acceptCall('chat')
    await room.pass(1000)
    room.closePage(boris!)
    await clara.service.leaveCall()
    room.closePage(dora)
    const [phone, tablet] = [room.device('boris', 'boris-phone'), room.device('dora', 'dora-phone')]
    const rung = new Map([clara, phone, tablet].map((device) => [device, 0]))
    for (const device of rung.keys())
      device.service.onIncoming(({ chatId }) => {
        rung.set(device, rung.get(device)! + 1)
        if (device === phone) device.service.declineCall(chatId)
      })
    await room.pass(400_000)
    expect([rung.get(clara), rung.get(phone)]).toEqual([0, 1])
    expect(rung.get(tablet)).toBeGreaterThan(1)
    expect(anna!.phase).not.toBe('idle')
    // It rings anew once she opens the app again.
    room.closePage(tablet)
    const { service } = room.device('dora', 'dora-phone')
    service.onIncoming(({ chatId }) => service.declineCall(chatId))
    await room.pass(60_000)
    // Dora was the last one who could still come back. After her decline, too, nobody is left to
    // redial to, and the restoring ends.
    expect(anna!.phase).toBe('idle')
  })

  it.each([
    ['has come back and declined', false],
    ['has hung up while we were offline', true],
  ])('is not redialled to somebody who %s before it was cut off', async (_, isOffline) => {
    const clara = room.device('clara')
    const cid = await call()
    await clara.service.acceptCall('chat')
    await room.pass(1000)
    // Clara is out of the call in both cases before Boris vanishes. Once Anna learns it late from
    // the history, once she hears the decline from another device of Clara's. The redial must then
    // be meant for Boris alone.
    if (isOffline) {
      room.cut(anna!)
      await clara.service.leaveCall()
      await room.pass(1000)
      room.offline.clear()
      const exit = buildCallExitEnvelope('clara', cid, 'clara-phone')
      anna!.service.handleEvent('chat', exit, { arrival: 'history' })
    } else {
      room.closePage(clara)
      const { service } = room.device('clara', 'clara-tablet')
      await room.pass(15_000)
      expect(service.phaseOf('chat')).toBe('ringing_in')
      service.declineCall('chat')
    }
    room.closePage(boris!)
    await room.pass(60_000)
    // A redial has another id than the call that it restores, which is how it is found among the
    // sent events.
    const redial = room.sent.find(({ type, event }) => type === 'CO' && event.cid !== cid)
    expect(redial?.event.pd).toEqual(['boris'])
  })

  it('is redialled without ringing for longer than any other call', async () => {
    await call()
    room.closePage(boris!)
    while (anna!.phase === 'active') await room.pass(1000)
    await room.pass(30_000)
    const page = room.device('boris', 'boris-phone')
    let [rungFor, joinableFor] = [0, 0]
    // Counts second by second how long the page rings and how long it only offers the call.
    // Attempts follow one another during these 200 s, but together they may ring for less than 50
    // s.
    for (let waited = 0; waited < 200; waited++) {
      await room.pass(1000)
      const { phase, joinable } = page.service.viewFor('chat')
      if (phase === 'ringing_in' && joinable) joinableFor++
      else if (phase !== 'idle') rungFor++
    }
    expect(rungFor).toBeGreaterThan(30)
    expect(rungFor).toBeLessThan(50)
    // From then on, the user sees that the caller still waits, and can join them.
    expect(joinableFor).toBeGreaterThan(100)
    // Joins in the middle of an attempt. The press has to lead into the call that Anna is waiting
    // in, so the ids are compared.
    while (anna!.phase !== 'ringing_out') await room.pass(1000)
    await room.pass(1000)
    const { cid } = anna!.service.viewFor('chat')
    await page.service.call('chat')
    await room.pass(100)
    expect([page.hears, page.service.viewFor('chat').cid]).toEqual([['anna'], cid])
  })

  it.each([
    ['during an attempt', 'ringing_out'],
    ['between two attempts', 'reconnecting'],
  ])('is shown without a pause until the user stops restoring it %s', async (_, phase) => {
    const laptop = room.device('anna', 'anna-laptop')
    await call()
    room.closePage(boris!)
    const tablet = room.device('boris', 'boris-tablet')
    while (anna!.phase !== 'reconnecting') await room.pass(1000)
    while (!tablet.service.viewFor('chat').joinable) await room.pass(1000)
    // Collects the states of 150 s in a set. A single entry proves that neither screen flickers
    // when one attempt ends and the next begins.
    const seen = new Set<string>()
    for (let waited = 0; waited < 150; waited++) {
      await room.pass(1000)
      seen.add(`${tablet.phase}, ${laptop.phase}`)
    }
    expect([...seen]).toEqual(['ringing_in, elsewhere'])
    while (anna!.phase !== phase) await room.pass(1000)
    await room.pass(1000)
    anna!.service.stopReconnecting()
    await room.pass(100)
    // Both devices have to learn at once that the restoring has stopped, also between two
    // attempts, when no call is ringing that could be ended.
    expect([tablet.phase, laptop.phase]).toEqual(['idle', 'idle'])
  })

  it.each(['joins', 'declines'])('ends its redials if somebody %s between two', async (action) => {
    await call()
    room.closePage(boris!)
    const { service } = room.device('boris', 'boris-tablet')
    while (!service.viewFor('chat').joinable) await room.pass(1000)
    // Waits for the next attempt and then for its end, which leads into the pause between two.
    for (const phase of ['ringing_out', 'reconnecting'])
      while (anna!.phase !== phase) await room.pass(1000)
    if (action === 'joins') await service.call('chat')
    else service.declineCall('chat')
    await room.pass(20_000)
    expect([anna!.phase, anna!.hears]).toEqual(
      action === 'joins' ? ['active', ['boris']] : ['idle', []],
    )
  })

  it('calls nobody if the last one declines while the next attempt opens the microphone', async () => {
    const clara = room.device('clara')
    await call()
    room.closePage(boris!)
    const { service } = room.device('boris', 'boris-tablet')
    anna!.promptMs = 2000
    while (!service.viewFor('chat').joinable) await room.pass(1000)
    for (const phase of ['ringing_out', 'reconnecting'])
      while (anna!.phase !== phase) await room.pass(1000)
    // The last part of the preparation waits for the request for the microphone, so that the
    // decline falls into the prompt of 2 s. The attempt must then be dropped before it rings for
    // anybody, Clara included.
    const { requests } = anna!
    while (anna!.requests === requests) await room.pass(100)
    const onRing = vi.fn()
    clara.service.onIncoming(onRing)
    service.declineCall('chat')
    await room.pass(20_000)
    expect([anna!.phase, anna!.openMicrophones, onRing.mock.calls]).toEqual(['idle', 0, []])
  })

  // Boris has noticed the loss but has not redialled yet. The decline from Anna's tablet therefore
  // concerns the old call, and it has to prevent the first attempt.
  it('is not restored if the other one declines it before the first attempt', async () => {
    await call()
    room.closePage(anna!)
    const { service } = room.device('anna', 'anna-tablet')
    while (boris!.phase !== 'reconnecting') await room.pass(500)
    expect(service.phaseOf('chat')).toBe('ringing_in')
    const onRing = vi.fn()
    service.onIncoming(onRing)
    service.declineCall('chat')
    await room.pass(60_000)
    expect([boris!.phase, onRing.mock.calls]).toEqual(['idle', []])
  })

  it.each([
    ['comes back for somebody who joins just as an attempt to restore it ends', false],
    ['rings for nobody if the user stops restoring it just as somebody joins', true],
  ])('%s', async (_, stops) => {
    const clara = room.device('clara')
    await call()
    room.closePage(boris!)
    const tablet = room.device('boris', 'boris-tablet')
    tablet.promptMs = 2000
    while (anna!.phase !== 'ringing_out') await room.pass(100)
    // Takes the attempt close to its end. Boris's tablet then needs 2 s for its prompt, so that it
    // enters about when the attempt is given up.
    await room.pass(45_000)
    const onRing = vi.fn()
    clara.service.onIncoming(onRing)
    void tablet.service.acceptCall('chat')
    if (stops) anna!.service.stopReconnecting()
    while (anna!.phase === 'ringing_out') await room.pass(100)
    await room.pass(7000)
    // If the user keeps restoring, the two have to meet in spite of the bad moment. If the user
    // stops, Boris's late entry must not turn into a new call that rings for Clara.
    expect([anna!.hears, tablet.hears]).toEqual(stops ? [[], []] : [['boris'], ['anna']])
    if (stops) expect([tablet.phase, onRing.mock.calls]).toEqual(['idle', []])
  })

  it.each([8000, 17_000])(
    'is not restored if the other one declines it on another device after %i ms, before we notice',
    async (ms) => {
      await call()
      room.closePage(boris!)
      const { service } = room.device('boris', 'boris-tablet')
      await room.pass(ms)
      // Anna's side still looks normal, as the failure of the connection was not noticed yet. The
      // decline has to be remembered for the moment when it is.
      expect([anna!.phase, service.phaseOf('chat')]).toEqual(['active', 'ringing_in'])
      service.declineCall('chat')
      await room.pass(60_000)
      expect([anna!.phase, service.phaseOf('chat')]).toEqual(['idle', 'idle'])
    },
  )

  // The tablet was not in the call, but its user was. It offers the redial without making a sound,
  // and can answer it.
  it('is redialled without ringing on another device of somebody who was in it', async () => {
    const tablet = room.device('boris', 'boris-tablet')
    const onRing = vi.fn()
    await call()
    await room.pass(10_000)
    room.closePage(boris!)
    tablet.service.onIncoming(onRing)
    while (anna!.phase !== 'ringing_out') await room.pass(1000)
    await room.pass(6000)
    expect(tablet.service.viewFor('chat')).toMatchObject({ phase: 'ringing_in', joinable: true })
    expect(onRing).not.toHaveBeenCalled()
    await tablet.service.acceptCall('chat')
    await room.pass(100)
    expect(tablet.hears).toEqual(['anna'])
  })

  it.each([
    ['device', 'anna-laptop'],
    ['tab', 'anna-phone'],
  ])('is restored from another %s once the user goes on there', async (_, device) => {
    const clara = room.device('clara')
    const other = room.device('anna', device)
    const onRing = vi.fn()
    clara.service.onIncoming(onRing)
    await call()
    // Forgets the ringing of the first call, which was meant for Clara as well. Only what the
    // redials cause counts from here on.
    onRing.mockClear()
    room.closePage(boris!)
    while (anna!.phase !== 'ringing_out') await room.pass(1000)
    await room.pass(6000)
    await other.service.acceptCall('chat')
    // The second device has to go through a whole pause and a new attempt of its own, which shows
    // that it has taken over the restoring. The first one stays out of it with its microphone
    // closed.
    for (const phase of ['reconnecting', 'ringing_out'])
      while (other.phase !== phase) await room.pass(1000)
    await room.pass(1000)
    expect([anna!.phase, anna!.openMicrophones, onRing.mock.calls]).toEqual(['elsewhere', 0, []])
    const tablet = room.device('boris', 'boris-tablet')
    await room.pass(6000)
    await tablet.service.acceptCall('chat')
    await room.pass(100)
    expect([anna!.hears, other.hears]).toEqual([[], ['boris']])
  })

  it.each([
    ['device', 'anna-laptop'],
    ['tab', 'anna-phone'],
  ])(
    'is not redialled from another %s if it is restored while the microphone is being opened there',
    async (_, device) => {
      const other = room.device('anna', device)
      await call()
      room.closePage(boris!)
      while (anna!.phase !== 'ringing_out') await room.pass(1000)
      const tablet = room.device('boris', 'boris-tablet')
      await room.pass(6000)
      // The prompt takes 8 s, and Boris comes back during it. When it is done, the call is
      // restored already, so the device has to enter it and not redial.
      other.promptMs = 8000
      const entering = other.service.acceptCall('chat')
      await tablet.service.acceptCall('chat')
      await room.pass(9000)
      await entering
      // One offer belongs to the first call and one to the redial. A third would come from the
      // second device.
      expect(room.types().filter((type) => type === 'CO')).toHaveLength(2)
      expect([other.phase, tablet.phase]).toEqual(['active', 'active'])
      expect(other.hears).toContain('boris')
    },
  )

  it.each([
    ['device', 'anna-laptop'],
    ['tab', 'anna-phone'],
  ])('is not redialled from another %s to somebody who has declined', async (_, device) => {
    const clara = room.device('clara')
    const other = room.device('anna', device)
    await call()
    await clara.service.acceptCall('chat')
    await room.pass(1000)
    room.closePage(boris!)
    room.closePage(clara)
    while (anna!.phase !== 'ringing_out') await room.pass(1000)
    const tablet = room.device('clara', 'clara-tablet')
    await room.pass(6000)
    // Clara declines to the device that restores the call at this time. The one that takes over
    // afterwards has to know of it, too, and must ring only for Boris.
    tablet.service.declineCall('chat')
    await room.pass(6000)
    await other.service.acceptCall('chat')
    await room.pass(1000)
    expect([other.phase, tablet.phase]).toEqual(['ringing_out', 'idle'])
  })

  // With Boris out of the room, the call is between two devices of one person. After the line has
  // returned, one of them has to ring for the other, though usually an own call does not ring.
  it('is redialled between two devices of one user too', async () => {
    room.devices.splice(room.devices.indexOf(boris!), 1)
    const tablet = room.device('anna', 'anna-tablet')
    await call(anna!, tablet)
    room.cut(tablet)
    await room.pass(50_000)
    room.offline.clear()
    await room.pass(60_000)
    expect([anna!.phase, tablet.phase]).toContain('ringing_in')
  })

  // Boris is still seated when the call is cut off in the second case, and loses his seat while
  // Anna tries to reach him. In both cases nobody is left whom she could call.
  it.each([
    ['during the call', 0],
    ['while the call is redialled', 45_000],
  ])('is not redialled to somebody who was removed from the chat %s', async (_, removedAfter) => {
    await call()
    if (removedAfter) room.cut(boris!)
    await room.pass(removedAfter)
    expect(anna!.phase).not.toBe('idle')
    room.removed.add('boris')
    await room.pass(50_000)
    expect([anna!.phase, allOff()]).toEqual(['idle', true])
  })

  it.each([
    ['the user stops it', () => anna!.service.stopReconnecting()],
    [
      'the other’s hang-up arrives with the history',
      (cid: string) =>
        anna!.service.handleEvent('chat', buildCallEndEnvelope('boris', cid, 0, 1, []), {
          arrival: 'history',
        }),
    ],
  ])('stays ended once %s', async (_, act) => {
    const cid = await cutOff()
    act(cid)
    await room.pass(60_000)
    expect([anna!.phase, anna!.openMicrophones]).toEqual(['idle', 0])
  })

  // The old page still wants to restore the call when its line returns, but the user has talked to
  // Boris from another page since. The old page must take that as the continuation. After the
  // hang-up there, it must not start to redial either.
  it.each(['anna-phone', 'anna-tablet'])(
    'stays ended once the user has talked to the others from a new page of %s',
    async (device) => {
      await call()
      room.cut(anna!)
      while (anna!.phase !== 'reconnecting') await room.pass(1000)
      const page = room.device('anna', device)
      await page.service.call('chat')
      await room.pass(1000)
      expect(page.hears).toEqual(['boris'])
      room.offline.clear()
      await room.pass(10_000)
      expect(anna!.phase).toBe('elsewhere')
      await page.service.leaveCall()
      await room.pass(60_000)
      expect([anna!.phase, boris!.phase, allOff()]).toEqual(['idle', 'idle', true])
    },
  )

  // The user has left some other call on another device. If that was after the cut, they have
  // moved on and the restoring ends. An exit from ten minutes earlier says nothing about this
  // call, so the redialling continues.
  it.each([
    ['a later call', 1000, 'idle'],
    ['an earlier call', -600_000, 'ringing_out'],
  ])('handles the exit of the user’s other device from %s', async (_, offsetMs, phase) => {
    await call()
    room.closePage(boris!)
    while (anna!.phase !== 'reconnecting') await room.pass(1000)
    const cid = randomUuid().replaceAll('-', '')
    const exit = buildCallExitEnvelope('anna', cid, 'anna-tablet')
    anna!.service.handleEvent('chat', exit, { arrival: 'history', sentAt: Date.now() + offsetMs })
    await room.pass(30_000)
    expect(anna!.phase).toBe(phase)
  })

  it('is redialled only once the history could tell that the other has hung up', async () => {
    const cid = await cutOff()
    anna!.service.stopReconnecting()
    await room.pass(28_000)
    room.offline.clear()
    // Boris has been online for 4 s when the history delivers the end. He must not have redialled
    // by then, or Anna would be called although she has stopped.
    await room.pass(4000)
    const end = buildCallEndEnvelope('anna', cid, 0, 1, [])
    boris!.service.handleEvent('chat', end, { arrival: 'history' })
    await room.pass(30_000)
    expect([boris!.phase, room.types(boris)]).toEqual(['idle', expect.not.arrayContaining(['CO'])])
  })

  // The decline names a call that still runs, and comes from the device that was in it. It can
  // only mean that the new page does not want to return, so Anna need not wait for the connection
  // to fail.
  it('ends at once if the other reloads the page and declines to come back', async () => {
    const cid = await call()
    const decline = buildCallDeclineEnvelope('boris', cid, 'declined', 'boris-phone')
    anna!.service.handleEvent('chat', decline, { arrival: 'live' })
    await room.pass(100)
    expect(anna!.phase).toBe('idle')
  })

  it('stays ended once the other declines a redial', async () => {
    await cutOff()
    // Boris stops his own attempts, so that only Anna redials.
    boris!.service.stopReconnecting()
    await room.pass(100)
    room.offline.clear()
    for (let waited = 0; waited < 60 && boris!.phase !== 'ringing_in'; waited++)
      await room.pass(1000)
    expect(boris!.phase).toBe('ringing_in')
    const { cid } = boris!.service.viewFor('chat')
    boris!.service.declineCall('chat')
    await room.pass(60_000)
    expect([anna!.phase, boris!.phase]).toEqual(['idle', 'idle'])
    // Nothing of it is news for the other members.
    const logged = room.sent.filter(({ type, event }) => event.cid === cid && /CO|CR|CE/.test(type))
    expect(logged.map(({ type, event }) => [type, event.pd])).toEqual([
      ['CO', ['boris']],
      ['CR', ['anna']],
      ['CE', ['boris']],
    ])
  })
})

describe('several tabs and devices', () => {
  // The tab shares the device id with Boris's first page, and the tablet has one of its own. Both
  // have to fall silent when he answers, though they learn of it in different ways.
  it('quiets all when one answers, and moves the call to another tab', async () => {
    const tab = room.device('boris', 'boris-phone')
    const tablet = room.device('boris', 'boris-tablet')
    await anna!.service.startCall('chat')
    await room.pass(100)
    expect([boris, tab, tablet].map((each) => each!.phase)).toEqual(Array(3).fill('ringing_in'))
    await boris!.service.acceptCall('chat')
    await room.pass(100)
    expect([tab.phase, tablet.phase]).toEqual(['elsewhere', 'elsewhere'])

    await room.pass(10_000)
    boris!.service.setMuted(true)
    await tab.service.acceptCall('chat')
    // The new tab takes over the mute of the old one. Otherwise moving the call would open the
    // microphone without the user's wish.
    expect(tab.service.viewFor('chat').muted).toBe(true)
    tab.service.setMuted(false)
    await room.pass(10_000)
    expect([tab.hears, anna!.hears, boris!.phase]).toEqual([['anna'], ['boris'], 'elsewhere'])
    expect([boris!.openMicrophones, tab.openMicrophones]).toEqual([0, 1])
    await anna!.service.leaveCall()
    await room.pass(100)
    expect(room.devices.map(({ phase }) => phase)).toEqual(Array(4).fill('idle'))
  })

  // One newcomer sorts before Boris and the other after him, which decides who of two devices
  // makes the offer. Both have to reach the new tab although they have known the old one for only
  // a second.
  it.each(['anna', 'zoe'])(
    'moves a call to another tab just after %s has joined it',
    async (did) => {
      room.isOlder = true
      const tab = room.device('boris', 'boris-phone')
      const newcomer = room.device(did, 'tablet')
      await call()
      await room.pass(10_000)
      await newcomer.service.acceptCall('chat')
      await room.pass(1000)
      await tab.service.acceptCall('chat')
      await room.pass(1000)
      expect([newcomer.hears, tab.hears].map((heard) => heard.length)).toEqual([2, 2])
    },
  )

  it.each(['boris-phone', 'boris-tablet'])(
    'shows the page on %s who is still in the call that the user is in elsewhere',
    async (device) => {
      const [clara, dora] = [room.device('clara'), room.device('dora')]
      const page = room.device('boris', device)
      await call()
      for (const guest of [clara, dora]) await guest.service.acceptCall('chat')
      await room.pass(10_000)
      // Sorted, because the order of the names is not part of what is tested. Dora says that she
      // leaves and is gone within 100 ms, while Clara vanishes and is dropped only after a while.
      const heard = computed(() => page.service.viewFor('chat').heard?.toSorted())
      expect([page.phase, heard.value]).toEqual(['elsewhere', ['anna', 'boris', 'clara', 'dora']])
      await dora.service.leaveCall()
      await room.pass(100)
      expect(heard.value).toEqual(['anna', 'boris', 'clara'])
      room.cut(clara)
      await room.pass(10_000)
      expect(heard.value).toEqual(['anna', 'boris'])
    },
  )

  it.each([
    ['joins the others', false, 'active'],
    ['leaves it to the others if the user hangs up again at once', true, 'ringing_in'],
  ])('%s if the caller hangs up as the user answers', async (_, isLeaving, phase) => {
    const [clara, dora] = [room.device('clara'), room.device('dora')]
    await call()
    await clara.service.acceptCall('chat')
    await room.pass(1000)
    // Dora's answer and the hang-up of the caller cross. She has to connect to the two people who
    // remain, although the one who has called her is gone.
    await Promise.all([dora.service.acceptCall('chat'), anna!.service.leaveCall()])
    await room.pass(30)
    if (isLeaving) await dora.service.leaveCall()
    await room.pass(15_000)
    expect([boris!, clara, dora].map((each) => each.phase)).toEqual(['active', 'active', phase])
    expect(room.types()).not.toContain('CE')
  })

  it('stops ringing for everybody else at once if a call was short', async () => {
    const clara = room.device('clara')
    await anna!.service.startCall('chat')
    await room.pass(3000)
    await boris!.service.acceptCall('chat')
    await room.pass(3000)
    expect(clara.phase).toBe('ringing_in')
    await anna!.service.leaveCall()
    await room.pass(200)
    expect(room.devices.map(({ phase }) => phase)).toEqual(['idle', 'idle', 'idle'])
  })

  // The answer and the hang-up are 30 or 15 ms apart, so each side acts before hearing of the
  // other. Every 10 ms for 3 s, Clara's view is checked: while the call rings, it may show no name
  // but Anna's.
  it.each([
    ['just before', 30, 0],
    ['just after', 0, 15],
  ])(
    'does not ring in the name of somebody who answers %s the caller hangs up',
    async (_, hangUpMs, answerMs) => {
      const clara = room.device('clara')
      const onIncoming = vi.fn()
      clara.service.onIncoming(onIncoming)
      await anna!.service.startCall('chat')
      await room.pass(3000)
      setTimeout(() => void boris!.service.acceptCall('chat'), answerMs)
      setTimeout(() => void anna!.service.leaveCall(), hangUpMs)
      for (let tick = 0; tick < 300; tick++) {
        await room.pass(10)
        const { phase, joinable, caller } = clara.service.viewFor('chat')
        if (phase === 'ringing_in' && !joinable) expect(caller?.did).toBe('anna')
      }
      expect([onIncoming.mock.calls.length, allOff()]).toEqual([1, true])
    },
  )

  it.each([
    ['just before', 30, 0, Infinity],
    ['just after', 0, 15, Infinity],
    ['and hangs up just after', 0, 15, 500],
  ])(
    'is soon over for everybody, and logged once, if somebody answers %s the caller hangs up',
    async (_, hangUpMs, answerMs, leaveMs) => {
      room.device('clara')
      await anna!.service.startCall('chat')
      await room.pass(3000)
      setTimeout(() => void boris!.service.acceptCall('chat'), answerMs)
      setTimeout(() => void anna!.service.leaveCall(), hangUpMs)
      // `setTimeout` does not take Infinity for never, but fires almost at once, so the timer is
      // set only for a finite delay.
      if (leaveMs < Infinity) setTimeout(() => void boris!.service.leaveCall(), leaveMs)
      await room.pass(1000)
      expect(room.devices.map(({ phase }) => phase)).toEqual(['idle', 'idle', 'idle'])
      await room.pass(30_000)
      // Anna and Boris both may see themselves as the last one in the call. Still only one summary
      // may be logged, even after another 30 s.
      expect(room.types().filter((type) => type === 'CE')).toHaveLength(1)
    },
  )

  it('brings two together who answer at the moment when the caller hangs up', async () => {
    const clara = room.device('clara')
    await anna!.service.startCall('chat')
    await room.pass(3000)
    // Clara's microphone opens after 300 ms, when Anna has been gone for long. Boris has to wait
    // for her, and must not take the empty call for ended.
    clara.promptMs = 300
    for (const { service } of [boris!, clara]) void service.acceptCall('chat')
    await room.pass(30)
    await anna!.service.leaveCall()
    await room.pass(1000)
    expect([boris!.hears, clara.hears]).toEqual([['clara'], ['boris']])
  })

  it('does not offer to join a call whose caller fell silent while it rang', async () => {
    await anna!.service.startCall('chat')
    await room.pass(5000)
    room.cut(anna!)
    // Collects the states of a whole minute. The call may ring and then be gone, but at no time
    // may it be offered as one that can be joined, since nobody is in it.
    const phases = new Set<string>()
    for (let second = 0; second < 60; second++) {
      await room.pass(1000)
      phases.add(`${boris!.phase} ${boris!.service.viewFor('chat').joinable}`)
    }
    expect([...phases]).toEqual(['ringing_in false', 'idle undefined'])
  })

  it('stops ringing for everybody else once all who were in the call have closed the app', async () => {
    const clara = room.device('clara')
    await call()
    await room.pass(5000)
    for (const device of [anna!, boris!]) room.closePage(device)
    await room.pass(18_000)
    expect(clara.phase).toBe('idle')
  })

  it('soon stops ringing for everybody else if both hang up a short call at the same moment', async () => {
    const clara = room.device('clara')
    await call()
    await room.pass(3000)
    await Promise.all([anna!.service.leaveCall(), boris!.service.leaveCall()])
    await room.pass(100)
    // Shows that the end is not certain at once when both leave a short call together. The test
    // then allows 4 s for it.
    expect(clara.phase).toBe('ringing_in')
    await room.pass(4000)
    expect(clara.phase).toBe('idle')
  })

  it.each(['the caller', 'whoever answered'])(
    'soon stops ringing for everybody else if %s hangs up without a line, after the other',
    async (who) => {
      const clara = room.device('clara')
      await call()
      await room.pass(3000)
      const [first, last] = who === 'the caller' ? [boris!, anna!] : [anna!, boris!]
      // The farewell of the last one does not get out, so Clara keeps ringing after it. She has to
      // conclude from the silence that nobody is left, within 10 s.
      room.offline.add(last)
      await first.service.leaveCall()
      await room.pass(1000)
      await last.service.leaveCall()
      expect(clara.phase).toBe('ringing_in')
      await room.pass(10_000)
      expect(clara.phase).toBe('idle')
    },
  )

  it('gives up a call that both others had left when the user answered', async () => {
    const clara = room.device('clara')
    await call()
    await room.pass(3000)
    await Promise.all([anna!.service.leaveCall(), boris!.service.leaveCall()])
    await room.pass(1000)
    await clara.service.acceptCall('chat')
    // Clara's page does not know yet that the call is empty, so she enters it at first. Nobody
    // answers her there, and she must not stay in it alone.
    expect(clara.phase).toBe('active')
    await room.pass(10_000)
    expect(room.devices.map(({ phase }) => phase)).toEqual(['idle', 'idle', 'idle'])
  })

  it('ends the call in a tab without a connection if another tab hears that the others hang up', async () => {
    await call()
    room.device('boris', 'boris-phone')
    // Only the first page of Boris has lost its line. The other tab still receives the hang-up and
    // has to pass it on.
    room.cut(boris!)
    await room.pass(12_000)
    await anna!.service.leaveCall()
    await room.pass(10_000)
    expect([boris!.phase, allOff()]).toEqual(['idle', true])
  })

  it('starts one call if the user presses the button in two tabs at once', async () => {
    const tab = room.device('anna', 'anna-phone')
    for (const each of [anna!, tab]) each.promptMs = 500
    await Promise.all(
      [anna!, tab].map(({ service }) => Promise.all([service.call('chat'), room.pass(1000)])),
    )
    expect(room.types().filter((type) => type === 'CO')).toHaveLength(1)
    // One of the tabs has to give way to the other, and a single offer was sent, so the others are
    // not called twice.
    expect([anna!.phase, tab.phase]).toEqual(['elsewhere', 'ringing_out'])
  })

  it('still rings after it was taken to another tab, and for no longer than before', async () => {
    const tab = room.device('anna', 'anna-phone')
    const onUnanswered = vi.fn()
    tab.service.onUnanswered(onUnanswered)
    await anna!.service.startCall('chat')
    await room.pass(20_000)
    await tab.service.acceptCall('chat')
    await room.pass(100)
    expect([anna!.phase, tab.phase, boris!.phase]).toEqual([
      'elsewhere',
      'ringing_out',
      'ringing_in',
    ])
    // 20 s in the first tab and 28 s in the second make 48 s. Moving the call must not begin the
    // time for ringing anew, and the tab that holds it at the end reports once that nobody
    // answered.
    await room.pass(28_000)
    expect([anna!.phase, tab.phase, boris!.phase]).toEqual(['idle', 'idle', 'idle'])
    expect(onUnanswered).toHaveBeenCalledTimes(1)
  })

  // One person can't talk in two chats at once, not even in two tabs. Answering in the second tab
  // has to close the microphone of the first.
  it('ends when the user answers a call of another chat in another tab', async () => {
    const tab = room.device('boris', 'boris-phone')
    const clara = room.device('clara')
    await call()
    await clara.service.startCall('other')
    await room.pass(100)
    expect(tab.service.overview()).toMatchObject({ active: null, inOtherTab: { chatId: 'chat' } })
    await tab.service.acceptCall('other')
    await room.pass(100)
    expect([boris!.openMicrophones, tab.openMicrophones]).toEqual([0, 1])
    expect(tab.service.phaseOf('other')).toBe('active')
  })

  it('shows at once in a new tab that the user is in the call', async () => {
    await call()
    const tab = room.device('boris', 'boris-phone')
    tab.service.queryCall('chat')
    // No time passes after the query, so the state has to come from the user's other tab and not
    // over the network.
    expect(tab.phase).toBe('elsewhere')
  })

  it('does not ring when the user joins their own call from another device', async () => {
    await call()
    const tablet = room.device('boris', 'boris-tablet')
    await room.pass(6000)
    await tablet.service.acceptCall('chat')
    expect(tablet.phase).toBe('active')
  })

  it.each([
    ['two', []],
    ['three', ['clara']],
  ])('moves a call of %s to another device of the user and back', async (_, more) => {
    const [tab, laptop] = [1, 2].map(() => room.device('boris', 'boris-laptop'))
    const guests = more.map((did) => room.device(did))
    const cid = await call()
    for (const { service } of guests) await service.acceptCall('chat')
    await room.pass(10_000)
    const phasesInTab = new Set<string>()
    // Records the phases of a tab that takes no part. It has to stay 'elsewhere' through all three
    // moves, without showing for a moment that the call has ended or rings.
    tab!.service.onStateChanged(() => phasesInTab.add(tab!.phase))
    let from = boris!
    // There, back and there again, because returning to a device that has left the call before is
    // a case of its own. Each move starts muted and has to arrive muted.
    for (const to of [laptop!, boris!, laptop!]) {
      from.service.setMuted(true)
      await room.pass(100)
      await to.service.acceptCall('chat')
      await room.pass(100)
      expect(to.service.viewFor('chat')).toMatchObject({ cid, phase: 'active', muted: true })
      to.service.setMuted(false)
      await room.pass(100)
      expect([from.phase, from.openMicrophones, to.hears]).toEqual([
        'elsewhere',
        0,
        ['anna', ...more],
      ])
      // The other people must see one Boris throughout, and not a second one while the call
      // changes hands.
      for (const each of [anna!, ...guests])
        expect(each.service.viewFor('chat').participants).toHaveLength(2 + more.length)
      from = to
    }
    expect(phasesInTab).toEqual(new Set(['elsewhere']))
    // The talk has lasted 0.1 + 10 + 3 × 0.3 = 11 s so far, so with these 49 s it makes 60. The
    // length has to include the time on all of the devices.
    await room.pass(49_000)
    for (const { service } of [laptop!, anna!]) {
      await service.leaveCall()
      await room.pass(100)
    }
    await room.pass(15_000)
    const ends = room.ends().map(({ dur }) => dur)
    expect(ends).toEqual([60])
    expect(room.devices.map(({ phase }) => phase)).toEqual(room.devices.map(() => 'idle'))
  })

  it('moves a call to another device of the user only once that one is heard', async () => {
    const laptop = room.device('boris', 'boris-laptop')
    await call()
    await room.pass(6000)
    // The laptop can't connect to anybody now. The old device must keep the call and its sound
    // until the new one is really heard, or the user would lose both.
    room.isPathless = true
    await laptop.service.acceptCall('chat')
    await room.pass(6000)
    expect([boris!.phase, boris!.hears]).toEqual(['active', ['anna']])
  })

  // The old device learns only on its return that the user has gone on elsewhere. Its own idea of
  // the call is different in the three cases, but in each it has to yield without logging an end.
  it.each([
    ['is still connected to the others', 10_000, false],
    ['has lost the call', 40_000, true],
    ['has given up restoring it', 700_000, true],
  ])('leaves a call that was moved while this device was offline and %s', async (_, ms, isCut) => {
    const laptop = room.device('boris', 'boris-laptop')
    await call()
    await room.pass(6000)
    if (isCut) room.cut(boris!)
    else room.offline.add(boris!)
    await laptop.service.acceptCall('chat')
    await room.pass(ms)
    room.offline.clear()
    await room.pass(20_000)
    expect([boris!.phase, boris!.openMicrophones]).toEqual(['elsewhere', 0])
    expect([laptop.hears, anna!.hears]).toEqual([['anna'], ['boris']])
    expect(room.types()).not.toContain('CE')
  })

  it.each(['for the first time', 'again'])(
    'stays on the device that joins a call %s while the other one is offline',
    async (order) => {
      const [laptop, clara] = [room.device('boris', 'boris-laptop'), room.device('clara')]
      await call(anna, clara)
      // In the second case Boris's first device was in the call before. Its later entry has to
      // count as the newer one, although the laptop still takes itself for the current device when
      // its line returns.
      for (const device of order === 'again' ? [boris!, laptop] : [laptop]) {
        await device.service.acceptCall('chat')
        await room.pass(6000)
      }
      room.offline.add(laptop)
      await room.pass(30_000)
      await boris!.service.acceptCall('chat')
      await room.pass(3000)
      room.offline.clear()
      await room.pass(10_000)
      expect([boris!.phase, laptop.phase]).toEqual(['active', 'elsewhere'])
    },
  )

  // Only a second lies between the move and the cut. Anna must already take the laptop for a full
  // member of the call and try to restore it.
  it('restores a call that is cut off just after it was moved to another device', async () => {
    const laptop = room.device('boris', 'boris-laptop')
    await call()
    await room.pass(6000)
    await laptop.service.acceptCall('chat')
    await room.pass(1000)
    room.cut(laptop)
    await room.pass(45_000)
    expect(anna!.service.viewFor('chat').reconnect).toBeDefined()
  })

  // The laptop may take over while Boris waits for an answer and while he talks. Once Anna has
  // vanished, there is nobody to go on with, so the offer disappears before the call is declared
  // lost, and returns together with her.
  it('does not offer to continue a call on another device while the others have vanished from it', async () => {
    const laptop = room.device('boris', 'boris-laptop')
    const isOffered = () => laptop.service.viewFor('chat').actions.canAnswer
    await boris!.service.startCall('chat')
    await room.pass(10_000)
    expect(isOffered()).toBe(true)
    await anna!.service.acceptCall('chat')
    await room.pass(10_000)
    expect(isOffered()).toBe(true)
    room.cut(anna!)
    await room.pass(20_000)
    expect([boris!.phase, laptop.phase, isOffered()]).toEqual(['active', 'elsewhere', false])
    await room.pass(22_000)
    expect([boris!.phase, laptop.phase, isOffered()]).toEqual(['reconnecting', 'elsewhere', false])
    room.offline.clear()
    await room.pass(40_000)
    expect([boris!.hears, laptop.phase, isOffered()]).toEqual([['anna'], 'elsewhere', true])
  })

  it('calls back only those who vanished just before the call was moved to another device', async () => {
    const laptop = room.device('boris', 'boris-laptop')
    room.device('clara')
    const cid = await call()
    await room.pass(10_000)
    // Anna vanishes 5 s before the move, when the old device has not noticed it yet. The laptop
    // has to inherit that she was in the call, and must not call Clara, who never was.
    room.cut(anna!)
    await room.pass(5000)
    await laptop.service.acceptCall('chat')
    await room.pass(200_000)
    const redials = room.sent.filter(({ type, event }) => type === 'CO' && event.cid !== cid)
    expect(redials.length).toBeGreaterThan(0)
    for (const { event } of redials) expect(event.pd).toEqual(['anna'])
    room.offline.clear()
    await room.pass(60_000)
    expect([anna!.hears, laptop.hears, boris!.phase]).toEqual([['boris'], ['anna'], 'elsewhere'])
  })

  it('moves a call to one device if the user presses the button on two at once', async () => {
    const devices = ['boris-laptop', 'boris-tablet'].map((device) => room.device('boris', device))
    await call()
    await room.pass(6000)
    await Promise.all(devices.map(({ service }) => service.acceptCall('chat')))
    await room.pass(11_000)
    // Sorted, since either of the two may win. What matters is that one holds the call and the
    // other shows it as being elsewhere.
    expect(devices.map(({ phase }) => phase).toSorted()).toEqual(['active', 'elsewhere'])
    expect([boris!.phase, anna!.hears]).toEqual(['elsewhere', ['boris']])
  })

  it('moves a call to a new tab that has heard only of the others in it', async () => {
    await call()
    const tab = room.device('boris', 'boris-phone')
    // Keeps the first tab from answering the query, so that the new one hears only of Anna and
    // takes the call for one that it could join. The first tab listens again before the answer.
    boris!.isTabClosed = true
    tab.service.queryCall('chat')
    await room.pass(600)
    expect(tab.phase).toBe('ringing_in')
    boris!.isTabClosed = false
    await tab.service.acceptCall('chat')
    await room.pass(1000)
    expect([boris!.phase, tab.hears, anna!.hears]).toEqual(['elsewhere', ['anna'], ['boris']])
    expect(boris!.openMicrophones).toBe(0)
  })

  it.each([
    ['has left it', 'leaveCall', 'boris-tablet'],
    ['has closed the tab in which they were', 'leavePage', 'boris-phone'],
  ] as const)('brings a user back into a call of others who %s', async (_, leave, device) => {
    const other = room.device('boris', device)
    const tab = leave === 'leaveCall' ? boris! : other
    const clara = room.device('clara')
    // Any new call would have a smaller id than this one. The comparison of the ids below
    // therefore shows that the user has really returned to the call of the others.
    nextCallId('f')
    const cid = await call()
    await clara.service.acceptCall('chat')
    await room.pass(10_000)
    void boris!.service[leave]()
    // Follows the departure without any time in between, so the press must find the call although
    // the user has only just left it.
    await tab.service.call('chat')
    await room.pass(100)
    expect(tab.service.viewFor('chat').cid).toBe(cid)
    expect(tab.hears).toEqual(['anna', 'clara'])
  })

  it('joins the call of others from a tab when another one has declined it', async () => {
    const tab = room.device('boris', 'boris-phone')
    const clara = room.device('clara')
    nextCallId('f')
    await anna!.service.startCall('chat')
    await room.pass(100)
    await clara.service.acceptCall('chat')
    boris!.service.declineCall('chat')
    await room.pass(5000)
    await tab.service.call('chat')
    await room.pass(100)
    expect(tab.hears).toEqual(['anna', 'clara'])
  })

  // The decline has hidden the call on all of Boris's devices. Joining it later has to replace
  // that state everywhere, and after he has left, the call is offered like any other that he was
  // in.
  it('shows on the other devices that the user has joined a call after declining it', async () => {
    const tablet = room.device('boris', 'boris-tablet')
    const tab = room.device('boris', 'boris-phone')
    const clara = room.device('clara')
    await anna!.service.startCall('chat')
    await room.pass(100)
    boris!.service.declineCall('chat')
    await room.pass(6000)
    await boris!.service.call('chat')
    await room.pass(100)
    expect([tablet.phase, tab.phase]).toEqual(['elsewhere', 'elsewhere'])
    await clara.service.acceptCall('chat')
    await room.pass(100)
    await boris!.service.leaveCall()
    await room.pass(6000)
    for (const { service } of [boris!, tablet, tab])
      expect(service.viewFor('chat')).toMatchObject({ phase: 'ringing_in', joinable: true })
  })

  // With Clara in the chat, Anna rings on after Boris's decline and the tablet can join her.
  // Without Clara, nobody is left to ring for and Anna has given up, so the tablet has to make a
  // call of its own, the second 'CO'.
  it.each([
    ['joins a ringing call that the user has just declined', 2, ['CO']],
    ['calls back if the caller has given up because of that', 1, ['CO', 'CO']],
  ])('%s', async (_, others, offers) => {
    if (others > 1) room.device('clara')
    const tablet = room.device('boris', 'boris-tablet')
    await anna!.service.startCall('chat')
    await room.pass(5500)
    boris!.service.declineCall('chat')
    await room.pass(3000)
    await tablet.service.call('chat')
    await room.pass(100)
    expect(room.types().filter((type) => type === 'CO')).toEqual(offers)
    if (others > 1) expect(tablet.hears).toEqual(['anna'])
  })

  it.each([
    ['two', []],
    ['three', ['clara']],
  ])('still shows a call of %s on the device on which the user hangs up', async (_, more) => {
    const joining = [room.device('boris', 'boris-tablet'), ...more.map((did) => room.device(did))]
    await call()
    for (const { service } of joining) await service.acceptCall('chat')
    await room.pass(100)
    await boris!.service.leaveCall()
    // Taken right after the hang-up and then every second. The phone has to say all the time that
    // the user is still in the call on the tablet.
    const phases = new Set([boris!.phase])
    for (let second = 0; second < 10; second++) {
      await room.pass(1000)
      phases.add(boris!.phase)
    }
    expect(phases).toEqual(new Set(['elsewhere']))
  })

  // Dora has declined the call and last heard of it through Clara's departure. This must not make
  // her believe that it is over, since Anna and Boris are still in it.
  it('joins a declined call at once though the last one heard in it has just left', async () => {
    const [clara, dora] = [room.device('clara'), room.device('dora')]
    await call()
    await clara.service.acceptCall('chat')
    await room.pass(100)
    dora.service.declineCall('chat')
    await room.pass(10_000)
    await clara.service.leaveCall()
    await room.pass(100)
    await dora.service.call('chat')
    await room.pass(100)
    expect(dora.hears).toEqual(['anna', 'boris'])
  })

  // Two devices of Boris are in the call when Anna leaves. They must not go on with each other,
  // because no other person is left.
  it("ends on all of the user's devices when everybody else has left", async () => {
    room.isOlder = true
    const tablet = room.device('boris', 'boris-tablet')
    await anna!.service.startCall('chat')
    await room.pass(100)
    await boris!.service.acceptCall('chat')
    await room.pass(10_000)
    await tablet.service.acceptCall('chat')
    await room.pass(10_000)
    expect([boris!, tablet].map(({ hears }) => hears.length)).toEqual([2, 2])
    await anna!.service.leaveCall()
    await room.pass(100)
    expect(allOff()).toBe(true)
    expect(room.types()).toContain('CE')
  })

  // Two devices of the caller count as waiting, not as a talk. Boris is still rung after 30 s, and
  // after 50 s everything is over with a length of 0.
  it('rings for no longer than usual if the caller waits on two devices', async () => {
    const tablet = room.device('anna', 'anna-tablet')
    await call(anna!, tablet)
    await room.pass(30_000)
    expect(boris!.phase).toBe('ringing_in')
    await room.pass(20_000)
    expect([anna!.phase, tablet.phase, boris!.phase, allOff()]).toEqual([
      'idle',
      'idle',
      'idle',
      true,
    ])
    const ends = room.ends()
    expect(ends).toEqual([expect.objectContaining({ dur: 0, ps: ['anna'] })])
  })

  // If Anna has vanished, the call is worth restoring. If she was removed, she can't come back. In
  // neither case may the two devices of Boris stay 'active' with each other alone.
  it.each([
    ['has vanished', () => room.cut(anna!), true],
    ['was removed from the chat', () => room.removed.add('anna'), false],
  ])("does not go on between the user's devices once everybody else %s", async (_, act, isCut) => {
    const tablet = room.device('boris', 'boris-tablet')
    await call()
    await tablet.service.acceptCall('chat')
    await room.pass(10_000)
    act()
    await room.pass(50_000)
    const isRestoring = [boris!, tablet].some(
      ({ service }) => service.viewFor('chat').reconnect !== undefined,
    )
    const isTalking = [boris!, tablet].some(({ phase }) => phase === 'active')
    expect({ isRestoring, isTalking }).toEqual({ isRestoring: isCut, isTalking: false })
  })

  it.each([10_000, 60_000])(
    'is soon over for the others if the last device in a call of %s ms has lost its line',
    async (duration) => {
      const tablet = room.device('boris', 'boris-tablet')
      const clara = room.device('clara')
      await call()
      await room.pass(duration)
      // Boris is cut off before Anna hangs up, so he never says goodbye and she does not wait for
      // him. The others still believe in him after 5 s, and after 11 s have to have noticed his
      // silence.
      room.cut(boris!)
      await anna!.service.leaveCall()
      await room.pass(5000)
      expect([tablet.phase, clara.phase]).toEqual(['elsewhere', 'ringing_in'])
      await room.pass(6000)
      expect([tablet.phase, clara.phase]).toEqual(['idle', 'idle'])
    },
  )

  it('stops ringing if the caller closes the app on one device and hangs up on the other', async () => {
    const tablet = room.device('anna', 'anna-tablet')
    await call(anna!, tablet)
    await room.pass(5000)
    anna!.service.leavePage()
    room.offline.add(anna!)
    await room.pass(1000)
    // The tablet still waits, so the closed page alone does not end the ringing. The hang-up on
    // the tablet is the last word, and the silent page must not hold it up.
    expect(boris!.phase).toBe('ringing_in')
    await tablet.service.leaveCall()
    await room.pass(100)
    expect([boris!.phase, room.types().filter((type) => type === 'CE')]).toEqual(['idle', ['CE']])
  })

  it('quiets all tabs when one declines', async () => {
    const tab = room.device('boris', 'boris-phone')
    await anna!.service.startCall('chat')
    await room.pass(100)
    tab.service.declineCall('chat')
    // Nothing has passed since the decline, so the other tab must have been told directly.
    expect([boris!.phase, tab.phase]).toEqual(['idle', 'idle'])
  })

  it('quiets all tabs when one learns from the history that the caller has hung up', async () => {
    const tab = room.device('boris', 'boris-phone')
    await anna!.service.startCall('chat')
    await room.pass(100)
    // Offline, neither tab hears the hang-up live. One of them is then handed it from the history,
    // and the other has to fall silent with it.
    for (const each of [boris!, tab]) room.offline.add(each)
    await anna!.service.leaveCall()
    const { event } = room.sent.find(({ type }) => type === 'CE')!
    expect([boris!.phase, tab.phase]).toEqual(['ringing_in', 'ringing_in'])
    tab.service.handleEvent('chat', event, { arrival: 'history', sentAt: Date.now() })
    expect([boris!.phase, tab.phase]).toEqual(['idle', 'idle'])
  })

  it('logs the end of an unanswered call from another tab if the caller’s tab was closed', async () => {
    vi.stubGlobal('localStorage', new MemoryStorage())
    onTestFinished(() => void vi.unstubAllGlobals())
    const tab = room.device('anna', 'anna-phone')
    const cid = await anna!.service.startCall('chat')
    await room.pass(6000)
    expect(tab.phase).toBe('elsewhere')
    room.cut(anna!)
    anna!.isTabClosed = true
    // A closed tab holds no lock, but this one still does.
    const note = localStorage.getItem(`kiv-unfinished-call:${cid}`)!
    localStorage.clear()
    localStorage.setItem('kiv-unfinished-call:lost', note)
    await room.pass(30_000)
    const ends = room.ends()
    expect(ends).toEqual([expect.objectContaining({ cid: 'lost', dur: 0, ps: ['anna'] })])
  })

  // A decline speaks for the person and not for the device, so Boris's two devices stop. Clara is
  // somebody else and is rung on.
  it('stops ringing on all devices when one declines', async () => {
    const tablet = room.device('boris', 'boris-tablet')
    const clara = room.device('clara')
    await anna!.service.startCall('chat')
    await room.pass(100)
    tablet.service.declineCall('chat')
    await room.pass(10_000)
    expect([boris!, tablet, clara].map(({ phase }) => phase)).toEqual([
      'idle',
      'idle',
      'ringing_in',
    ])
  })
})

describe('a hostile member', () => {
  // The smallest and the greatest id, with which Eve's calls would be sure to win or to lose by
  // their order.
  const [small, ours] = ['0'.repeat(32), 'f'.repeat(32)]
  const live = { arrival: 'live' } as const

  it('gets no sound without being shown, and none from another chat', async () => {
    const cid = await call()
    const offer = buildCallSignalEnvelope('eve', cid, 'anna', { k: 'offer', sdp: '0' }, 'x')
    // The signal names the right call but the wrong chat, and has to be ignored. In the right chat
    // Eve is accepted, but must then appear among the participants, so nobody listens without
    // being seen.
    anna!.service.handleEvent('elsewhere', offer, live)
    await room.pass(100)
    expect(anna!.service.viewFor('chat').participants).toHaveLength(2)
    anna!.service.handleEvent('chat', offer, live)
    await room.pass(100)
    const shown = anna!.service.viewFor('chat').participants.map(({ did }) => did)
    expect(shown).toEqual(['anna', 'boris', 'eve'])
    room.removed.add('eve')
    await room.pass(3000)
    expect(anna!.service.viewFor('chat').participants).toHaveLength(2)
  })

  it('cannot fill a call with devices', async () => {
    const clara = room.device('clara')
    const cid = await call()
    // Twelve devices of one person claim to be in the call. They must not use up the places, so
    // Clara still gets in and hears both others.
    for (let index = 0; index < 12; index++) {
      const heartbeat = buildCallJoinEnvelope('eve', cid, Date.now(), { device: `x${index}` })
      for (const { service } of room.devices) service.handleEvent('chat', heartbeat, live)
    }
    await clara.service.acceptCall('chat')
    await room.pass(5000)
    expect(room.devices.map(({ hears }) => hears.length)).toEqual([2, 2, 2])
  })

  it('cannot make a device of somebody else leave a call', async () => {
    const cid = await call()
    // A high `turn` says that the newer device takes over from an older one. That may work between
    // the devices of one person, but Clara's must not push out Anna's or Boris's.
    const heartbeat = buildCallJoinEnvelope('clara', cid, Date.now(), { device: 'x', turn: 9 })
    for (const { service } of [anna!, boris!])
      service.handleEvent('chat', heartbeat, { arrival: 'live', sentAt: Date.now() })
    await room.pass(1000)
    expect([anna!.hears, boris!.hears]).toEqual([['boris'], ['anna']])
  })

  it('cannot draw anybody out of a talk', async () => {
    const cid = await call()
    // Four heartbeats with the smallest id arrive in 20 s. People who are talking must stay, and
    // not even lose the sound for a moment.
    for (let at = 0; at < 20_000; at += 5000) {
      const heartbeat = buildCallJoinEnvelope('eve', small, Date.now(), { device: 'x' })
      for (const { service } of room.devices) service.handleEvent('chat', heartbeat, live)
      await room.pass(5000)
      expect([anna!.hears, boris!.hears]).toEqual([['boris'], ['anna']])
    }
    expect(anna!.service.viewFor('chat').cid).toBe(cid)
  })

  it('cannot make a call that is over look cut off', async () => {
    const cid = await call()
    // Boris believes that Eve is in the call, but has no connection to her. When Anna hangs up, he
    // must take the call for ended and not for one to be restored.
    const heartbeat = buildCallJoinEnvelope('eve', cid, Date.now(), { device: 'x' })
    boris!.service.handleEvent('chat', heartbeat, live)
    await anna!.service.leaveCall()
    await room.pass(20_000)
    expect([boris!.phase, allOff()]).toEqual(['idle', true])
  })

  it('cannot ring for longer than anybody else', async () => {
    // The start lies in the future, about eleven and a half days ahead, so counted from there the
    // ringing would not end. After 50 s of heartbeats it has to have become a mere offer, as with
    // other calls.
    const join = buildCallJoinEnvelope('eve', ours, Date.now() + 1e9, { device: 'x' })
    for (let at = 0; at < 50_000; at += 5000) {
      anna!.service.handleEvent('chat', join, live)
      await room.pass(5000)
    }
    expect(anna!.service.viewFor('chat')).toMatchObject({ phase: 'ringing_in', joinable: true })
  })

  it('cannot make a call seem older than a day', async () => {
    const join = buildCallJoinEnvelope('eve', ours, -1e300, { device: 'x' })
    anna!.service.handleEvent('chat', join, live)
    const { startedAt, joinable } = anna!.service.viewFor('chat')
    // The earliest start that is shown lies 86 400 000 ms back, which is one day. The absurd value
    // is raised to it instead of being passed on to the clock on the screen.
    expect([startedAt, joinable]).toEqual([Date.now() - 86_400_000, true])
  })

  // A summary by one member must not end the call for people who still hear each other. All three
  // have to keep both connections.
  it('cannot throw anybody out by declaring the call over', async () => {
    const clara = room.device('clara')
    const cid = await call()
    await clara.service.acceptCall('chat')
    const end = buildCallEndEnvelope('eve', cid, 0, 1, [])
    for (const { service } of room.devices) service.handleEvent('chat', end, live)
    await room.pass(5000)
    expect(room.devices.map(({ hears }) => hears.length)).toEqual([2, 2, 2])
  })

  it('cannot hide a call behind a declined one with its id in another chat', async () => {
    const clara = room.device('clara')
    const cid = await call()
    const copy = buildCallJoinEnvelope('eve', cid, Date.now(), { device: 'x' })
    // The same id now stands for a call in each of two chats. Declining the one must not silence
    // the other, so a decline has to be kept together with its chat.
    clara.service.handleEvent('other', copy, live)
    clara.service.declineCall('other')
    await room.pass(60_000)
    expect(clara.phase).toBe('ringing_in')
  })

  it('makes one sound with many declines', async () => {
    const cid = await anna!.service.startCall('chat')
    const declined = vi.fn<() => void>()
    anna!.service.onDeclined(declined)
    const decline = buildCallDeclineEnvelope('eve', cid!, 'declined', 'x')
    for (let i = 0; i < 3; i++) anna!.service.handleEvent('chat', decline, live)
    expect(declined).toHaveBeenCalledOnce()
  })

  // Eve announces a call but never sends a heartbeat. Anna's press 30 s later must not lead into
  // it, so Boris is rung by a call with another id, and with sound only.
  it('cannot catch a call by announcing one in which nobody is', async () => {
    const offer = buildCallOfferEnvelope('eve', ours, 'video', 'x')
    for (const { service } of room.devices)
      service.handleEvent('chat', offer, { ...live, sentAt: Date.now() })
    await room.pass(30_000)
    await anna!.service.call('chat')
    await room.pass(30_000)
    expect(boris!.service.viewFor('chat')).toMatchObject({ media: 'audio', joinable: false })
    expect(boris!.service.viewFor('chat').cid).not.toBe(ours)
  })

  it.each([
    ['parts nobody who is talking', call, [['boris'], ['anna']]],
    ['leaves nobody alone in an empty call', () => anna!.service.startCall('chat'), [[], []]],
  ])('opens no camera with a call of their own, and %s', async (_, begin, heard) => {
    await begin()
    const offer = buildCallOfferEnvelope('eve', small, 'video', 'x')
    anna!.service.handleEvent('chat', offer, { ...live, sentAt: Date.now() })
    await room.pass(100)
    expect(anna!.microphones).toHaveLength(1)
    await room.pass(60_000)
    expect(anna!.phase).not.toBe('reconnecting')
    expect([anna!.hears, boris!.hears]).toEqual(heard)
    // In the first case the talk goes on with one microphone. In the second nobody has answered
    // and the call has ended by now, so none may be open, which the number of people heard gives
    // for both.
    expect(anna!.openMicrophones).toBe(heard[0]!.length)
  })
})

it.each(['answer', 'wait for an answer'])(
  'tells the third device of one person that nobody will connect to it, when they %s',
  async (role) => {
    room.isOlder = true
    const [tablet, laptop] = ['tablet', 'laptop'].map((id) => room.device('anna', `anna-${id}`))
    const own = [anna!, tablet!, laptop!]
    const refused: CallDevice[] = []
    for (const device of own) device.service.onFull(() => refused.push(device))
    // Boris calls first and is answered by three devices of Anna, or the three wait and he answers
    // last. In both orders one of hers is left over and has to be told.
    const [caller, ...others] = role === 'answer' ? [boris!, ...own] : [...own, boris!]
    await caller!.service.startCall('chat')
    for (const { service } of others) {
      await room.pass(10_000)
      await service.acceptCall('chat')
    }
    await room.pass(30_000)
    expect(refused).toHaveLength(1)
    expect(refused[0]!.phase).toBe('elsewhere')
    const connected = own.filter((device) => device !== refused[0])
    // The two devices that were not refused both hear Boris, so it was not one of the connected
    // ones that was turned away.
    expect(connected.map(({ hears }) => hears.includes('boris'))).toEqual([true, true])
  },
)

it('tells the eleventh device that the call is full', async () => {
  await call()
  // With the two who are talking already, nine guests make eleven devices. The last one,
  // 'guest-8', is refused and closes its microphone, while 'guest-7' is the tenth and hears the
  // nine others.
  const others = Array.from({ length: 9 }, (_, index) => room.device(`guest-${index}`))
  await room.pass(6000)
  const refused: string[] = []
  for (const guest of others) {
    guest.service.onFull(() => refused.push(guest.did))
    await guest.service.acceptCall('chat')
    await room.pass(1000)
  }
  await room.pass(10_000)
  expect(refused).toEqual(['guest-8'])
  expect([others[8]!.openMicrophones, others[7]!.hears.length]).toEqual([0, 9])
})
