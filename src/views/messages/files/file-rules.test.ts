/*
 * Pins the rules by which a message's files are filtered, drawn, sized and explained. Most cases
 * are tables that feed plain records into pure functions and compare the returned value. The stall
 * cases also read module state: `hotKeyPending` and `hasOtherDevices` are shared by the tests
 * here, so a test that changes one restores it through `onTestFinished`, which also runs after a
 * failed assertion.
 */
import { expect, onTestFinished, test } from 'vitest'
import { fileRow } from '@test/support/files/file-row'
import { hasOtherDevices } from '@/collections/personal/other-devices'
import { hotKeyPending } from '@/keys/identity/hot-key-pending'
import { fileRefsOf, ifAttachedTo } from './attached-files'
import { fileNoteKey } from './file-notes'
import { mediaBoxOf } from './media-box'
import { fileBodyOf, pressActionOf, shownFileOf, typeLabelOf } from './shown-file'

// The local avatar is accepted although the record's `senderDid` is another, but a matching chat
// is still required.
test.each([
  ['its author in its chat', 'did:anna', 'tea', true],
  ['another member', 'did:boris', 'tea', false],
  ['its author in another chat', 'did:anna', 'work', false],
  ['this device', 'local-avatar', 'tea', true],
  ['this device in another chat', 'local-avatar', 'work', false],
])('a file named by a message of %s', (_, senderAvatarId, chatId, isShown) => {
  const file = fileRow({ id: 'f', chatId: 'tea', senderDid: 'did:anna' })
  expect(ifAttachedTo({ chatId, senderAvatarId }, file)).toBe(isShown ? file : undefined)
})

test('a repeated file id counts once', () => {
  expect(fileRefsOf({ fileRefs: ['b', 'a', 'b'] })).toEqual(['b', 'a'])
})

test('a missing or deleted file offers no action', () => {
  // `isUsable` compares `isDeleted` strictly with `false`, so a missing record fails just as a
  // deleted one does.
  for (const record of [undefined, fileRow({ id: 'f', chatId: 'tea', isDeleted: true })])
    expect(shownFileOf('f', record)).toMatchObject({ isUsable: false, isFetchOffered: false })
})

test('a stalled download shows what has arrived, and can be started again or cancelled', () => {
  const stalled = fileRow({ id: 'f', chatId: 'tea', chunks: ['a', 'b'] })
  stalled.downloadStalled = 'waiting-sender'
  // Progress comes from the stall together with a nonzero chunk count: 1 of 2 chunks gives 50
  // percent, while 0 chunks leave nothing to show.
  const file = (downloadedChunks: number) => shownFileOf('f', { ...stalled, downloadedChunks })
  const offered = { isFetchOffered: true, isCancelOffered: true }
  expect(file(1)).toMatchObject({ hasProgress: true, percent: 50, ...offered })
  expect(file(0).hasProgress).toBe(false)
})

// The name decides where the MIME type says too little, as for the `.mkv` and `.mp3` rows. An
// incomplete MP4 without a thumbnail is a card, yet it opens instead of downloading because its
// type is playable.
test.each([
  ['a.jpg', 'image/jpeg', true, false, 'picture', 'file-download'],
  ['a.jpg', 'image/jpeg', true, true, 'picture', 'preview-image'],
  ['a.heic', 'image/heic', false, true, 'card', 'file-open'],
  ['a.mp4', 'video/mp4', true, false, 'video', 'preview-image'],
  ['a.mp4', 'video/mp4', false, false, 'card', 'file-open'],
  ['a.mkv', 'application/octet-stream', false, true, 'video', 'preview-image'],
  ['a.mp3', '', false, false, 'audio', 'file-open'],
  ['a.pdf', 'application/pdf', true, false, 'card', 'file-download'],
])('%s (%s, image: %s, complete: %s) is a %s', (name, mime, hasImage, isComplete, body, action) => {
  const file = { name, mime, isComplete }
  const chosen = fileBodyOf(file, hasImage)
  expect([chosen, pressActionOf(file, chosen)]).toEqual([body, action])
})

// Without a dot the whole name serves as extension, and with a trailing dot the label falls back
// to the media family. The last name holds a right-to-left override, which must not reach the
// label.
test.each([
  ['notes', 'text/plain', 'NOTES'],
  ['scan.bin', 'application/pdf', 'PDF'],
  ['clip.', 'video/mp4', 'Video'],
  ['photo.\u202Egnp', '', 'GNP'],
])('the type label of %j (%s) is %s', (name, mime, label) => {
  expect(typeLabelOf({ name, mime })).toBe(label)
})

