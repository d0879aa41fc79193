/*
 * Pins the exact strings built from full messages and from chat row summaries, along with the
 * helpers for emoji, durations and file names. The two preview tables list the expected line
 * before the input, and their rows run as separate tests. The fake translator puts the key's last
 * segment and the filled-in values in braces, so an expected line shows which key was chosen and
 * with what values.
 */
import { describe, expect, it } from 'vitest'
import type { InfoBlock } from '@/protocol/types'
import {
  chatRowPreview,
  fileTypeEmoji,
  formatDuration,
  getMessagePreview,
  truncateName,
  type ChatRowSummary,
  type PreviewFile,
  type PreviewMessage,
} from './previews'

/**
 * Fake translator that returns the key's last segment and the values, so that no locale file is
 * needed.
 */
const translate = (key: string, values?: Record<string, unknown>) =>
  `{${[key.split('.').at(-1), ...Object.values(values ?? {})].join(' ')}}`

/**
 * Info decides the label: with 'voice' an audio file reads as a voice message, and with 'note' a
 * video reads as a video note instead of showing its name.
 */
const rec = (kind: string): InfoBlock[] => [{ t: 'rec', v: { kind } }]
/**
 * The default name keeps fileLabel from falling back to its generic label even when `mime` is
 * empty. `more` is spread last, so a row can replace the name.
 */
const file = (mime: string, more: Partial<PreviewFile> = {}) => ({ name: 'a.bin', mime, ...more })
/**
 * The start lies far in the past and callPreview compares it with the current time, so this call
 * counts as missed. The ongoing row overrides `startedAt` with the present.
 */
const call = {
  cid: 'c',
  chatId: 'dev:a',
  initiator: 'anna',
  media: 'audio' as const,
  participants: ['anna'],
  startedAt: 0,
}

describe('getMessagePreview', () => {
  // Limits count UTF-16 units. 121 letters exceed 120, so 119 stay and the ellipsis fills the last
  // place. In the emoji row a cut at 119 would split the surrogate pair, so only 118 letters stay.
  // Text beside a file is cut at 117 to leave room for the symbol. An infinite duration is
  // dropped, and 5.9 seconds shows as 0:05.
  it.each<[string, PreviewMessage, PreviewFile | null]>([
    ['{undecrypted}', { type: 'text', content: 'a', undecrypted: true }, null],
    ['{buddy_grant}', { type: 'text', content: '{"kind":"buddy.grant","v":1}' }, null],
    ['word', { type: 'text', content: ' **word** ', format: 'md' }, null],
    ['**word**', { type: 'text', content: '**word**' }, null],
    [`${'a'.repeat(119)}…`, { type: 'text', content: 'a'.repeat(121) }, null],
    [`${'a'.repeat(118)}…`, { type: 'text', content: `${'a'.repeat(118)}😀a` }, null],
    [
      '🖼️ word',
      { type: 'text', content: '**word**', format: 'md', fileRefs: ['f'] },
      file('image/png'),
    ],
    [`📎 ${'a'.repeat(117)}…`, { type: 'text', content: 'a'.repeat(118), fileRefs: ['f'] }, null],
    ['📎 agnp.exe', { type: 'file', fileRefs: ['f'] }, file('', { name: 'a\u202egnp.exe' })],
    [
      '🎤 {voice} · 1:15',
      { type: 'voice', fileRefs: ['f'] },
      file('audio/ogg', { info: rec('voice'), duration: 75 }),
    ],
    [
      '🎤 {voice}',
      { type: 'text', fileRefs: ['f'] },
      file('audio/ogg', { waveform: [1], duration: Infinity }),
    ],
    [
      '🎤 {audio} · 3:00 +1',
      { type: 'file', fileRefs: ['f', 'g'] },
      file('audio/mpeg', { duration: 180 }),
    ],
    [
      '🎬 {video_note} · 0:05',
      { type: 'file', fileRefs: ['f'] },
      file('video/webm', { info: rec('note'), duration: 5.9 }),
    ],
    ['🎬 a.bin', { type: 'file', fileRefs: ['f'] }, file('video/webm')],
    ['📎 {file}', { type: 'text', fileRefs: ['f'] }, null],
    ['📎 {files_count 3}', { type: 'text', fileRefs: ['f', 'g', 'h'] }, null],
    ['🖼 {sticker}', { type: 'sticker', content: 'a', fileRefs: ['f'] }, file('image/webp')],
    ['🖼️ {photo}', { type: 'image' }, null],
    ['↩ text', { type: 'forward', content: ' text ' }, null],
    ['↩ {forwarded}', { type: 'forward', content: ' ' }, null],
    [
      'Anna {joined_the_chat}',
      { type: 'avatar_introduction', technicalData: { avatarName: 'Anna' } },
      null,
    ],
    ['{user_fallback} {left_the_chat}', { type: 'leave' }, null],
    [
      'Boris {was_removed}',
      {
        type: 'participant_removed',
        technicalData: { avatarName: 'Anna', participantName: 'Boris' },
      },
      null,
    ],
    ['{call}', { type: 'call' }, null],
    ['{call_missed}', { type: 'call', call }, null],
    [
      '{call_ongoing}',
      { type: 'call_participation', call: { ...call, startedAt: Date.now() } },
      null,
    ],
    [
      '{chat_renamed Club} {and} {chat_picture_removed}',
      { type: 'chat_metadata', technicalData: { chatName: 'Club', chatAvatar: '' } },
      null,
    ],
    ['{chat_meta_updated}', { type: 'chat_metadata', technicalData: { chatName: 7 } }, null],
    ['{new_message}', { type: 'unheard_of' }, null],
  ])('returns %s', (line, message, described) => {
    expect(getMessagePreview(message, described, translate)).toBe(line)
  })
})

