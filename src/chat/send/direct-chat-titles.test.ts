import { expect, test } from 'vitest'
import { Writer } from '@test/support/chat/writer'
import { abbreviateDid } from '@/protocol/crypto/did'
import { newChatRow } from '@/storage/new-chat-row'
import { resolveDirectChatTitles } from './direct-chat-titles'

test('titles a direct chat with the peer’s nickname or their name from any chat', async () => {
  const { db, service } = await Writer.named('anna')
  const chat = newChatRow
  const seat = (chatId: string, avatarDid: string, avatarName: string, isActive = true) => ({
    id: chatId + avatarDid,
    chatId,
    avatarId: avatarDid,
    avatarDid,
    avatarName,
    hotPublicKey: '',
    isActive,
    introducedAt: new Date(),
  })
  await db.chats.bulkPut([
    chat('mine', { creatorDid: 'anna', targetDid: 'boris' }),
    chat('theirs', { creatorDid: 'vera', targetDid: 'anna' }),
    chat('nicknamed', { creatorDid: 'anna', targetDid: 'gleb' }),
    chat('not joined', { creatorDid: 'anna', targetDid: 'vera' }),
    chat('unknown', { creatorDid: 'anna', targetDid: 'nobody' }),
    chat('left', { creatorDid: 'dima', targetDid: 'anna' }),
  ])
  await db.chatIntroductions.bulkPut([
    seat('mine', 'anna', 'Anna'),
    seat('mine', 'boris', 'Boris'),
    seat('theirs', 'vera', 'Vera'),
    seat('nicknamed', 'gleb', 'Gleb'),
    seat('not joined', 'anna', 'Anna'),
    seat('not joined', 'vera', abbreviateDid('vera')),
    seat('other', 'nobody', 'Gone', false),
    seat('left', 'dima', 'Dima', false),
  ])
  const titles = async () => {
    const nicknames = new Map([['gleb', 'Uncle']])
    return resolveDirectChatTitles(service, await db.chats.toArray(), 'anna', nicknames)
  }
  const expected = new Map([
    ['mine', 'Boris'],
    ['theirs', 'Vera'],
    ['nicknamed', 'Uncle'],
    ['not joined', 'Vera'],
    ['left', 'Dima'],
  ])
  expect(await titles()).toEqual(expected)

  // The only chat that names somebody who has not joined yet.
  await service.purgeChat('theirs')
  expected.delete('theirs')
  expect(await titles()).toEqual(expected)
})
