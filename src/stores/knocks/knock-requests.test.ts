/*
 * Pushes knocks and block lists through a fake contract and checks which senders remain in the
 * computed request list after each change.
 */
import { expect, it } from 'vitest'
import { fakeStores } from '@test/support/fakes/stores'
import { useKnockRequests } from './knock-requests'

it('hides the request of a person for as long as they are blocked', () => {
  const { contract } = fakeStores()
  const knockOf = (id: string) => ({ id, from: { id, name: id }, text: 'Tea?', at: '' })
  contract.push('knocks', { knocks: [knockOf('boris'), knockOf('clara')] })
  const { requests } = useKnockRequests()
  const senders = () => requests.value.map(({ senderDid }) => senderDid)
  contract.push('blocked', { blocked: [{ did: 'boris', ts: 1 }] })
  expect(senders()).toEqual(['clara'])
  // The knocks are not pushed again, so boris returns only if blocking hid his request without
  // dropping it.
  contract.push('blocked', { blocked: [] })
  expect(senders()).toEqual(['boris', 'clara'])
})
