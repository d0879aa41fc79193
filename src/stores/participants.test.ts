import { expect, test } from 'vitest'
import { fakeStores } from '@test/support/fakes/stores'

test('reads again when a member who stays connected was last heard', () => {
  const { contract, participants } = fakeStores()
  let lastHeard = 1000
  contract.push('presence', ({ chat }) => ({
    chatId: chat,
    presence: [{ id: 'did:boris', state: 'away', lastHeard }],
  }))
  participants.loadParticipants('tea')
  lastHeard = 2000
  participants.loadParticipants('tea')
  expect(participants.lastSeenOf('did:boris')).toEqual(new Date(2000))
  expect(contract.watched('presence')).toHaveLength(1)
})
