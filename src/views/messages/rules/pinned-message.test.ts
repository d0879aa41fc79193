/*
 * Checks which pin is shown and how many ids are looked up when none of them can be found.
 */
import { expect, it } from 'vitest'
import { ChatMessageCache, type MessageRow } from '@/chat/lists/chat-message-cache'
import { findPinnedMessage, nextPinToLookUp } from './pinned-message'

it('skips pins whose message cannot be shown, until it arrives', () => {
  const list = new ChatMessageCache()
  const add = (id: string, fields: Partial<MessageRow> = {}) =>
    list.insert({
      id,
      chatId: 'tea',
      senderAvatarId: 'did:anna',
      content: id,
      type: 'text',
      createdAt: new Date(0),
      ts: 0,
      status: 'sent',
      ...fields,
    })
  // `at` falls from 9 to 5, so the pins are ordered newest first, as the search expects.
  const pins = ['invented', 'late', 'deleted', 'joined', 'first'].map((messageId, age) => ({
    messageId,
    at: 9 - age,
  }))
  const shown = () => findPinnedMessage(pins, list.get)?.id

  expect(shown()).toBeUndefined()
  add('first')
  add('deleted', { isDeleted: true })
  add('joined', { type: 'join' })
  // 'late' is not loaded yet, and the deleted message and the join line cannot be selected, so the
  // oldest pin wins.
  expect(shown()).toBe('first')
  add('late')
  expect(shown()).toBe('late')
})

it('does not look up thousands of invented pins', () => {
  const invented = Array.from({ length: 5000 }, (_, at) => ({ messageId: at ? `${at}` : '', at }))
  const missing = new Map<string, null>()
  const next = () => nextPinToLookUp(invented, (id) => missing.get(id))
  // Storing null records a failed lookup; left undefined, the same id would be returned forever.
  for (let id = next(); id !== undefined; id = next()) missing.set(id, null)
  expect(missing.size).toBe(30)
})
