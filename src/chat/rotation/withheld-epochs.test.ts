/*
 * Checks to whom Boris may give the keys of his current epoch, depending on what his own log and
 * seats hold. In the first test, Anna's device makes the removals and rotations, and their key
 * rows and events reach Boris piece by piece, with the verdicts asked for in between. The second
 * starts from a rotation of his own that claims a removal which he never logged. What Boris has
 * stored carries over from one expectation to the next, so the steps cannot be reordered.
 */
import { expect, it } from 'vitest'
import { Writer } from '@test/support/chat/writer'
import { UNANNOUNCED } from '@/keys/epochs/chat-key-records'
import { mayGiveEpoch } from './withheld-epochs'

it('withholds the keys of a removal from outsiders until the removal has arrived', async () => {
  const people = await Promise.all(['anna', 'boris', 'vera'].map((name) => Writer.named(name)))
  const [anna, boris, vera] = people as [Writer, Writer, Writer]
  const chat = await anna.chat('basic')
  for (const member of people) await anna.seat(chat, member, { roles: ['creator'] })
  const remove = async () => {
    await anna.seat(chat, vera, { isActive: true })
    anna.service.permissions.clearCache()
    await anna.service.removeParticipant(chat, vera.avatar.did)
    const log = await anna.db.eventsOfTypes(chat, ['R', 'CK'])
    // The removal is made before its rotation, and the destructuring below relies on that order.
    return log.sort((a, b) => a.timestamp - b.timestamp)
  }
  const learnKeys = async (reason?: string) => {
    const rows = await anna.db.chatKeys.toArray()
    // Boris gets the key rows without the events behind them. Unless a reason is passed, the rows
    // keep their own.
    await boris.db.chatKeys.bulkPut(rows.map((row) => ({ ...row, ...(reason && { reason }) })))
    boris.service.keys.chatKeys.invalidateChat(chat)
  }
  const giftsOfBoris = async () => {
    const epoch = (await boris.service.keys.chatKeys.currentEpochForAnswer(chat))!
    const verdicts = people.map(({ avatar }) =>
      mayGiveEpoch(boris.service, chat, avatar.did, epoch),
    )
    return Promise.all(verdicts)
  }

  const [removal, rotation] = await remove()
  await learnKeys(UNANNOUNCED)
  // No rotation in his log announces these keys yet, so even Anna is refused.
  expect(await giftsOfBoris()).toEqual([false, false, false])
  await boris.db.addRawEvent(rotation!)
  // The rotation wraps its keys for Anna and Boris but not for Vera, and no applied removal
  // explains it.
  expect(await giftsOfBoris()).toEqual([true, true, false])
  await boris.db.addRawEvent({ ...removal!, materialized: false })
  // A removal that is logged but not applied explains nothing yet.
  expect(await giftsOfBoris()).toEqual([true, true, false])
  await boris.db.saveRawEvent(removal!)
  expect(await giftsOfBoris()).toEqual([true, true, true])

  // The removal was refused before her join had arrived, and has yet to take its effect.
  await boris.seat(chat, anna, { roles: ['creator'] })
  // This seat is older than the removal, which Anna has the right to make, so Vera is refused
  // until it ends.
  await boris.seat(chat, vera)
  expect(await giftsOfBoris()).toEqual([true, true, false])
  // With no seat left to end, the last refusal has to come from the new rotation alone.
  await boris.db.chatIntroductions.clear()

  // An earlier removal must not stand in for a later one, nor a later epoch let her in.
  const [, newRotation] = (await remove()).filter(({ envelopeType }) => envelopeType === 'CK')
  // The current epoch is now later than the one of `newRotation`, which must still count against
  // Vera.
  await anna.service.rotateChatKey(chat, 'test')
  await learnKeys()
  await boris.db.addRawEvent(newRotation!)
  // The first removal cannot explain `newRotation`, because the first rotation lies between the
  // two.
  expect(await giftsOfBoris()).toEqual([true, true, false])
})

it('gives keys to a guest although a member without the right to remove them claims to have done so', async () => {
  const people = await Promise.all(['anna', 'boris', 'vera'].map((name) => Writer.named(name)))
  const [anna, boris, vera] = people as [Writer, Writer, Writer]
  const chat = await boris.chat('basic')
  await boris.seat(chat, anna, { roles: ['creator'] })
  await boris.seat(chat, boris)
  await boris.service.rotateChatKey(chat, 'removal')
  // She is seated after the rotation, so it has no key for her, but Boris may not remove a guest
  // of Anna's.
  await boris.seat(chat, vera, { inviterDid: anna.avatar.did })
  const epoch = (await boris.service.keys.chatKeys.currentEpochForAnswer(chat))!
  const mayGive = () => mayGiveEpoch(boris.service, chat, vera.avatar.did, epoch)
  expect(await mayGive()).toBe(true)
  // As her inviter, Boris could have removed her, so his claim now counts.
  await boris.seat(chat, vera, { inviterDid: boris.avatar.did })
  expect(await mayGive()).toBe(false)
  // That removal would not end a seat that she has taken since.
  const introducedAt = new Date(Date.now() + 1000)
  // The seat begins a second from now, later than the rotation, which therefore cannot have shut
  // her out.
  await boris.seat(chat, vera, { inviterDid: boris.avatar.did, introducedAt })
  expect(await mayGive()).toBe(true)
})
