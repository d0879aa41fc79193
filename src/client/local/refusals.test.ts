import { expect, it } from 'vitest'
import { VaultLockedError } from '@/keys/sealed/sealing'
import { refusalFromError } from './refusals'

it('names locked keys, unless the command has a code of its own for them', () => {
  const error = new VaultLockedError('vault')
  expect(refusalFromError(error)).toMatchObject({ code: 'keys-locked' })
  const codeOf = () => 'password-required' as const
  expect(refusalFromError(error, codeOf)).toMatchObject({ code: 'password-required' })
})