describe('chatRowPreview', () => {
  // Summaries carry no format, so asterisks stay as typed. An empty file object still counts
  // towards "+1", and a waveform count of 40 is enough to mark audio as voice. A call is missed
  // only if it has also ended. In the last row the given text takes precedence over the line
  // derived from `system`.
  it.each<[string, ChatRowSummary | undefined]>([
    ['', undefined],
    ['**word**', { kind: 'text', text: '**word**' }],
    ['{undecrypted}', { kind: 'text', undecrypted: true }],
    [
      '🎤 {voice} · 0:07 +1',
      { kind: 'voice', files: [{ mime: 'audio/ogg', duration: 7, waveform: 40 }, {}] },
    ],
    ['📎 {file}', { kind: 'file', files: [{}] }],
    [
      '🖼 {sticker}',
      { kind: 'sticker', sticker: true, files: [{ name: 'a.webp', mime: 'image/webp' }] },
    ],
    ['↩ text', { kind: 'forward', forwarded: true, text: 'text' }],
    ['{call_missed}', { kind: 'call', call: { event: 'ended', missed: true } }],
    ['{call}', { kind: 'call', call: { event: 'offered', missed: true } }],
    ['\u2068Anna\u2069 {left_the_chat}', { kind: 'system', system: 'leave', author: 'Anna' }],
    [
      '\u2068Boris\u2069 {was_removed}',
      { kind: 'system', system: 'removed', author: 'Anna', targetName: 'Boris' },
    ],
    ['{chat_created}: Club', { kind: 'system', system: 'genesis', title: 'Club' }],
    [
      '\u2068Anna\u2069 {chat_renamed Club} {and} {chat_picture_set}',
      { kind: 'system', system: 'chat_meta', author: 'Anna', title: 'Club', picture: 'set' },
    ],
    ['as told', { kind: 'system', system: 'leave', text: 'as told' }],
  ])('returns "%s"', (line, summary) => {
    expect(chatRowPreview(summary, translate)).toBe(line)
  })
})

// Word groups are searched in order: the first type contains both "document" and "sheet", and the
// document group comes earlier.
it.each([
  ['application/vnd.openxmlformats-officedocument.spreadsheetml.sheet', '📝'],
  ['application/vnd.ms-excel', '📊'],
  ['application/pdf', '📄'],
  ['application/x-7z-compressed', '🗜️'],
  ['application/octet-stream', '📎'],
])('the MIME type %s gets the emoji %s', (mime, emoji) => {
  expect(fileTypeEmoji(mime)).toBe(emoji)
})

it('formats durations and truncates file names', () => {
  // Fractions are floored, so 65.9 gives 1:05. 3725 is one hour plus 125 seconds, hence 1:02:05.
  expect([5, 65.9, 3725].map(formatDuration)).toEqual(['0:05', '1:05', '1:02:05'])
  // The five-character extension and the ellipsis leave 28 - 5 - 1 = 22 letters.
  expect(truncateName(`${'a'.repeat(35)}.jpeg`, 28)).toBe(`${'a'.repeat(22)}….jpeg`)
  // A dot at index 0 does not start an extension, so 27 leading characters stay before the
  // ellipsis.
  expect(truncateName(`.${'a'.repeat(35)}`, 28)).toBe(`.${'a'.repeat(26)}…`)
  expect(truncateName('short.jpeg', 28)).toBe('short.jpeg')
})
