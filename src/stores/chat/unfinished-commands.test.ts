import { expect, it, onTestFinished, vi } from 'vitest'
import { MemoryStorage } from '@test/support/memory-storage'
import { commandUntilDone, finishCommands } from './unfinished-commands'

it('runs a command again if the page was closed before its answer, and only then', async () => {
  vi.stubGlobal('localStorage', new MemoryStorage())
  onTestFinished(() => void vi.unstubAllGlobals())
  const closedPage = { command: () => new Promise<never>(() => {}) }
  void commandUntilDone(closedPage, 'chat.pin', { chat: 'dev:tea', pinned: false })
  void commandUntilDone(closedPage, 'chat.pin', { chat: 'dev:tea', pinned: true })
  void commandUntilDone(closedPage, 'chat.mute', { chat: 'dev:tea', until: 5 })

  const command = vi.fn(async () => ({ ok: true, value: {} }) as never)
  finishCommands({ command })
  await vi.waitFor(() => expect(localStorage).toHaveLength(0))
  expect(command.mock.calls).toEqual([
    ['chat.pin', { chat: 'dev:tea', pinned: true }],
    ['chat.mute', { chat: 'dev:tea', until: 5 }],
  ])
  finishCommands({ command })
  expect(command).toHaveBeenCalledTimes(2)
})
