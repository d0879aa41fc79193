/*
 * Checks which refusal code and which words come out of refusalFromError for errors about the
 * user's keys, using real error objects.
 */
import { expect, it } from 'vitest'
import { HotKeyPendingError } from '@/keys/identity/hot-key-pending'
import { translate } from '@/locales'
import { refusalWords } from '@/locales/refusal-words'
import { VaultLockedError } from '@/keys/sealed/sealing'
import { refusalFromError } from './refusals'

it('names locked keys, unless the command has a code of its own for them', () => {
  const error = new VaultLockedError('vault')
  expect(refusalFromError(error)).toMatchObject({ code: 'keys-locked' })
  // The mapper is asked before the built-in key codes, so its answer replaces keys-locked for the
  // same error.
  const codeOf = () => 'password-required' as const
  expect(refusalFromError(error, codeOf)).toMatchObject({ code: 'password-required' })
})

it('says that a command waits for the hot key of another device', () => {
  const refusal = refusalFromError(new HotKeyPendingError('chat'))
  expect(refusalWords(refusal, translate)).toBe(translate('refusal.hot_key_pending'))
})
