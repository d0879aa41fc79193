/*
 * Checks that commands given through one user's client show up in the views of another user's
 * client. Commands run in Anna's page through `ask`, while `follow` subscribes in Boris's page and
 * gathers what his views deliver. After each command `sees` polls the gathered lines, so a step
 * has reached Boris before Anna takes the next one.
 */
import { expect } from 'vitest'
import type { CommandName, CommandParams, CommandValues } from '@/client/contract/types'
import { type EngineClient, test, until } from './support/engines'

/** Runs a client command in a user's page and returns its value. Throws if it is rejected. */
async function ask<Name extends CommandName>(
  person: EngineClient,
  name: Name,
  params: CommandParams[Name],
): Promise<CommandValues[Name]> {
  // The callback runs in the page, where `engine` exists, so the name and parameters have to be
  // passed in as an argument instead of being captured.
  const answer = await person.do(([command, given]) => engine.client.command(command, given), [
    name,
    params,
  ] as const)
  if (!answer.ok) throw new Error(`${name}: ${answer.code}, ${answer.message}`)
  return answer.value as CommandValues[Name]
}

/**
 * Watches a chat's timeline and reactions, and collects each distinct line in `globalThis.shown`.
 */
const follow = (person: EngineClient, chat: string) =>
  person.do((chatId) => {
    // A view may deliver the same message again with each update. The set drops such repeats and
    // keeps the order of first appearance, which the test compares.
    const shown = new Set<string>()
    const window = { chat: chatId, limit: 50 }
    engine.client.watch(
      'timeline',
      { ...window, win: 1 },
      ({ messages }) => {
        for (const { type, content, isDeleted } of messages)
          if (type === 'text') shown.add(isDeleted ? 'deleted' : content)
      },
      { as: 'chat.timeline' },
    )
    engine.client.watch(
      'reactions',
      window,
      ({ reactions }) => {
        for (const { emoji, senderName } of reactions) shown.add(`${senderName} ${emoji}`)
      },
      { as: 'chat.reactions' },
    )
    // Later calls into the page are separate functions, so they can reach the set only through a
    // global.
    Object.assign(globalThis, { shown })
  }, chat)

test("a message, edit, reaction and deletion sent as commands appear in another user's views", async ({
  client,
}) => {
  const [anna, boris] = [await client('anna'), await client('boris')]
  const creatorAvatarId = await anna.do(() => engine.service.identities.current()!.id)
  const creation = { name: 'Tea', poolSlug: 'dev', creatorAvatarId } as const
  const { chatId: chat } = await ask(anna, 'chat.create', {
    ...creation,
    encryptionMode: 'enhanced',
  })
  await anna.admit(boris, chat)
  // Sending starts once both sides hold the same two members.
  await until(async () => {
    const members = await anna.members(chat)
    expect(members).toHaveLength(2)
    expect(await boris.members(chat)).toEqual(members)
  })
  await follow(boris, chat)

  const expected: string[] = []
  const sees = (line: string) => {
    // The expected lines add up: after the edit Boris must have 'Tea?' and then 'Tea with lemon?',
    // with nothing extra in between.
    expected.push(line)
    return until(async () =>
      expect(
        await boris.do(() => [...(globalThis as unknown as { shown: Set<string> }).shown]),
      ).toEqual(expected),
    )
  }
  const { messageId: message } = await ask(anna, 'send', { chat, text: 'Tea?' })
  await sees('Tea?')
  await ask(anna, 'message.edit', { chat, message, text: 'Tea with lemon?' })
  await sees('Tea with lemon?')
  await ask(anna, 'reaction.add', { chat, message, emoji: '🦊' })
  await sees(`${anna.person} 🦊`)
  await ask(anna, 'message.delete', { chat, message })
  await sees('deleted')
  expect([...anna.complaints, ...boris.complaints]).toEqual([])
})