// 600 × 2000 scales by 0.18 to 108 × 360, but its source is at least 280 wide, so it is cropped to
// fill 280 × 360. 200 × 1000 stays 72 wide inside a 200 wide caption box. The last row would round
// to height 0 without the minimum of 1.
test.each([
  [100, 100, false, [100, 100, 100]],
  [100, 100, true, [200, 100, 100]],
  [600, 2000, false, [280, 360, 280]],
  [200, 1000, true, [200, 360, 72]],
  [1e9, 1, false, [280, 1, 280]],
])('the box of a picture of %i × %i, with caption: %s', (width, height, withCaption, expected) => {
  const box = mediaBoxOf({ width, height }, { withCaption, stretchToRow: false })
  expect([box.width, box.height, box.shown.width]).toEqual(expected)
})

// A `waiting-` reason is returned before the holders are looked at. With no reason at all, the
// partial, inactive download yields the standstill note.
test.each([
  ['no-answer', [], 'stalled'],
  ['no-answer', ['me', 'anna'], 'stalled_idle_holder'],
  ['idle-holder', [], 'stalled_idle_holder'],
  ['idle-holder', ['me'], 'stalled_own_device'],
  ['waiting-sender', ['me'], 'stalled_waiting_sender'],
  [undefined, [], 'standstill'],
] as const)('a download that stalled with %s and holders %j', (downloadStalled, ids, key) => {
  const holders = ids.map((id) => ({ id, claimed: 0 }))
  const note = fileNoteKey({ downloadStatus: 'partial', downloadStalled, holders }, 'me')
  expect(note).toBe(`file_message.${key}`)
})

test.each([
  ['anna', 'no-answer', 'stalled_waiting_sender'],
  ['boris', 'no-answer', 'stalled'],
  ['me', 'no-answer', 'stalled'],
  ['anna', 'waiting-holder', 'stalled_waiting_holder'],
] as const)('a file from %s that stalled with %s', (senderDid, downloadStalled, key) => {
  const file = { downloadStatus: 'none', downloadStalled, senderDid } as const
  // This also reports the user as online, but for their own file that is not consulted; without an
  // `eventId` the note stays `stalled`.
  const isOnline = (did: string) => did !== 'boris'
  expect(fileNoteKey(file, 'me', isOnline)).toBe(`file_message.${key}`)
})

test("a download that stalled without the user's new key waits for the device that has made it", () => {
  hotKeyPending.replace(['tea'])
  onTestFinished(() => hotKeyPending.replace([]))
  const note = (chatId: string, downloadStalled: 'no-answer' | 'no-seat') =>
    fileNoteKey({ chatId, downloadStatus: 'none', downloadStalled, holders: [] })
  expect(note('tea', 'no-answer')).toBe('refusal.hot_key_pending')
  // `no-seat` is exempt from the pending key check, so it keeps its own note even in the affected
  // chat.
  expect(note('tea', 'no-seat')).toBe('collections.error.no_seat')
  expect(note('work', 'no-answer')).toBe('file_message.stalled')
})

test("a file that the user's other device has sent may only wait for that device's answer", () => {
  hasOtherDevices.value = true
  // The next test needs this back at false.
  onTestFinished(() => void (hasOtherDevices.value = false))
  const file = { downloadStatus: 'none', downloadStalled: 'no-answer', senderDid: 'me' } as const
  const note = fileNoteKey({ ...file, eventId: 'announcement' }, 'me', () => true)
  expect(note).toBe('file_message.stalled_waiting_sender')
})

test.each(['waiting-sender', 'no-answer'] as const)(
  'a file that the user has sent and erased waits for somebody else: %s',
  (downloadStalled) => {
    const file = { downloadStatus: 'none', downloadStalled, senderDid: 'me' } as const
    // With no other device the sender counts as gone: `waiting-sender` turns into
    // `waiting-holder`, and `no-answer` stays as it is.
    const note = fileNoteKey({ ...file, eventId: 'announcement' }, 'me', () => true)
    expect(note).not.toBe('file_message.stalled_waiting_sender')
  },
)
