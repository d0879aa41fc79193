/*
 * Checks the path of shared files from the phone's shell to a chat: the table of decisions, the
 * draining of waiting files, and the flow through the picker to a sent message. The flow tests run
 * against fake stores and read the result from a mocked showOutcome. The files that wait for a
 * chat and the mock's calls outlive a test, so the flow tests clear what the next assertion
 * depends on.
 */
import { expect, it, onTestFinished, vi } from 'vitest'
import { fakeChatRow } from '@test/support/fakes/chat-row'
import { fakeStores } from '@test/support/fakes/stores'
import { makeIdentity } from '@test/support/identity'
import { setCurrentIdentity, setIdentityPending, setOwnIdentities } from '@/account/current-user'
import { initialize as readIdentities } from '@/account/identity/identities'
import { accountPorts } from '@/account/ports'
import { sleep } from '@/base/sleep'
import type { PoolEntry } from '@/client/contract/types'
import { db } from '@/storage/database'
import { showOutcome } from '../dialogs/toast'
import { unlockAnswered } from '../unlock-prompt'
import { createDrain, type SharedFile } from './native-shared-files'
import {
  cancelSharedFiles,
  decideOnSharedFiles,
  handleSharedFiles,
  sendSharedFilesTo,
  sharedFilesPickerOpen,
} from './share-flow'

// Vitest lifts this call above the imports, so share-flow gets the mocked functions too.
vi.mock('../dialogs/toast', () => ({
  showOutcome: vi.fn<() => void>(),
  showToast: vi.fn<() => void>(),
}))

it.each([
  [{ files: 0 }, { kind: 'nothing' }],
  [{ isAccountFile: true }, { kind: 'import' }],
  [{ isAccountFile: true, chats: 1 }, { kind: 'ask-import-or-send' }],
  [{ identities: 1, chats: 1 }, { kind: 'pick-chat' }],
  [{ identities: 1 }, { kind: 'error', reason: 'no-chats' }],
  [{}, { kind: 'error', reason: 'no-avatar' }],
])('with %o decides %o', (facts, decision) => {
  // One ordinary file with no identity and no chat, of which each row overrides a part. The empty
  // row ends in no-avatar, not no-chats, because identities are checked first.
  const nothing = { files: 1, isAccountFile: false, identities: 0, chats: 0 }
  expect(decideOnSharedFiles({ ...nothing, ...facts })).toEqual(decision)
})

it('loses no share that is announced while another is being read', async () => {
  const file = (name: string): SharedFile => ({ path: `/${name}`, name, mime: '', size: 1 })
  let waiting = [file('a')]
  const taken: string[] = []
  let running = 0
  const drain = createDrain(
    {
      async consumePending() {
        // A call that overlaps another would raise the count to 2.
        expect(++running).toBe(1)
        const files = waiting
        waiting = []
        await Promise.resolve()
        running--
        return { found: files.length > 0, files }
      },
    },
    (files) => taken.push(...files.map(({ name }) => name)),
  )
  // Runs up to the first await, so "a" is taken and the list is already a new, empty one. "b" goes
  // into that list, and the second call only makes the running one ask again.
  const first = drain()
  waiting.push(file('b'))
  await Promise.all([first, drain()])
  expect(taken).toEqual(['a', 'b'])
})

/** Opens the stores of somebody with one chat. */
async function openStores(chat = 'tea') {
  const { contract } = fakeStores()
  const anna = await makeIdentity(db, 'Anna')
  setOwnIdentities([anna])
  setCurrentIdentity(anna)
  contract.push('chats', [fakeChatRow({ id: chat, title: 'Tea' })])
  return contract
}

const note: SharedFile = { path: '/note.txt', name: 'note.txt', mime: 'text/plain', size: 4 }

it('waits for the identity of a local node when a share has started the app', async () => {
  accountPorts.fill({
    nodeIdentity: {
      follow: () => setIdentityPending(true),
      create: () => Promise.reject(new Error('There is an identity')),
    },
  })
  unlockAnswered.set(true)
  const handled = handleSharedFiles([note])
  // Gives the handler time to reach its wait. If it decided now, it would count no identities and
  // report an error.
  await readIdentities()
  await sleep()
  await openStores()
  // Must follow openStores, since the handler counts the identities once this ends its wait.
  setIdentityPending(false)
  await handled
  expect(showOutcome).not.toHaveBeenCalled()
  expect(sharedFilesPickerOpen.value).toBe(true)
  await cancelSharedFiles()
})

it('says that files were sent once there is a connection to the pool of their chat', async () => {
  // The data URL holds the four bytes "note", so the content is readable without a phone.
  const shell = { platform: 'android', plugin: () => undefined, fileUrl: () => 'data:,note' }
  vi.stubGlobal('kivShell', shell)
  onTestFinished(() => void vi.unstubAllGlobals())
  vi.mocked(showOutcome).mockClear()
  unlockAnswered.set(true)
  const TEA = 'home:tea:1'
  const contract = await openStores(TEA)
  contract.push('pools', { pools: [{ id: 'home', slug: 'home' } as PoolEntry] })
  contract.push('connection', { online: false, relays: [] })
  contract.push('sending', { chatId: TEA, sending: [] })
  contract.answer('file.send', () => ({ fileIds: ['note'] }))
  await handleSharedFiles([note])
  const sent = sendSharedFilesTo(TEA)
  // The file is handed over while offline, so only the report still waits for a connection.
  await vi.waitFor(() => expect(contract.asked.map(({ name }) => name)).toContain('file.send'))
  const connect = (pool: string) =>
    contract.push('connection', {
      online: true,
      relays: [{ url: '', state: 'online', pools: [pool] }],
    })
  // This makes the app online, but not through the chat's pool "home", so success must not be
  // reported yet.
  connect('work')
  await sleep(50)
  expect(showOutcome).not.toHaveBeenCalled()
  connect('home')
  await sent
  expect(showOutcome).toHaveBeenCalledExactlyOnceWith('success', 'Sent 1 file(s) to "Tea"')
})
