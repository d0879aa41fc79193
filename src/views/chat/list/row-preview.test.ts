/*
 * Checks which text a chat's row shows when several facts compete for it. A missing genesis wins
 * over a call, a call over members' activity, and activity over a blocked author's notice, with
 * the last message coming after them. The tests use the real translations, so a changed wording
 * fails here as well.
 */
import { expect, it } from 'vitest'
import type { CallPhase } from '@/calls/service/types'
import { i18n } from '@/locales'
import { rowPreview } from './row-preview'

/**
 * Each case names only the facts that matter to it, and the test body fills in the rest.
 */
type Facts = Partial<Parameters<typeof rowPreview>[0]>
type Busy = Parameters<typeof rowPreview>[1]

const typing = (...names: string[]): Busy =>
  names.map((senderName) => ({ senderName, activity: 'typing' }))
const recording: Busy = [{ senderName: 'Anna', activity: 'recording' }]

const said = { lastMessage: { kind: 'text', text: 'Tea?' }, lastMessageSenderName: 'Anna' }

// With four members typing, Anna is named and the other three are counted: two names remain after
// the first two, plus one. As soon as anyone does something other than typing, the whole list is
// worded by `activityText` instead.
it.each<[string, Facts, busy: Busy, shown: string]>([
  ['a chat without messages', {}, [], 'No messages'],
  ['a restored chat without messages', { isRestoring: true }, [], 'Chat is not assembled yet'],
  [
    'an accepted chat whose other person is offline',
    { awaitsMessages: true },
    [],
    i18n.global.t('chat.assembly.messages'),
  ],
  ['a group', { ...said, type: 'group' }, [], 'Anna: Tea?'],
  [
    'a call, which its last event may name wrongly',
    { ...said, lastMessage: { kind: 'call' } },
    [],
    'Call',
  ],
  ['a direct chat', { ...said, type: 'direct' }, [], 'Tea?'],
  ['a row stored by an older version', { lastMessagePreview: 'Tea?' }, [], 'Tea?'],
  ['a forward', { lastMessage: { ...said.lastMessage, forwarded: true } }, [], '↩ Tea?'],
  ['one member typing', said, typing('Anna'), 'Anna typing…'],
  ['two members typing', said, typing('Anna', 'Boris'), 'Anna, Boris are typing…'],
  ['four members typing', said, typing('Anna', 'B', 'C', 'D'), 'Anna and 3 more are typing…'],
  ['one member recording', said, recording, 'Anna is recording a voice message…'],
  [
    'a third one typing',
    said,
    [...recording, ...typing('B', 'C')],
    'Anna and 2 others are active…',
  ],
  [
    'a chat whose genesis is missing',
    { ...said, assemblyMissing: 'genesis' },
    typing('Anna'),
    'Chat is not assembled yet',
  ],
  [
    'a chat that no genesis can come for',
    { id: 'garden:seeds', assemblyMissing: 'genesis' },
    [],
    'Chat unavailable',
  ],
])('rowPreview builds the preview text for %s', (_, facts, busy, shown) => {
  // The facts are spread last, so a case can replace the id. This default id counts as a genesis
  // chat id and "garden:seeds" does not, which decides between a chat still being assembled and
  // one that is unavailable.
  const chat = { id: 'dev:tea:G3ExoYgQkoHq', type: 'group', lastMessagePreview: '', ...facts }
  const { sender, isForwarded, text } = rowPreview(chat, busy, i18n.global.t)
  // `rowPreview` cuts the forward mark off the text and reports it as a flag, so the mark is put
  // back here to compare one string.
  expect(`${sender ? `${sender}: ` : ''}${isForwarded ? '↩ ' : ''}${text}`).toBe(shown)
})

it('says that a call goes on while the user talks in another tab or on another device', () => {
  // The last message is a call as well, which alone would read "Call". The phase is checked
  // earlier and takes its place.
  const chat = { id: '', type: 'group', lastMessagePreview: '', lastMessage: { kind: 'call' } }
  const { text } = rowPreview(chat, [], i18n.global.t, { callPhase: 'elsewhere' })
  expect(text).toBe('Call in progress')
})

// Anna's typing and an incoming call are still shown although she is blocked, because only the
// message itself is hidden.
it.each<[string, CallPhase, Busy]>([
  ['Message of a blocked person', 'idle', []],
  ['Anna typing…', 'idle', typing('Anna')],
  ['Incoming call', 'ringing_in', []],
])('shows "%s" if the last message is that of a blocked person', (shown, phase, busy) => {
  const chat = { id: '', type: 'group', lastMessagePreview: '', ...said }
  expect(
    rowPreview(chat, busy, i18n.global.t, { callPhase: phase, isAuthorBlocked: true }).text,
  ).toBe(shown)
})
