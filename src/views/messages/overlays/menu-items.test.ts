/*
 * Checks which actions the two pages of a message menu offer, and in what order. Each case
 * overrides a few facts of a plain text message, builds both pages from the merged facts and
 * compares their actions as one string per page.
 */
import { expect, it } from 'vitest'
import { firstPageItems, type MessageMenuFacts, morePageItems } from './menu-items'

const TEXT: MessageMenuFacts = {
  mayPost: true,
  canEdit: false,
  canDelete: false,
  canForward: true,
  canQuote: false,
  hasSelection: false,
  hasText: true,
  pinned: false,
}
/**
 * The empty mime keeps file-set-ringtone out of the expected lists, as that action needs a mime
 * starting with audio/.
 */
const file = {
  fileId: 'f',
  name: '',
  mime: '',
  isAvailable: true,
  canEditInfo: false,
  canAttachPart: false,
}

it.each<[string, Partial<MessageMenuFacts>, string, string]>([
  [
    'selected text',
    { canQuote: true, hasSelection: true },
    'reply quote copy-selection forward select',
    'pin add-to-list details',
  ],
  [
    'a selection outside the text, such as a file name',
    { hasSelection: true },
    'reply copy-selection forward select',
    'pin add-to-list details',
  ],
  [
    'a link',
    { linkTarget: 'https://a.example' },
    'reply copy-link forward select',
    'pin copy add-to-list details',
  ],
  ['a read-only chat', { mayPost: false }, 'copy forward select', 'details'],
  [
    'a missing file',
    { fileTarget: { ...file, isAvailable: false }, hasText: false },
    'reply file-fetch forward select',
    'pin add-to-list file-copy-name details',
  ],
  [
    'an own file with a caption',
    { fileTarget: { ...file, canEditInfo: true }, canEdit: true },
    'reply file-save forward edit select',
    'pin add-to-list copy file-share file-info file-copy-name details',
  ],
])('offers the right message menu items for %s', (_, offer, first, more) => {
  // The merge is shallow, so a case that gives fileTarget must give a whole one, hence the spreads
  // of file above.
  const pages = [firstPageItems, morePageItems].map((page) => page({ ...TEXT, ...offer }))
  expect(pages.map((items) => items.map(({ action }) => action).join(' '))).toEqual([first, more])
})
