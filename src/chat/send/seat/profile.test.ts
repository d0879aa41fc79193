/*
 * Runs chat clients against a test relay and checks that a changed name, language or picture
 * reaches the other members of a chat, and that an identity takes back what its seats announced. A
 * typical test builds a chat with twoMembers, changes one side through updateAvatar and polls the
 * other side's membership cache, because delivery is asynchronous. Failures are forced by spying
 * on the key services, and what could not be sent has to follow later. The adoption tests go the
 * other way: they write an older state into the avatars table and look at what the announced seat
 * makes of it.
 */
import { expect, it, vi } from 'vitest'
import { switchIdentity } from '@test/support/fakes/chat-ports'
import { adoptAnnouncedPictures } from '@/account/identity/adopt-avatar-image-file'
import {
  languageIsNewer,
  reissueLanguageJoins,
  seatLanguagePlan,
} from '@/account/identity/languages'
import {
  adoptAnnouncedNames,
  adoptAvatarImage,
  languageChange,
  type ProfileChanges,
} from '@/account/identity/profile-changes'
import { clockOffsets } from '@/storage/messages/relay-clock'
import { ChatClient } from '@test/support/chat/chat-client'
import { updateAvatar } from '@test/support/chat/update-avatar'
import { twoMembers } from '@test/support/files/file-members'
import { makeIdentity } from '@test/support/identity'
import { until } from '@test/support/until'
import { pictureFiles } from '../../rosters/picture-files'
import { AvatarPictures } from '../../rosters/pictures'

/**
 * The decoded bytes begin with the GIF signature, which is why the stored file is expected to have
 * the type image/gif although no type is passed along.
 */
const PICTURE = btoa('GIF89a and some pixels')

const depsOf = ({ db, service }: ChatClient) => ({ db, seats: service.seatAnnouncer() })

/**
 * Reads the viewer's cache without loading it, so the result can be undefined until the membership
 * is there. Callers therefore poll it inside until.
 */
const memberAt = (viewer: ChatClient, chat: string, { did }: ChatClient) =>
  viewer.service.state.membershipCache.resolveMember(chat, did)

/**
 * A seat carries its picture either inline or as a reference to a file. This waits until the
 * viewer knows one of the two, returns an inline picture as it is and loads the other through the
 * viewer's own service, so a file that the viewer cannot fetch or decrypt fails the test.
 */
async function pictureAt(viewer: ChatClient, chat: string, owner: ChatClient) {
  const member = await until(() => {
    const found = memberAt(viewer, chat, owner)
    expect(found?.avatarImage ?? found?.avatarImageFile).toBeTruthy()
    return found!
  })
  const pictures = new AvatarPictures()
  pictures.files = pictureFiles(viewer.service)
  return member.avatarImage ?? pictures.avatarPictureBytes(chat, member.avatarImageFile!)
}

const MODES = [
  { encryptionMode: 'basic', inviteMode: 'open' },
  { encryptionMode: 'enhanced' },
] as const

it.each(MODES)('members follow a changed profile in a $encryptionMode chat', async (mode) => {
  const { relay, anna, boris, chat } = await twoMembers(mode)
  const change = (changes: object) => updateAvatar(depsOf(anna), anna.avatar.id, changes)
  // A profile is announced by repeating the join, which must not show up as another line about
  // somebody joining. The count from before the changes is compared with the one after them.
  const joinLines = () => boris.db.messagesView.where({ type: 'avatar_introduction' }).count()
  const linesBefore = await joinLines()

  // An empty list means that no chat was left without the news.
  expect(await change({ image: PICTURE })).toEqual({ unannounced: [] })
  await change({ name: 'Annie', ...languageChange('de') })
  await until(() =>
    expect(memberAt(boris, chat, anna)).toMatchObject({ name: 'Annie', language: 'de' }),
  )
  expect(await pictureAt(boris, chat, anna)).toBe(PICTURE)
  // An array in toMatchObject has to match in length too, so this also proves that the change of
  // name did not store the picture a second time.
  expect(await anna.db.fileMetadata.toArray()).toMatchObject([
    { role: 'avatar', mime: 'image/gif' },
  ])
  expect(await joinLines()).toBe(linesBefore)

  const clara = await ChatClient.named('clara', relay)
  await anna.admit(clara, chat)
  if (mode.encryptionMode === 'enhanced') {
    // What was encrypted for the earlier members stays closed to Clara, until the next change.
    await until(() => expect(memberAt(anna, chat, clara)?.hotPublicKey).toBeTruthy())
    // Changes just the name. The picture has to become readable to Clara along with it, although
    // it was not touched.
    await change({ name: 'Ann' })
  }
  expect(await pictureAt(clara, chat, anna)).toBe(PICTURE)

  // An empty image removes the picture, and the members have to drop the reference to its file.
  await change({ image: '' })
  await until(() => expect(memberAt(boris, chat, anna)?.avatarImageFile).toBeUndefined())
})

