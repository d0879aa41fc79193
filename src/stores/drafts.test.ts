/*
 * Checks how composer drafts live in localStorage across page loads, between tabs and while a
 * message is on its way. The stores made in a test share the map `kept`, so a further
 * `createComposerDrafts()` stands for another page or tab of the same browser. `reset()` plays the
 * closing of a page, and events from the browser are dispatched by hand. Timers are fake: a text
 * left over from a send shows up only after the test has let asynchronous work run.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createComposerDrafts } from './drafts'

const kept = new Map<string, string>()
const setItem = vi.fn((key: string, text: string) => void kept.set(key, text))

beforeEach(() => {
  vi.useFakeTimers()
  vi.stubGlobal('localStorage', {
    // Gives null for an absent key, as the real storage does.
    getItem: (key: string) => kept.get(key) ?? null,
    setItem,
    removeItem: (key: string) => kept.delete(key),
    // Together with `length`, this lets the keys be listed by index.
    key: (index: number) => [...kept.keys()][index],
    get length() {
      return kept.size
    },
  })
})
afterEach(() => {
  kept.clear()
  // Puts the writing version back, since a test may have replaced it with one that throws.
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
  // No edit is open in `tea`, so this must not create one: `editing` is null below.
  drafts.setEditingText('tea', 'no edit here')

  const next = createComposerDrafts()
  expect(next.entry('tea')).toEqual({
    draft: ' Hello ',
    replyTo: { id: 'm1', content: 'Tea?' },
    editing: null,
  })
  expect(next.editing('work')).toEqual({ messageId: 'm2', text: 'new', original: 'old' })

  // Beginning a reply ends the edit in the same chat. The second, new store shows that this was
  // saved too.
  next.setReplyTo('work', { id: 'm3' })
  expect([next.editing('work'), createComposerDrafts().editing('work')]).toEqual([null, null])
  // A blank draft stays as typed in this store but is not worth keeping: the key list below has no
  // `kiv-draft:tea`.
  next.setDraft('tea', '  ')
  next.setReplyTo('tea', null)
  expect([next.draft('tea'), [...kept.keys()]]).toEqual(['  ', ['kiv-composer:work']])
  next.clear('work')
  expect(kept.size).toBe(0)
})

it('gives a text that was being sent to the next page, and to another tab only once its own is gone', async () => {
  const page = createComposerDrafts()
  let store = () => {}
  // The send stays open until the test calls `store()`.
  const send = () => new Promise<void>((done) => (store = done))
  const sent = page.whileSending('tea', 'Hello', send)
  // Typed while `Hello` is still on its way, so the chat has a text in transit and a separate
  // draft.
  page.setDraft('tea', 'How are')
  const [second, third] = [createComposerDrafts(), createComposerDrafts()]
  const shown = async () => {
    for (const each of [second, third]) each.entry('tea')
    // Reading an entry starts the search for unsent texts. Advancing by zero lets its asynchronous
    // part finish.
    await vi.advanceTimersByTimeAsync(0)
    return [second.draft('tea'), third.draft('tea')]
  }
  expect(await shown()).toEqual(['How are', 'How are'])

  page.reset()
  // Closing the page releases the text. The tab that asked first gets it, placed before the draft
  // on a line of its own, and the other tab must not get it as well.
  expect(await shown()).toEqual(['Hello\nHow are', 'How are'])
  expect(createComposerDrafts().draft('tea')).toBe('Hello\nHow are')
  // The old send ends after the text was handed over. It must not take the restored draft away
  // with it.
  store()
  await sent
  expect([...kept.keys()]).toEqual(['kiv-draft:tea', 'kiv-restored:tea'])
})

it('takes a text over from a tab that is closed while this one stays open', async () => {
  const page = new EventTarget()
  // Collects the listeners that the stores add to the window, so that the test can dispatch events
  // to them.
  vi.stubGlobal('addEventListener', page.addEventListener.bind(page))
  const [open, closing] = [createComposerDrafts(), createComposerDrafts()]
  expect(open.draft('tea')).toBe('')
  void closing.whileSending('tea', 'Hello', () => new Promise(() => {}))
  // Makes `open` look for texts again. The other store is still sending this one, so the draft
  // stays empty.
  page.dispatchEvent(new Event('focus'))
  await vi.advanceTimersByTimeAsync(0)
  expect(open.draft('tea')).toBe('')
  // No further event is dispatched: the release alone must bring the text to `open`.
  closing.reset()
  await vi.advanceTimersByTimeAsync(0)
  expect(open.draft('tea')).toBe('Hello')
})

it('forgets a text once it is stored as a message', async () => {
  const page = createComposerDrafts()
  const sent = page.whileSending('tea', 'Hello', async () => {})
  // Nothing has been awaited yet, so the text must be stored as soon as the send begins. Otherwise
  // a page closed right then would lose it.
  expect([...kept.values()].join()).toContain('Hello')
  await sent
  expect(kept.size).toBe(0)
})

it('drops a restored text that turns out to have been sent, but none that the user writes again', async () => {
  const sentAt = Date.now()
  const drafts = createComposerDrafts()
  void drafts.whileSending('tea', 'Hello', () => new Promise(() => {}))
  drafts.setDraft('tea', 'How are')
  drafts.reset()
  // `ts` is a thousand times finer than the clock's milliseconds, so `sentAt - 1` is a message
  // from one millisecond before the send.
  const message = (content: string, at: number) => ({ content, ts: at * 1000 })

  const next = createComposerDrafts()
  next.entry('tea')
  await vi.advanceTimersByTimeAsync(0)
  // The text matches, but the message is older than the send and cannot be its result. Nothing is
  // dropped.
  next.dropSent('tea', [message('Hello', sentAt - 1)])
  expect(next.draft('tea')).toBe('Hello\nHow are')
  // One millisecond after the send, the match counts. Just the restored part is cut out, which
  // turns `Hello\nHow are` into `How are`.
  next.dropSent('tea', [message('Tea?', sentAt - 1), message('Hello', sentAt + 1)])
  expect(next.draft('tea')).toBe('How are')
  next.setDraft('tea', 'Hello')
  // The first drop has used up the note on the restored text, so the same message no longer
  // touches what the user typed anew.
  next.dropSent('tea', [message('Hello', sentAt + 1)])
  expect([next.draft('tea'), [...kept.keys()]]).toEqual(['Hello', ['kiv-draft:tea']])
})

it('drops a restored edit that turns out to have been made', async () => {
  const drafts = createComposerDrafts()
  void drafts.whileSending('tea', 'Hello', () => new Promise(() => {}))
  drafts.reset()
  const next = createComposerDrafts()
  next.entry('tea')
  await vi.advanceTimersByTimeAsync(0)
  expect(next.draft('tea')).toBe('Hello')
  // A `ts` of 1000 is one millisecond after the epoch, long before the send. The message matches
  // because of its edit time.
  next.dropSent('tea', [{ content: 'Hello', ts: 1000, lastEditedAt: new Date() }])
  expect(next.draft('tea')).toBe('')
})

it('follows a draft that another tab changes and sends, unless something else was written here', () => {
  const tab = new EventTarget()
  vi.stubGlobal('addEventListener', tab.addEventListener.bind(tab))
  kept.set('kiv-draft:tea', 'Hel').set('kiv-draft:work', 'Hi')
  const drafts = createComposerDrafts()
  expect([drafts.draft('tea'), drafts.draft('work')]).toEqual(['Hel', 'Hi'])
  drafts.setDraft('work', 'Good morning')
  // `kept` is left as it is, so the new text has to come from the event.
  const change = (chat: string, oldValue: string, newValue: string | null) =>
    tab.dispatchEvent(
      Object.assign(new Event('storage'), { key: `kiv-draft:${chat}`, oldValue, newValue }),
    )
  change('tea', 'Hel', 'Hello')
  // The draft here is `Good morning`, not the event's old value `Hi`, so it is the user's own and
  // survives. `tea` still held the old value `Hel` and followed.
  change('work', 'Hi', null)
  expect([drafts.draft('tea'), drafts.draft('work')]).toEqual(['Hello', 'Good morning'])
  change('tea', 'Hello', null)
  expect(drafts.draft('tea')).toBe('')
})

it('follows a reply that another tab begins and sends, and the end of an edit', () => {
  const tab = new EventTarget()
  vi.stubGlobal('addEventListener', tab.addEventListener.bind(tab))
  const edit = { messageId: 'm1', text: 'Tea!', original: 'Tea' }
  kept.set('kiv-composer:work', JSON.stringify({ replyTo: null, editing: edit }))
  const drafts = createComposerDrafts()
  expect([drafts.replyTo('tea'), drafts.editing('work')]).toEqual([null, edit])
  function change(chat: string, targets?: object): void {
    const key = `kiv-composer:${chat}`
    const oldValue = kept.get(key) ?? null
    if (targets) kept.set(key, JSON.stringify(targets))
    else kept.delete(key)
    // Unlike the drafts test above, this event has no `newValue`; the targets have to be read from
    // storage, which was changed just before.
    tab.dispatchEvent(Object.assign(new Event('storage'), { key, oldValue }))
  }
  change('tea', { replyTo: { id: 'm2' }, editing: null })
  expect(drafts.replyTo('tea')).toEqual({ id: 'm2' })
  change('tea')
  change('work')
  expect([drafts.replyTo('tea'), drafts.editing('work')]).toEqual([null, null])
  // Tabs share the end of an edit, but not its beginning: an edit opened elsewhere must not open
  // here.
  change('work', { replyTo: null, editing: edit })
  expect(drafts.editing('work')).toBeNull()
})

it('keeps an edit and a reply whatever else the user begins and sends in another tab', () => {
  const openTab = () => {
    const events = new EventTarget()
    // Replaced for each tab before its store is made, so the two stores listen on separate
    // targets.
    vi.stubGlobal('addEventListener', events.addEventListener.bind(events))
    return { events, drafts: createComposerDrafts() }
  }
  const [editor, other] = [openTab(), openTab()]
  const key = 'kiv-composer:tea'
  function act(from: typeof editor, change: (drafts: typeof editor.drafts) => void): void {
    const oldValue = kept.get(key) ?? null
    change(from.drafts)
    // Browsers report a storage change to the other tabs only, and not when the value stays the
    // same. `act` does likewise.
    if (oldValue === (kept.get(key) ?? null)) return
    const event = Object.assign(new Event('storage'), { key, oldValue })
    ;(from === editor ? other : editor).events.dispatchEvent(event)
  }
  const edit = { messageId: 'm1', text: 'Tea!', original: 'Tea' }
  const held = () => [editor.drafts.editing('tea'), other.drafts.replyTo('tea')]
  // Lets both stores load the chat before anything changes, so that what follows reaches them
  // through events.
  expect(held()).toEqual([null, null])
  act(editor, (drafts) => drafts.setEditing('tea', edit))
  // Every message that is sent ends the reply, if there is one.
  act(other, (drafts) => drafts.setReplyTo('tea', null))
  expect(held()).toEqual([edit, null])
  act(other, (drafts) => drafts.setReplyTo('tea', { id: 'm2' }))
  expect(held()).toEqual([edit, { id: 'm2' }])
  // Both tabs write under the same key. Saving the edit must not end the reply that the other tab
  // holds.
  act(editor, (drafts) => drafts.setEditingText('tea', 'Tea?'))
  expect(held()).toEqual([{ ...edit, text: 'Tea?' }, { id: 'm2' }])
  act(other, (drafts) => drafts.setReplyTo('tea', null))
  expect(held()).toEqual([{ ...edit, text: 'Tea?' }, null])
  // The other tab opens the same message with the older text and gives up. Neither step may change
  // or close the edit here, which stands at `Tea?`.
  act(other, (drafts) => drafts.setEditing('tea', { ...edit, text: 'Tea' }))
  act(other, (drafts) => drafts.setEditing('tea', null))
  expect(held()).toEqual([{ ...edit, text: 'Tea?' }, null])
  act(other, (drafts) => drafts.setEditing('tea', { messageId: 'm3', text: 'Bye' }))
  expect(editor.drafts.editing('tea')).toEqual({ ...edit, text: 'Tea?' })
})

it('saves a long draft only after typing pauses', () => {
  const drafts = createComposerDrafts()
  // With its ending, the text has 20,001 characters, above the 16 × 1024 = 16,384 up to which
  // texts are written at once. The three changes come without a pause, so one write with the last
  // text is due after 300 ms.
  const long = 'a'.repeat(20_000)
  for (const end of ['b', 'c', 'd']) drafts.setDraft('tea', long + end)
  expect(setItem).not.toHaveBeenCalled()
  vi.advanceTimersByTime(300)
  expect(setItem.mock.calls).toEqual([['kiv-draft:tea', `${long}d`]])
})

it('tolerates failing storage and malformed stored data', () => {
  // Valid JSON with wrong types inside: a numeric id and a string for the edit. The next entry is
  // not JSON at all. Both must read as null instead of throwing.
  kept.set('kiv-composer:tea', '{"replyTo":{"id":7},"editing":"x"}')
  kept.set('kiv-composer:work', '{')
  // Fails as a full storage does. The draft must still be there for as long as the page is open.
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
