/*
 * Checks that a node record with a complete contact card comes out of the profile reader with the
 * card's optional pass intact.
 */
import { expect, it } from 'vitest'
import { nodeProfileValue } from './account'

it("keeps the contact card's pass, without which a link's opener counts as a stranger", () => {
  const card = {
    did: 'did:kiv:avatar-anna',
    coldPublicKey: 'cold',
    hotPublicKey: 'hot',
    proof: 'proof',
    mailboxPublicKey: 'mailbox',
    pass: 'pass',
  }
  const self = { id: card.did, name: 'Anna' }
  expect(nodeProfileValue({ self, card })).toMatchObject({ card })
})