it('members store the new name with the last message, which the chat list shows at the next start', async () => {
  const { anna, boris, chat } = await twoMembers(MODES[0])
  const author = async () => (await boris.db.chats.get(chat))?.lastMessageSenderName
  // Boris's chat row has to hold the old name first. Otherwise the later check could pass without
  // showing that a rename rewrites a row whose last message stays the same.
  await anna.service.sendMessage('Hello', chat)
  await until(async () => expect(await author()).toBe('anna'))
  await updateAvatar(depsOf(anna), anna.avatar.id, { name: 'Annie' })
  await until(async () => expect(await author()).toBe('Annie'))
})

it.each(['online', 'away'])(
  'a member who was %s does not read that somebody with a new name joins whose join is erased by now',
  async (place) => {
    const { relay, anna, boris, chat } = await twoMembers(MODES[0])
    const { db, service } = boris
    await db.chats.update(chat, { retention: { horizonDays: 30 } })
    // The join is moved back 60 days, twice the horizon of 30, so its line counts as expired and
    // must not be written anew when the repeated join arrives.
    const introducedAt = new Date(Date.now() - 60 * 86_400_000)
    await db.chatIntroductions.where({ chatId: chat }).modify({ introducedAt })
    await db.messagesView.clear()
    // The cached membership still has the original introducedAt. Dropping it forces a reload from
    // the rows changed above.
    service.state.membershipCache.delete(chat)

    // Keeps Boris disconnected while the name is announced. The later cut without a duration lets
    // him return and catch up, which tests the same rule on events fetched afterwards.
    if (place === 'away') relay.client('boris').cut({ outMs: Infinity })
    await updateAvatar(depsOf(anna), anna.avatar.id, { name: 'Annie' })
    if (place === 'away') relay.client('boris').cut()
    const isApplied = async () => {
      await service.state.membershipCache.ensureLoaded(chat, db)
      expect(memberAt(boris, chat, anna)?.name).toBe('Annie')
      // An empty message list proves nothing while events still wait to be applied, so this waits
      // until none are left.
      expect(await db.rawEvents.filter(({ materialized }) => !materialized).count()).toBe(0)
    }
    await until(isApplied)
    expect(await db.messagesView.toArray()).toEqual([])
  },
)

it('a newcomer brings a picture along', async () => {
  const { relay, anna, boris, chat } = await twoMembers(MODES[0])
  const clara = await ChatClient.named('clara', relay)
  // Sets the picture in the loaded identity and in its row, without updateAvatar, so that nothing
  // but the join itself can bring it to Boris.
  clara.avatar.image = PICTURE
  await clara.db.avatars.update(clara.avatar.id, { image: PICTURE })
  await anna.admit(clara, chat)
  expect(await pictureAt(boris, chat, clara)).toBe(PICTURE)
})

it('a channel shows the new picture of a reader', async () => {
  const { anna, boris, chat } = await twoMembers({ ...MODES[0], chatType: 'channel' })
  await updateAvatar(depsOf(boris), boris.avatar.id, { image: PICTURE })
  expect(await pictureAt(anna, chat, boris)).toBe(PICTURE)
})

it('reports a chat that was not told, and tells it the language later', async () => {
  const { anna, boris, chat } = await twoMembers()
  // Without a signature no join can be sent, so the chat ends up in unannounced while the language
  // is still saved locally for the later attempt.
  const proof = vi.spyOn(anna.service.keys.hotKeys, 'signData').mockRejectedValue(new Error('No'))
  const outcome = await updateAvatar(depsOf(anna), anna.avatar.id, languageChange('de'))
  expect(outcome).toEqual({ unannounced: [chat] })
  proof.mockRestore()

  // The list limits which chats are looked at: an unknown id sends nothing, the real one sends one
  // join, and a repetition finds the seat up to date and sends none.
  expect(await reissueLanguageJoins(depsOf(anna), ['other'])).toEqual({ sent: 0, failed: 0 })
  expect(await reissueLanguageJoins(depsOf(anna), [chat])).toEqual({ sent: 1, failed: 0 })
  await until(() => expect(memberAt(boris, chat, anna)?.language).toBe('de'))
  expect(await reissueLanguageJoins(depsOf(anna), [chat])).toEqual({ sent: 0, failed: 0 })
})

