/*
 * Checks how direct chats get their titles from stored chat rows, member seats and the user's
 * nicknames. The single test stores one chat per case, resolves the titles in one call and
 * compares the whole map, so a chat that should stay untitled fails it by having an entry. It then
 * purges a chat and resolves again, because a name known from there has to outlive it.
 */
import { expect, test } from 'vitest'
import { Writer } from '@test/support/chat/writer'
import { abbreviateDid } from '@/protocol/crypto/did'
import { newChatRow } from '@/storage/new-chat-row'
import { resolveDirectChatTitles } from './direct-chat-titles'

test('titles a direct chat with the peer’s nickname or their name from any chat', async () => {
  const { avatar, db, service } = await Writer.named('anna')
  await db.avatars.update(avatar.id, { did: 'anna' })
  const chat = newChatRow
  const invited = (chatId: string, avatarDid: string, avatarName: string, isActive = true) => ({
    id: chatId + avatarDid,
    chatId,
    avatarId: avatarDid,
    avatarDid,
    avatarName,
    hotPublicKey: '',
    isActive,
    introducedAt: new Date(2),
  })
  // Differs from an invitation in hotPublicKey alone, which stands here for having joined.
  const seat = (...[chatId, did, name, isActive]: Parameters<typeof invited>) => ({
    ...invited(chatId, did, name, isActive),
    hotPublicKey: 'hot',
  })
  await db.chats.bulkPut([
    chat('mine', { creatorDid: 'anna', targetDid: 'boris' }),
    chat('theirs', { creatorDid: 'vera', targetDid: 'anna' }),
    chat('nicknamed', { creatorDid: 'anna', targetDid: 'gleb' }),
    chat('not joined', { creatorDid: 'anna', targetDid: 'vera' }),
    chat('unknown', { creatorDid: 'anna', targetDid: 'nobody' }),
    chat('left', { creatorDid: 'dima', targetDid: 'anna' }),
    chat('renamed', { creatorDid: 'anna', targetDid: 'zoya', name: 'Zoya' }),
    chat('by card', { creatorDid: 'anna', targetDid: 'fedor', name: 'Fedor' }),
  ])
  // For 'renamed', Zoya is only invited, so other chats are searched: 'b group' (profileAt 4)
  // beats 'c group' (3), while 'a group' and the invitation in 'd group' do not count. Fedor has
  // no seat in 'by card', and 'a group' is not current, so the name given to the chat wins over
  // Fedya.
  await db.chatIntroductions.bulkPut([
    seat('mine', 'anna', 'Anna'),
    seat('mine', 'boris', 'Boris'),
    seat('theirs', 'vera', 'Vera'),
    seat('nicknamed', 'gleb', 'Gleb'),
    seat('not joined', 'anna', 'Anna'),
    invited('not joined', 'vera', abbreviateDid('vera')),
    invited('other', 'nobody', 'Gone', false),
    seat('left', 'dima', 'Dima', false),
    invited('renamed', 'zoya', 'Zoya'),
    // Anna has left this group, so the names there may be old.
    seat('a group', 'anna', 'Anna', false),
    seat('a group', 'zoya', 'Zoyka'),
    seat('a group', 'fedor', 'Fedya'),
    seat('b group', 'anna', 'Anna'),
    { ...seat('b group', 'zoya', 'Zoya Petrova'), profileAt: new Date(4) },
    // Her new name has not arrived here yet.
    { ...seat('c group', 'zoya', 'Zoya'), profileAt: new Date(3) },
    invited('d group', 'zoya', 'Mallory'),
  ])
  const titles = async () => {
    const nicknames = new Map([['gleb', 'Uncle']])
    return resolveDirectChatTitles(service, await db.chats.toArray(), 'anna', nicknames)
  }
  // 'unknown' has no entry, as the one row that names its peer is an inactive invitation.
  const expected = new Map([
    ['mine', 'Boris'],
    ['theirs', 'Vera'],
    ['nicknamed', 'Uncle'],
    ['not joined', 'Vera'],
    ['left', 'Dima'],
    ['renamed', 'Zoya Petrova'],
    ['by card', 'Fedor'],
  ])
  expect(await titles()).toEqual(expected)

  // The only chat that names somebody who has not joined yet.
  await service.purgeChat('theirs')
  expected.delete('theirs')
  // 'not joined' must still read Vera. Her seat there held just an abbreviated DID, so the name
  // has to be copied into it before the rows of 'theirs' are gone.
  expect(await titles()).toEqual(expected)
})
