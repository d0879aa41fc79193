/*
 * Checks what a reply shows of the message it answers, and which selections become a quote.
 * Targets are minimal objects, so each case states just the facts that matter to it. The own
 * identity is set for the whole run, because the deletion cases need it to match the id anna with
 * did:anna.
 */
import { afterAll, beforeAll, expect, it } from 'vitest'
import { setOwnIdentities } from '@/account/current-user'
import { i18n } from '@/locales'
import type { AvatarRow } from '@/storage/schema'
import { quoteFromSelection, type ReplyTarget, replyText } from './reply-text'

const said = (content: string, more: Partial<ReplyTarget> = {}) => ({
  content,
  type: 'text',
  ...more,
})

// On this device, the user's own messages name them by the id of their identity.
beforeAll(() => setOwnIdentities([{ id: 'anna', did: 'did:anna' } as AvatarRow]))
afterAll(() => setOwnIdentities([]))

// A quote is shown even if the target is deleted, undecrypted or absent, and a note is expected
// where it does not match or the message was deleted. A blank quote counts as none, so the deleted
// message then gives its placeholder without a note.
it.each<[ReplyTarget | undefined, string | undefined, string, string?]>([
  [said('one two'), undefined, 'one two'],
  [said('one two'), ' two\n', 'two'],
  [said('- one\n- two'), 'one\ntwo', 'one\ntwo'],
  [said('I **do** like it', { format: 'md' }), undefined, 'I do like it'],
  [said('I **do** like it', { format: 'md' }), 'do like', 'do like'],
  [
    said('I **do** like it', { format: 'md' }),
    'not',
    'not',
    'The quote does not match the message',
  ],
  [said('one'), 'two', 'two', 'The quote does not match the message'],
  [said('', { isDeleted: true }), 'two', 'two', 'The author deleted the message'],
  [
    said('', { isDeleted: true, senderAvatarId: 'anna', deletedBy: 'did:anna' }),
    'two',
    'two',
    'The author deleted the message',
  ],
  [
    said('', { isDeleted: true, senderAvatarId: 'anna', deletedBy: 'did:boris' }),
    'two',
    'two',
    'Deleted message',
  ],
  [said('', { isDeleted: true }), ' ', 'Deleted message'],
  [said('', { type: 'sticker' }), undefined, 'Sticker'],
  [said('', { type: 'forward' }), undefined, 'Forwarded message'],
  [said('', { fileRefs: ['f'] }), undefined, 'File'],
  [said('', { undecrypted: true }), 'two', 'two'],
  [said('', { undecrypted: true }), undefined, 'Message could not be decrypted'],
  [undefined, 'two', 'two'],
  [undefined, undefined, 'Message unavailable'],
])('replyText for target %j and quote %j returns %j', (target, quote, text, note) => {
  // The note is added only if the case has one, so an unexpected note from replyText fails the
  // comparison.
  expect(replyText(target, quote, i18n.global.t)).toEqual({ text, ...(note && { note }) })
})

// Spacing may differ from the message, as with the blank line before four. The quote keeps the
// inner spacing of the selection and loses the outer.
it.each([
  ['two  three\n\n four ', 'two  three\n\n four'],
  ['four five', undefined],
  [' \n', undefined],
])('quoteFromSelection turns the selection %j into %j', (selection, quote) => {
  expect(quoteFromSelection(selection, { content: 'one **two** three\nfour', format: 'md' })).toBe(
    quote,
  )
})