it('announces a name that was changed while the keys were locked once they are unlocked', async () => {
  const { anna, boris, chat } = await twoMembers()
  const unlock = await anna.lockKeys()
  const outcome = await updateAvatar(depsOf(anna), anna.avatar.id, { name: 'Annie' })
  expect(outcome).toEqual({ unannounced: [chat] })
  // Nothing calls updateAvatar again. Unlocking alone has to trigger the announcement that was
  // held back.
  await unlock()
  await until(() => expect(memberAt(boris, chat, anna)?.name).toBe('Annie'))
})

it('announces a name that was changed while the hot key was being replaced', async () => {
  const { anna, boris, chat } = await twoMembers()
  const { hotKeyPending } = anna.service.keys
  // Marks the chat as waiting for the new hot key. The empty list below ends that state, and the
  // name has to go out by itself.
  hotKeyPending.replace([chat])
  const outcome = await updateAvatar(depsOf(anna), anna.avatar.id, { name: 'Annie' })
  expect(outcome).toEqual({ unannounced: [chat] })
  hotKeyPending.replace([])
  await until(() => expect(memberAt(boris, chat, anna)?.name).toBe('Annie'))
})

it('does not bring back a member who leaves while a new name is being announced', async () => {
  const { anna, boris, chat } = await twoMembers()
  const { coldKeys } = boris.service.keys
  // Keeps the real method before the spy takes its place, bound because it is called without its
  // object.
  const prove = coldKeys.proveOwnership.bind(coldKeys)
  vi.spyOn(coldKeys, 'proveOwnership').mockImplementation(async (...args) => {
    // Leaves in the middle of the announcement, when the proof is requested but the join is not
    // sent yet. The look into Anna's log stops further exits once one has arrived there.
    if (!(await anna.db.eventsOfTypes(chat, ['L'])).length) await boris.service.leaveChat(chat)
    return prove(...args)
  })
  await updateAvatar(depsOf(boris), boris.avatar.id, { name: 'Bo' })
  // Anna may apply the new name before the exit, which was sent first.
  const applied = async () =>
    (await anna.db.eventsOfTypes(chat, ['J', 'L'])).filter(({ materialized }) => materialized)
  // Four events are the two joins that formed the chat, the exit, and the join with the new name.
  // Waiting for them ensures that the late join was applied before the members are counted.
  await until(async () => expect(await applied()).toHaveLength(4))
  expect(await anna.members(chat)).toHaveLength(1)
})

it('does not bring back a member who leaves while a change of the profile waits for an earlier one', async () => {
  const { anna, boris, chat } = await twoMembers()
  const { coldKeys } = anna.service.keys
  const prove = coldKeys.proveOwnership.bind(coldKeys)
  // Affects just the first proof, so the exit falls between the two updates: the second one must
  // notice, when its turn comes, that the seat is gone.
  vi.spyOn(coldKeys, 'proveOwnership').mockImplementationOnce(async (...args) => {
    const proof = await prove(...args)
    await anna.service.leaveChat(chat)
    return proof
  })
  const seats = anna.service.seatAnnouncer()
  const renamed = { ...anna.avatar, name: 'Annie' }
  await Promise.all([seats.update(anna.avatar, chat), seats.update(renamed, chat)])
  expect(await anna.members(chat)).toHaveLength(1)
  await until(async () => expect(await boris.members(chat)).toHaveLength(1))
})

it('replaces the old name from an account file by the one announced since, but not a chosen one', async () => {
  const { anna, chat } = await twoMembers()
  const { db, avatar } = anna
  await updateAvatar(depsOf(anna), avatar.id, { name: 'Annie' })
  await until(() => expect(memberAt(anna, chat, anna)?.name).toBe('Annie'))
  // Puts the avatar row into the state an account file would leave, runs the adoption and returns
  // the resulting name.
  const nameAfter = async (restored: { name: string; nameAt: number }) => {
    await db.avatars.update(avatar.id, restored)
    await adoptAnnouncedNames(db)
    return (await db.avatars.get(avatar.id))?.name
  }
  // A nameAt of 0 marks a name nobody chose, so the announced 'Annie' replaces it. Even a nameAt
  // of 1 is enough to keep 'Ann'.
  expect(await nameAfter({ name: 'anna', nameAt: 0 })).toBe('Annie')
  expect(await nameAfter({ name: 'Ann', nameAt: 1 })).toBe('Ann')
})

