/*
 * Checks which text key assemblyNotice returns for a chat that is not ready, as times and other
 * facts vary. Each case hands the pure function a complete set of facts, so no clock or mounted
 * view is involved. The times are taken from the module's own thresholds, which keeps the cases on
 * the boundaries when those constants change. The first table covers the basic waits with the
 * inviter offline, and the later tests add one special circumstance at a time.
 */
import { expect, it } from 'vitest'
import {
  ASSEMBLY_PATIENCE_MS,
  assemblyNotice,
  KEY_HELP_MS,
  QUICK_ASSEMBLY_MS,
} from './assembly-notice'

// A wait equal to a threshold already counts as over. A lacked key normally decides before the
// missing part does, but not for "creator_join": even at KEY_HELP_MS without the key, that case
// still gets its own text.
it.each<
  [missing: string | undefined, waitedMs: number, keylessMs: number | undefined, string | undefined]
>([
  ['genesis', 0, undefined, undefined],
  ['genesis', ASSEMBLY_PATIENCE_MS, undefined, 'chat.assembly.genesis'],
  ['genesis', KEY_HELP_MS, undefined, 'chat.assembly.genesis_late'],
  ['creator_join', 0, undefined, undefined],
  ['creator_join', ASSEMBLY_PATIENCE_MS, KEY_HELP_MS, 'chat.assembly.creator_join'],
  ['messages', 0, undefined, undefined],
  ['messages', KEY_HELP_MS, undefined, 'chat.assembly.messages'],
  ['history', 0, undefined, undefined],
  ['history', ASSEMBLY_PATIENCE_MS, undefined, 'chat.assembly.history'],
  ['genesis', 0, 0, 'chat.assembly.letting_in'],
  ['genesis', KEY_HELP_MS, KEY_HELP_MS, 'invite.refused_expired'],
  [undefined, 0, KEY_HELP_MS, 'invite.refused_expired'],
  [undefined, 0, undefined, undefined],
  [undefined, ASSEMBLY_PATIENCE_MS, undefined, 'invite.refused_expired'],
])('without "%s" for %s ms, and without the key for %s ms, says %s', (...facts) => {
  const [missing, waitedMs, keylessMs, text] = facts
  expect(assemblyNotice({ missing, waitedMs, keylessMs, isInviterOnline: false })).toBe(text)
})

// With waitedMs at 0 the patience never runs out, so shownMs alone brings up the text here, at
// 3000 ms.
it.each([
  ['genesis', 'chat.sidebar.assembling'],
  ['creator_join', 'chat.sidebar.assembling'],
  ['messages', undefined],
])('soon says what a chat without "%s" is, also while its history is being applied', (...facts) => {
  const [missing, text] = facts
  const waiting = { missing, waitedMs: 0, keylessMs: undefined, isInviterOnline: true }
  expect(assemblyNotice({ ...waiting, shownMs: 0 })).toBeUndefined()
  expect(assemblyNotice({ ...waiting, shownMs: QUICK_ASSEMBLY_MS })).toBe(text)
})

it('names the other device whose hot key we lack, even if messages are missing', () => {
  const facts = { keylessMs: undefined, isInviterOnline: false, awaitsOtherDevice: true }
  for (const missing of ['messages', undefined]) {
    expect(assemblyNotice({ ...facts, missing, waitedMs: 0 })).toBeUndefined()
    const late = assemblyNotice({ ...facts, missing, waitedMs: ASSEMBLY_PATIENCE_MS })
    expect(late).toBe('refusal.hot_key_pending')
  }
})

// For "genesis", an online inviter brings the late text at 5000 ms instead of 40,000 ms. Missing
// messages then give no notice, while missing history is reported either way.
it('does not wait for somebody to come online while the inviter is', () => {
  const facts = { missing: 'genesis', keylessMs: undefined, isInviterOnline: true }
  expect(assemblyNotice({ ...facts, waitedMs: 0 })).toBeUndefined()
  const late = assemblyNotice({ ...facts, waitedMs: ASSEMBLY_PATIENCE_MS })
  expect(late).toBe('chat.assembly.genesis_late')
  const unwritten = { ...facts, missing: 'messages', waitedMs: ASSEMBLY_PATIENCE_MS }
  expect(assemblyNotice(unwritten)).toBeUndefined()
  const restored = { ...unwritten, missing: 'history' }
  expect(assemblyNotice(restored)).toBe('chat.assembly.history')
})

// The two values reach the same text by different branches: the wait without a key, and the wait
// with nothing missing.
it('does not say that the invite has expired while a member can still let us in', () => {
  const facts = { missing: undefined, isInviterOnline: false, mayBeLetIn: true }
  for (const keylessMs of [undefined, KEY_HELP_MS])
    expect(assemblyNotice({ ...facts, keylessMs, waitedMs: KEY_HELP_MS })).toBe(
      'chat.assembly.letting_in_late',
    )
})

it('says at once that the invite has expired by which a removed member cannot come back', () => {
  const facts = { missing: undefined, waitedMs: 0, keylessMs: 0, isInviterOnline: true }
  expect(assemblyNotice({ ...facts, isTurnedAway: true })).toBe('invite.refused_expired')
})

// A keylessMs of 0 would otherwise give "letting_in", so this also pins that the closed chat is
// checked first.
it('asks for a personal invite if the chat was closed to links like ours, whatever else is missing', () => {
  const closed = { missing: undefined, isInviterOnline: true, mayBeLetIn: true }
  const facts = { ...closed, needsPersonalInvite: true, waitedMs: ASSEMBLY_PATIENCE_MS }
  for (const keylessMs of [undefined, 0, KEY_HELP_MS])
    expect(assemblyNotice({ ...facts, keylessMs })).toBe('chat.assembly.closed')
})
