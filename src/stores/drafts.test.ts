import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createComposerDrafts } from './drafts'

const kept = new Map<string, string>()
const setItem = vi.fn((key: string, text: string) => void kept.set(key, text))

beforeEach(() => {
  vi.useFakeTimers()
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => kept.get(key) ?? null,
    setItem,
    removeItem: (key: string) => kept.delete(key),
  })
})
afterEach(() => {
  kept.clear()
  setItem.mockReset().mockImplementation((key, text) => void kept.set(key, text))
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

it("persists each chat's draft, reply and edit across page loads", () => {
  const drafts = createComposerDrafts()
  drafts.setDraft('tea', ' Hello ')
  drafts.setReplyTo('tea', { id: 'm1', content: 'Tea?' })
  drafts.setEditing('work', { messageId: 'm2', text: 'old', original: 'old' })
  drafts.setEditingText('work', 'new')
  drafts.setEditingText('tea', 'no edit here')

  const next = createComposerDrafts()
  expect(next.entry('tea')).toEqual({
    draft: ' Hello ',
    replyTo: { id: 'm1', content: 'Tea?' },
    editing: null,
  })
  expect(next.editing('work')).toEqual({ messageId: 'm2', text: 'new', original: 'old' })

  next.setReplyTo('work', { id: 'm3' })
  expect([next.editing('work'), createComposerDrafts().editing('work')]).toEqual([null, null])
  next.setDraft('tea', '  ')
  next.setReplyTo('tea', null)
  expect([next.draft('tea'), [...kept.keys()]]).toEqual(['  ', ['kiv-composer:work']])
  next.clear('work')
  expect(kept.size).toBe(0)
})

it('keeps a sent text until it is stored as a message, in case the page is left', async () => {
  const drafts = createComposerDrafts()
  let store = () => {}
  const sent = drafts.whileSending(
    'tea',
    'Hello',
    () => new Promise<void>((done) => (store = done)),
  )
  expect(createComposerDrafts().draft('tea')).toBe('Hello')
  drafts.setDraft('tea', 'How are')
  expect(drafts.draft('tea')).toBe('How are')
  expect(createComposerDrafts().draft('tea')).toBe('Hello\nHow are')
  store()
  await sent
  expect(createComposerDrafts().draft('tea')).toBe('How are')
})

it('drops a restored text that turns out to have been sent, but none that the user writes again', () => {
  const sentAt = Date.now()
  const drafts = createComposerDrafts()
  void drafts.whileSending('tea', 'Hello', () => new Promise(() => {}))
  drafts.setDraft('tea', 'How are')
  const message = (content: string, at: number) => ({ content, ts: at * 1000 })

  const next = createComposerDrafts()
  next.dropSent('tea', [message('Hello', sentAt - 1)])
  expect(next.draft('tea')).toBe('Hello\nHow are')
  next.dropSent('tea', [message('Tea?', sentAt - 1), message('Hello', sentAt + 1)])
  expect(next.draft('tea')).toBe('How are')
  next.setDraft('tea', 'Hello')
  next.dropSent('tea', [message('Hello', sentAt + 1)])
  expect([next.draft('tea'), [...kept.keys()]]).toEqual(['Hello', ['kiv-draft:tea']])
})

it('saves a long draft only after typing pauses', () => {
  const drafts = createComposerDrafts()
  const long = 'a'.repeat(20_000)
  for (const end of ['b', 'c', 'd']) drafts.setDraft('tea', long + end)
  expect(setItem).not.toHaveBeenCalled()
  vi.advanceTimersByTime(300)
  expect(setItem.mock.calls).toEqual([['kiv-draft:tea', `${long}d`]])
})

it('tolerates failing storage and malformed stored data', () => {
  kept.set('kiv-composer:tea', '{"replyTo":{"id":7},"editing":"x"}')
  kept.set('kiv-composer:work', '{')
  setItem.mockImplementation(() => {
    throw new Error('QuotaExceededError')
  })
  const drafts = createComposerDrafts()
  expect([drafts.replyTo('tea'), drafts.editing('tea'), drafts.replyTo('work')]).toEqual([
    null,
    null,
    null,
  ])
  drafts.setDraft('tea', 'still here')
  expect(drafts.draft('tea')).toBe('still here')
})
