/*
 * Drives the participants store through a fake contract, whose pushed views and refused commands
 * stand for the answers of a real client.
 */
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
  // Loading the same chat again stops the earlier presence watch before it opens another, so one
  // remains.
  expect(contract.watched('presence')).toHaveLength(1)
})

test('reports a refused removal only while the member is still there', async () => {
  const { contract, participants } = fakeStores()
  const boris = { did: 'did:boris', joinedAt: new Date() }
  const push = (active: unknown[]) =>
    contract.push('members', { chatId: 'tea', active, former: [], loaded: true } as never)
  push([boris])
  participants.loadParticipants('tea')
  contract.refuse('member.remove', 'internal')
  await expect(participants.removeParticipant('tea', boris.did)).rejects.toThrow()
  // Once the loaded list no longer holds the member, `removeParticipant` ignores the command's
  // answer, so a refusal does not reject.
  push([])
  await participants.removeParticipant('tea', boris.did)
})
