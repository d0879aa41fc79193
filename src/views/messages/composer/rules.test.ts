/*
 * Checks the composer's rules without mounting a component: what Enter does, how tall the full
 * editor is, the text limit, the countdown of a left chat and the return of unsent texts. Most
 * cases are tables of inputs and results. The last test instead shares one drafts store between
 * its steps, so their order matters.
 */
import { expect, it } from 'vitest'
import { createComposerDrafts } from '@/stores/drafts'
import { composerCanvasFillsBand, composerCanvasHeight } from './height'
import { enterKeyAction } from './keyboard'
import { hasTimestamp, purgeCountdown } from './left-chat'
import { createDraftRestorer } from './use-composer-text'
import { formatTextSize, isOverTextLimit, MAX_TEXT_BYTES } from './text-size'

it.each([
  ['Enter', true, 'send', 'newline'],
  ['Ctrl+Enter', true, 'send', 'send'],
  ['Shift+Enter', true, 'newline', 'send'],
  ['Shift+Ctrl+Enter', true, 'newline', 'send'],
  ['Enter', false, 'newline', 'newline'],
  ['Shift+Enter', false, 'newline', 'newline'],
  ['Meta+Enter', false, 'send', 'send'],
])(
  '%s with enterToSend=%s results in %s, and in %s in the full editor',
  (keys, enterToSend, action, inEditor) => {
    const pressed = {
      shiftKey: keys.includes('Shift'),
      ctrlKey: keys.includes('Ctrl'),
      metaKey: keys.includes('Meta'),
    }
    expect(enterKeyAction(pressed, enterToSend)).toBe(action)
    expect(enterKeyAction(pressed, enterToSend, true)).toBe(inEditor)
  },
)

// At 400 px the field gets all that header and chrome leave, 400 - 56 - 80 = 264. At 700 px it
// takes 315 of the 564 left, so it does not fill the band.
it.each([
  [700, 315, false],
  [400, 264, true],
  [0, 0, false],
])('in a viewport of %i px, the full editor has a field of %i px', (band, height, fills) => {
  const measures = { band, header: 56, chrome: 80 }
  expect([composerCanvasHeight(measures), composerCanvasFillsBand(measures)]).toEqual([
    height,
    fills,
  ])
})

it('applies the text limit in UTF-8 bytes and formats sizes for the locale', () => {
  // This letter takes two bytes, so half the limit in letters hits it exactly, which is still
  // allowed.
  const most = 'я'.repeat(MAX_TEXT_BYTES / 2)
  expect([most, `${most}a`, 'a'.repeat(MAX_TEXT_BYTES)].map(isOverTextLimit)).toEqual([
    false,
    true,
    false,
  ])
  // The unit is chosen before rounding: one byte under a megabyte stays in kilobytes and rounds up
  // to 1024.
  const sizes = [MAX_TEXT_BYTES, 1.25 * 1024 * 1024, 1024 * 1024 - 1, 100]
  expect(sizes.map((size) => formatTextSize(size, 'ru', { kb: 'КБ', mb: 'МБ' }))).toEqual([
    '3 МБ',
    '1,3 МБ',
    '1\u00A0024 КБ',
    '0,1 КБ',
  ])
})

it('counts the whole days until a left chat is erased', () => {
  const now = Date.UTC(2026, 0, 1)
  const hours = (count: number) => now + count * 3_600_000
  const cases: [Parameters<typeof purgeCountdown>[0], ReturnType<typeof purgeCountdown>][] = [
    [hours(36), { days: 1, due: false }],
    [new Date(hours(20)), { days: 0, due: false }],
    ['2026-01-01T00:00:00Z', { days: 0, due: true }],
    ['yesterday', undefined],
    ['', undefined],
    [null, undefined],
  ]
  for (const [time, left] of cases) expect(purgeCountdown(time, now)).toEqual(left)
  // The number 0 means no timestamp, but a `Date` at the epoch is one.
  expect([0, 1, NaN, new Date(NaN), new Date(0), 'yesterday'].map(hasTimestamp)).toEqual([
    false,
    true,
    false,
    false,
    true,
    false,
  ])
})

it('restores unsent texts to the draft in the order they were sent', () => {
  const drafts = createComposerDrafts()
  const putBack = createDraftRestorer(drafts)
  putBack('tea', 'One')
  expect(drafts.draft('tea')).toBe('One')
  drafts.setDraft('tea', 'One\nnew')
  putBack('tea', 'Two')
  putBack('tea', 'Three')
  expect(drafts.draft('tea')).toBe('One\nTwo\nThree\nnew')
  // Replacing the draft drops the texts put back earlier, so the next one goes before whatever
  // stands there.
  drafts.setDraft('tea', 'Else')
  putBack('tea', 'Four')
  putBack('work', 'Five')
  expect([drafts.draft('tea'), drafts.draft('work')]).toEqual(['Four\nElse', 'Five'])
  // This begins with the returned `Five`, but no line break follows, so it counts as newly typed
  // and `Six` precedes it whole.
  drafts.setDraft('work', 'Five o’clock')
  putBack('work', 'Six')
  expect(drafts.draft('work')).toBe('Six\nFive o’clock')
})