it('gives an identity from an account file the picture announced since, unless it chose one', async () => {
  const { anna, chat } = await twoMembers()
  const { db, avatar } = anna
  await updateAvatar(depsOf(anna), avatar.id, { image: PICTURE })
  expect(await pictureAt(anna, chat, anna)).toBe(PICTURE)
  const pictures = new AvatarPictures()
  pictures.files = pictureFiles(anna.service)
  const imageAfter = async (restored: { image: string; imageStamp: number }) => {
    await db.avatars.update(avatar.id, restored)
    await adoptAnnouncedPictures({
      db,
      readPicture: (...file) => pictures.avatarPictureBytes(...file),
    })
    return (await db.avatars.get(avatar.id))?.image
  }
  // With a stamp of 0 the announced picture wins over an empty and an older image alike. With a
  // stamp of 1 the empty image counts as a choice and stays.
  expect(await imageAfter({ image: '', imageStamp: 0 })).toBe(PICTURE)
  expect(await imageAfter({ image: '', imageStamp: 1 })).toBe('')
  expect(await imageAfter({ image: 'older', imageStamp: 0 })).toBe(PICTURE)

  await updateAvatar(depsOf(anna), avatar.id, { image: '' })
  await until(() => expect(memberAt(anna, chat, anna)?.avatarImageFile).toBeUndefined())
  // A removal is adopted like a picture: the older image gives way to none, unless its stamp shows
  // a choice.
  expect(await imageAfter({ image: 'older', imageStamp: 0 })).toBe('')
  expect(await imageAfter({ image: 'chosen', imageStamp: 1 })).toBe('chosen')
})

it('leaves a chat in the name of an identity that is not the current one', async () => {
  const { anna, boris, chat } = await twoMembers()
  const work = await makeIdentity(boris.db, 'work', boris.service.keys.keyStore)
  await switchIdentity(boris.service, work)
  // The current identity is 'work' by now, so the exit has to be signed for the avatar passed in,
  // not for the current one.
  await boris.service.seatAnnouncer().leave(boris.avatar, chat)
  await until(() => expect(memberAt(anna, chat, boris)?.isActive).toBe(false))
})

it('prefers any announced language to a default, and the greater tag at equal times', () => {
  const languageAt = new Date(5)
  const seats = ['de', 'en'].map((tag) => ({
    chatId: tag,
    isActive: true,
    language: tag,
    languageAt,
  }))
  // Both seats have time 5, which beats the default's 0. Between equal times 'en' is greater than
  // 'de', so 'en' is adopted and the chat 'de' is behind.
  expect(seatLanguagePlan({ language: 'ru', languageAt: new Date(0) }, seats)).toEqual({
    adopt: { language: 'en', languageAt },
    behind: ['de'],
  })
})

it('prefers a later choice of language to one from a device with a fast clock', () => {
  const [fast, hour] = [Date.now(), 3_600_000]
  // The sample is in microseconds, hence the factor 1000. Both relay times lie an hour before the
  // device's, which makes the device one hour fast.
  const [sent, received] = [fast * 1000, (fast - hour) * 1000]
  clockOffsets.reset()
  const sample = { t1: sent, t2: received, t3: received, t4: sent }
  clockOffsets.noteRelaySample(sample, 'relay', ['dev'])
  const earlier = languageChange('ru') as Required<ProfileChanges>
  clockOffsets.reset()
  // One second later in real time, on a device with a correct clock. Uncorrected, the earlier
  // choice would look 3,599 seconds newer. Faking Date alone leaves timers running.
  vi.useFakeTimers({ now: fast - hour + 1000, toFake: ['Date'] })
  const later = languageChange('de') as Required<ProfileChanges>
  vi.useRealTimers()
  expect(languageIsNewer(later, earlier)).toBe(true)
})

it('adopts a picture from another device unless the own one is newer', async () => {
  const { db, avatar } = await ChatClient.named('anna')
  // At the equal stamp 5, 'b' replaces 'a', while 'c' with stamp 4 is older than the stored
  // picture and is ignored.
  for (const [image, stamp] of [
    ['a', 5],
    ['b', 5],
    ['c', 4],
  ] as const)
    await adoptAvatarImage(db, avatar.id, image, stamp)
  expect(await db.avatars.get(avatar.id)).toMatchObject({ image: 'b', imageStamp: 5 })
})
