/*
 * Checks that two pages in one browser context, which share Anna's account, agree with Boris on a
 * group's members and current key. `agreeOn` runs after each change of the group and asks both of
 * her pages, retrying until they match. At the end her first page is closed, so the second has to
 * receive messages on its own.
 */
import { expect } from 'vitest'
import { EngineClient, test, until } from './support/engines'

test('two tabs of one person know the same', async ({ client }) => {
  const [anna, boris, vera] = [await client('anna'), await client('boris'), await client('vera')]
  const other = await new EngineClient('anna', await anna.page.context().newPage()).open()
  const chat = await boris.create({
    chatName: 'Tea',
    chatType: 'group',
    encryptionMode: 'basic',
    inviteMode: 'open',
  })
  const keyOf = (each: EngineClient) =>
    each.do(async (id) => (await engine.service.keys.chatKeys.getCurrentMetaKey(id))?.id, chat)
  const agreeOn = async (count: number) => {
    for (const tab of [anna, other])
      await until(async () => {
        expect(await tab.members(chat)).toHaveLength(count)
        expect(await keyOf(tab)).toBe(await keyOf(boris))
      })
  }
  await boris.admit(anna, chat)
  await agreeOn(2)
  await boris.admit(vera, chat)
  await agreeOn(3)
  await boris.do(([id, did]) => engine.service.removeParticipant(id, did), [
    chat,
    vera.did,
  ] as const)
  await agreeOn(2)

  await anna.page.close()
  await vera.say(chat, 'I am still here')
  await boris.say(chat, 'Good night')
  // Vera was removed before she wrote, so the complete list must be Boris's line alone.
  await until(async () => {
    const texts = (await other.messages(chat)).map(({ text }) => text)
    expect(texts).toEqual(['Good night'])
  })
  expect([...anna.complaints, ...other.complaints]).toEqual([])
})
