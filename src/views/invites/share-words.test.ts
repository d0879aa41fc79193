/*
 * Checks where the chat's name may appear in the words that go out with an invite link.
 */
import { expect, it } from 'vitest'
import { translate } from '@/locales'
import '@/locales/on-demand'
import { shareWords } from './share-words'

it('names a group or channel, but not the person of a direct chat, who may have a nickname', () => {
  // Subject, text and body are joined, so the name is found in whichever of them it appears.
  const wordsFor = (isDirect: boolean, isPublic: boolean) =>
    Object.values(shareWords({ chatName: 'Granny', isDirect, isPublic }, translate)).join('\n')
  expect(wordsFor(true, false)).not.toContain('Granny')
  expect(wordsFor(false, false)).toContain('Join my encrypted chat "Granny" on KIV')
  expect(wordsFor(false, true)).toContain('Join my channel "Granny" on KIV')
})
