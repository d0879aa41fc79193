/*
 * Checks through the engine, without the app's screens, that an invite link alone is enough to
 * join a chat. Anna creates the link, Boris describes it, joins, opens the chat and introduces
 * himself, and then both must see the same members and messages.
 */
import { expect } from 'vitest'
import { until } from '../support/until'
import { EngineClient, test } from './support/engines'

test('joins by invite link from a browser with no configured pool or relay', async ({
  client,
  person,
}) => {
  const anna = await client('anna')
  const boris = await new EngineClient('boris', await person('boris', {})).open()
  // The name contains characters with a meaning in URLs or JSON, such as `%`, `+`, `&` and
  // quotation marks. It must come back unchanged.
  const chat = await anna.create({
    chatName: 'Чай 100% + "co" & more',
    chatType: 'group',
    encryptionMode: 'basic',
    inviteMode: 'open',
  })
  const link = await anna.do(async (chatId) => {
    const params = { chat: chatId, password: 'tea', confirmed: true }
    const answer = await engine.client.command('invite.create', params)
    // A refusal returns its message in place of the link.
    return answer.ok ? answer.value.url : answer.message
  }, chat)

  const joined = await boris.do(async (url) => {
    const avatar = (await engine.db.avatars.toArray())[0]!
    // Describing and joining both need the link together with its password.
    const sealed = { link: url, password: 'tea' }
    const described = await engine.client.command('invite.describe', sealed)
    await engine.client.command('chat.join', { ...sealed, avatarId: avatar.id })
    const chatId = described.ok ? described.value.chatId! : ''
    await engine.service.opening.openChat(chatId, avatar.id, avatar.name, avatar.did)
    await engine.service.ensureIntroduced(avatar, chatId)
    return described.ok && described.value.chatName
  }, link)
  expect(joined).toBe('Чай 100% + "co" & more')
  await until(async () => {
    expect(await anna.members(chat)).toHaveLength(2)
    expect(await boris.members(chat)).toEqual(await anna.members(chat))
  })
  await boris.say(chat, 'Tea!')
  await until(async () => expect(await anna.messages(chat)).toMatchObject([{ text: 'Tea!' }]))
  expect([...anna.complaints, ...boris.complaints]).toEqual([])
})
