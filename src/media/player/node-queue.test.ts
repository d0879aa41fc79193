/*
 * Checks when the local node takes over a queue and which sources it is offered, with a fake
 * contract that records the commands. Whether a node queue runs is module state, so it is ended
 * after each test.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { fakeContract } from '@test/support/fakes/contract'
import { chatStorePorts } from '@/stores/chat/ports'
import { endNodeQueue, startNodeQueue } from './node-queue'
import { playbackMode } from './playback-mode'

const song = {
  fileId: 'song',
  chatId: 'tea',
  queue: { source: { kind: 'playlist', chat: 'tea', owner: 'did:anna', name: 'rain' } },
} as const

let node: ReturnType<typeof fakeContract>
const sources = () =>
  node.asked.map(({ params }) => 'source' in params && params.source && params.source.kind)

beforeEach(() => {
  // On any other platform `startNodeQueue` gives up before it sends a command.
  vi.stubGlobal('kivShell', { platform: 'android', plugin: () => undefined })
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  node = fakeContract()
  chatStorePorts.fill({ contract: node.client })
})
afterEach(() => {
  endNodeQueue()
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

it('lets the node play the list, and tells it of another mode while it does', async () => {
  expect(await startNodeQueue(song, 'down')).toEqual({ chat: 'tea', file: 'song' })
  playbackMode.value = 'shuffle'
  await vi.waitFor(() => expect(node.asked.at(-1)?.params).toEqual({ mode: 'shuffle' }))
  endNodeQueue()
  playbackMode.value = 'down'
  // The watcher runs in a microtask. Without this wait the check below would pass even if the mode
  // were still forwarded.
  await Promise.resolve()
  expect(node.asked.map(({ name }) => name)).toEqual(['queue.start', 'queue.mode'])
})

// Only "not-found" moves on to the chat; a second one leaves no source.
it.each([
  ['not-found', 1, ['playlist', 'chat'], true],
  ['not-found', 2, ['playlist', 'chat'], false],
  ['unsupported', 1, ['playlist'], false],
] as const)('after %s × %i asks for %j', async (code, times, expected, isRunning) => {
  node.refuse('queue.start', code, times)
  expect((await startNodeQueue(song, 'down')) !== undefined).toBe(isRunning)
  expect(sources()).toEqual(expected)
})
