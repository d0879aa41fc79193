/*
 * Calls `resendRemoval` directly, in virtual time, and watches which frames the remover sends. One
 * case limits how many logged changes are opened on the way to the removal, the other has two
 * removals in quick succession.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { groupOf } from '@test/support/chat/group'
import { testRelay } from '@test/support/relay/relay-client'
import { useVirtualTime } from '@test/support/virtual-time'
import { resendRemoval } from './resend-removal'

beforeEach(useVirtualTime)

it('finds the removal that somebody has missed without decrypting the key changes before her absence', async () => {
  const { chat, all } = await groupOf(await testRelay(), ['anna', 'vera'])
  const [{ service }, vera] = all
  for (let times = 0; times < 5; times++) await service.rotateChatKey(chat, 'manual')
  vera.fuse.blow()
  await service.removeParticipant(chat, vera.did)

  const decrypted = vi.spyOn(service.keys.chatKeys, 'openUnderAnyEpoch')
  const sent = vi.spyOn(service.wsAdapter, 'sendTransportEnvelopeNoAck')
  // The key changes are older than her absence, even with the day that is added for clocks that differ.
  const since = Date.now() + 2 * 86_400_000
  await resendRemoval(service, chat, { T: 'SQ', S: vera.did, since }, null)
  // The removal, and the new key that followed it.
  expect(sent).toHaveBeenCalledTimes(2)
  // The search runs from the newest change back and ends at the first row after the removal that
  // is older than `since` less a day, here tomorrow. Reading on would open the five manual
  // rotations as well.
  expect(decrypted.mock.calls.length).toBeLessThan(5)
})

it('tells somebody at once who is removed again soon after a return', async () => {
  const { chat, all } = await groupOf(await testRelay(), ['anna', 'vera'])
  const [{ service, db }, { did, fuse }] = all
  fuse.blow()
  const sent = vi.spyOn(service.wsAdapter, 'sendTransportEnvelopeNoAck')
  const start = Date.now()
  const removeAndTell = async () => {
    await service.removeParticipant(chat, did)
    await resendRemoval(service, chat, { T: 'SQ', S: did, since: start }, null)
  }
  await removeAndTell()
  await service.announceInvitee(chat, { inviteeDid: did })
  // The first removal was already sent once, and must now go out again with the second.
  sent.mockClear()
  await removeAndTell()
  const removals = await db.eventsOfTypes(chat, ['R'])
  expect(removals).toHaveLength(2)
  expect(sent.mock.calls.map(([{ id }]) => id)).toEqual(
    expect.arrayContaining(removals.map(({ id }) => id)),
  )
  // The 30-second pause is kept per time of removal, so the second one does not wait for the
  // first.
  expect(Date.now() - start).toBeLessThan(10_000)
})
