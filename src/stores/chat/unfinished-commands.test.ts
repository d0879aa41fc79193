/*
 * Plays a page that is closed too early with a client whose commands get no answer, then lets a
 * second client finish the work from the notes left in localStorage. The first test covers plain
 * commands, where a later one replaces an earlier one for the same target. The second covers
 * removals, which are checked against the current members before they are repeated. Both start
 * with an empty in-memory storage.
 */
import { expect, it, onTestFinished, vi } from 'vitest'
import { fakeContract } from '@test/support/fakes/contract'
import { MemoryStorage } from '@test/support/memory-storage'
import { commandUntilDone, finishCommands, removeMemberUntilDone } from './unfinished-commands'

it('runs a command again if the page was closed before its answer, and only then', async () => {
  vi.stubGlobal('localStorage', new MemoryStorage())
  onTestFinished(() => void vi.unstubAllGlobals())
  const closedPage = { command: () => new Promise<never>(() => {}) }
  void commandUntilDone(closedPage, 'chat.pin', { chat: 'dev:tea', pinned: false })
  // Without an explicit target, the key is made of name and chat, `chat.pin:dev:tea`, so this
  // overwrites the note of the line before. The mute gets a key of its own.
  void commandUntilDone(closedPage, 'chat.pin', { chat: 'dev:tea', pinned: true })
  void commandUntilDone(closedPage, 'chat.mute', { chat: 'dev:tea', until: 5 })
  const reaction = { chat: 'dev:tea', message: 'm1', emoji: '👍' }
  // Removing and adding share the target `m1 👍`. With the default targets, both would be kept and
  // run again.
  void commandUntilDone(closedPage, 'reaction.remove', reaction, 'm1 👍')
  void commandUntilDone(closedPage, 'reaction.add', reaction, 'm1 👍')

  const command = vi.fn(async () => ({ ok: true, value: {} }) as never)
  finishCommands({ command })
  await vi.waitFor(() => expect(localStorage).toHaveLength(0))
  expect(command.mock.calls).toEqual([
    ['chat.pin', { chat: 'dev:tea', pinned: true }],
    ['chat.mute', { chat: 'dev:tea', until: 5 }],
    ['reaction.add', reaction],
  ])
  // The answers have cleared the notes by now, so this pass finds no key to run.
  finishCommands({ command })
  expect(command).toHaveBeenCalledTimes(3)
})

it('removes whom a closed page was removing, but nobody who has left since and come back', async () => {
  vi.stubGlobal('localStorage', new MemoryStorage())
  // Without Web Locks, each copy of the modules has its own locks, as each page has.
  vi.stubGlobal('navigator', {})
  onTestFinished(() => void vi.unstubAllGlobals())
  const closedPage = { command: () => new Promise<never>(() => {}) }
  for (const did of ['did:boris', 'did:clara'])
    void removeMemberUntilDone(closedPage, { chat: 'dev:tea', did, joinedAt: 5 })
  // Makes the import below load a second copy of the module, which plays the next page.
  vi.resetModules()
  const { finishRemovals } = await import('./unfinished-commands')

  const { client, asked, push } = fakeContract()
  const member = (did: string, joinedAt: number) => ({
    did,
    avatarId: did,
    hotPublicKey: '',
    joinedAt: new Date(joinedAt),
    isCreator: false,
  })
  // Boris still has the noted join time, 5, and is removed. Clara's is 6, so she has joined anew:
  // her note goes without a command.
  const active = [member('did:boris', 5), member('did:clara', 6)]
  push('members', ({ chat }) => ({ chatId: chat, active, former: [], loaded: true }))
  await finishRemovals(client)
  expect(asked).toMatchObject([
    { name: 'member.remove', params: { chat: 'dev:tea', did: 'did:boris' } },
  ])
  expect(localStorage).toHaveLength(0)
})
