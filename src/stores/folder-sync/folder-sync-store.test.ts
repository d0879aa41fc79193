/*
 * Runs the real store and the page's database against simulated desktop and phone shells, with a
 * fake contract standing in for the node. The tests cover where a new link ends up, where later
 * changes to it go, and how links of the page move to the node at the start. A test enters its
 * shell and prepares the database and the node's list first, and starts the store last, because
 * the move happens during the start. The contract and the chat's files are shared variables that
 * are set anew before each test.
 */
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { createPinia, setActivePinia } from 'pinia'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { startDesktopShell } from '@dev/shell/desktop'
import { startPhoneShell } from '@dev/shell/phone'
import { folderUriOf } from '@dev/shell/phone-folders'
import { fakeContract } from '@test/support/fakes/contract'
import { enterShell } from '@test/support/files/shells'
import type { ChatRow, NodeFolderLink } from '@/client/contract/types'
import { db } from '@/storage/database'
import type { FolderLinkRow } from '@/storage/schema'
import { chatStorePorts } from '../chat/ports'
import type { FileRecord } from '../files/file-record'
import { fileStorePorts, type NodeFiles } from '../files/ports'
import { nodeChats } from './node-chats'
import { folderSyncStorePorts } from './ports'
import { useFolderSyncStore } from '.'

const CHAT = 'dev:anna:1'
const HOUR = 3_600_000

let contract = fakeContract()
let chatFiles: FileRecord[] = []
/**
 * Returns the parameters of the commands with this name, in the order they were asked. It reads
 * `contract` when called, so it sees the client of the current test.
 */
const asked = (name: string) =>
  contract.asked.flatMap((each) => (each.name === name ? [each.params] : []))

/**
 * The node gives `createdAt` in microseconds. The value here, 1_700_000_000_000_000, must come out
 * in the store as a date of 1_700_000_000_000 milliseconds.
 */
const nodeLink = (
  id: string,
  path: string,
  more: Partial<NodeFolderLink> = {},
): NodeFolderLink => ({
  id,
  chat: CHAT,
  path,
  label: 'Photos',
  enabled: true,
  direction: 'both',
  serveMode: 'copy',
  state: 'idle',
  createdAt: 1_700_000_000_000_000,
  totals: { uploaded: 1, downloaded: 2, failed: 0, blocked: 0, skipped: 0 },
  recentRejections: [],
  ...more,
})

// The ports have to be filled before a test first uses the store, which takes its contract while
// it is being set up.
beforeEach(async () => {
  setActivePinia(createPinia())
  contract = fakeContract()
  contract.push('chats', [{ id: CHAT, type: 'group' } as ChatRow])
  contract.push('folders', { folders: [] })
  contract.push('collection', { values: [] } as never)
  contract.push('members', {
    chatId: CHAT,
    active: [{ did: 'did:anna', isCreator: true }] as never,
    former: [],
    loaded: true,
  })
  contract.answer('folder.link', () => ({ link: { id: 'new' } }))
  chatStorePorts.fill({ contract: contract.client })
  chatFiles = []
  // `findInChat` reads the variable when it is called, so a test can still replace `chatFiles`
  // after this setup.
  const nodeFiles = { findInChat: async () => chatFiles, onRowsChanged: () => () => {} }
  fileStorePorts.fill({ nodeFiles: nodeFiles as unknown as NodeFiles })
  folderSyncStorePorts.fill({ loadChats: async () => nodeChats(contract.client, nodeFiles) })
  // The database outlives a test, unlike the Pinia instance, so links left by an earlier test
  // would be moved to the node by the next start.
  await db.folderSyncLinks.clear()
  await db.folderSyncItems.clear()
})

// The ports belong to the module and not to Pinia, so the node files have to be taken out again by
// hand. Stopping the store ends its query on the links and its watch on the node.
afterEach(() => {
  useFolderSyncStore().stop()
  fileStorePorts.fill({ nodeFiles: null })
  vi.useRealTimers()
})

/**
 * A shell has to be entered before this, since `initialize` does nothing without access to
 * folders.
 */
async function start() {
  const store = useFolderSyncStore()
  await store.initialize()
  return store
}

async function desktop() {
  const shell = await enterShell(startDesktopShell)
  const path = await shell.folders.create('Photos')
  shell.folders.granted.add(path)
  return { shell, path }
}

/**
 * The right to all files is granted at first. Tests about a missing right take it away again.
 */
async function phone() {
  const shell = await enterShell(startPhoneShell)
  const path = await shell.folders.create('Photos')
  shell.folderSync.allFiles.granted = true
  return { shell, path, uri: folderUriOf(path) }
}

it('does not start in a browser', async () => {
  const store = await start()
  // The links count as known although nothing was started: no node is being watched, so there is
  // no list to wait for.
  expect([store.available, store.linksKnown]).toEqual([false, true])
  expect(await store.link(CHAT, { direction: 'both' })).toMatchObject({ kind: 'refused' })
})

it('links a folder in the node, and as copies where the node refuses to serve in place', async () => {
  const { shell, path } = await desktop()
  const store = await start()
  // No folder has been set as the user's pick yet, which amounts to closing the dialog.
  expect(await store.link(CHAT, { direction: 'both' })).toEqual({ kind: 'cancelled' })

  // Refuses one request only, so that the copy requested afterwards goes through.
  contract.refuse('folder.link', 'unsupported', 1)
  shell.folders.setPick(path)
  const refused = await store.link(CHAT, { direction: 'both', sendExisting: false })
  expect(refused).toMatchObject({ kind: 'in_place_refused', path, label: 'Photos' })
  const copied = await store.linkAsCopy(CHAT, { path, label: 'Photos' }, { direction: 'both' })
  expect(copied).toEqual({ kind: 'linked', where: 'node' })
  // The two requests differ in `serveMode` alone. Since existing files are not to be sent, neither
  // has a `sendSince`.
  expect(asked('folder.link')).toEqual([
    { chat: CHAT, path, label: 'Photos', direction: 'both', serveMode: 'in-place' },
    { chat: CHAT, path, label: 'Photos', direction: 'both', serveMode: 'copy' },
  ])

  // Asking for existing files without saying since when gives an outcome of its own in place of a
  // link.
  const untimed = store.link(CHAT, { direction: 'both', sendExisting: true })
  expect(await untimed).toEqual({ kind: 'existing_needs_since' })
  contract.refuse('folder.link', 'no-access')
  shell.folders.setPick(path)
  expect(await store.link(CHAT, { direction: 'both' })).toEqual({ kind: 'access_needed' })
})

describe('on a phone', () => {
  it('asks for the right to all files before the folder', async () => {
    const { shell, path } = await phone()
    shell.folderSync.allFiles.granted = false
    shell.folders.setPick(path)
    const store = await start()
    expect(await store.link(CHAT, { direction: 'both' })).toEqual({ kind: 'access_needed' })
    // Opening the screen grants the right in the simulated phone, so the same call succeeds
    // afterwards.
    await store.openAllFilesAccess()
    expect(await store.link(CHAT, { direction: 'both' })).toMatchObject({ where: 'node' })
  })

  // Each row holds the end of the test's name, the faults of the shell, whether the right to all
  // files exists, and the notes expected in the outcome.
  it.each([
    ['the folder has no path', { hasNoPaths: true }, true, { termDropped: true }],
    ['there is no such right', {}, false, { termDropped: true, rightAbsent: true }],
  ])('walks the folder itself if %s', async (_, faults, supported, notes) => {
    const { shell, path, uri } = await phone()
    Object.assign(shell.folderSync.faults, faults)
    shell.folderSync.allFiles.supported = supported
    shell.folders.setPick(path)
    const store = await start()
    const options = { direction: 'toChat', sendExisting: true, sendSince: 1 } as const
    expect(await store.link(CHAT, options)).toEqual({ kind: 'linked', where: 'page', ...notes })
    expect(store.forChat(CHAT)).toMatchObject([{ folderUri: uri, enabled: true }])
    // The page must find out by itself that the node cannot take this folder, without sending a
    // request that would be refused.
    expect(asked('folder.link')).toEqual([])
  })
})

it('sends each change to the node or the page, depending on which one keeps the link', async () => {
  const { path } = await desktop()
  contract.push('folders', { folders: [nodeLink('n1', path, { state: 'no_access' })] })
  // Switched off on purpose: the start would move an enabled link to the node, and this test needs
  // one that stays in the page.
  await db.folderSyncLinks.add(pageLink({ id: 'p1', folderUri: path, enabled: false }))
  const store = await start()
  // The node's links come first, whatever the creation times are.
  expect(store.forChat(CHAT)).toMatchObject([
    { id: 'n1', inNode: true, accessLost: true, createdAt: new Date(1_700_000_000_000) },
    { id: 'p1' },
  ])

  await store.setDirection('n1', 'toChat')
  // Allowing is stored as its opposite, so `true` is sent as `blockExecutables: false`. The node's
  // link has no other rules that would have to go along.
  expect(await store.setAllowExecutables('n1', true)).toBe(true)
  await store.unlink('n1')
  expect([asked('folder.update'), asked('folder.unlink')]).toEqual([
    [
      { link: 'n1', direction: 'toChat' },
      { link: 'n1', rulesToFolder: { blockExecutables: false } },
    ],
    [{ link: 'n1' }],
  ])
  contract.refuse('folder.update', 'denied')
  await expect(store.setEnabled('n1', false)).rejects.toMatchObject({ refusal: { code: 'denied' } })

  await store.setRules('p1', 'toChat', { onlyKinds: ['image'] })
  // The link of the page is still second, behind `n1`.
  expect(store.links[1]).toMatchObject({ rulesToChat: { onlyKinds: ['image'] } })
  await store.unlink('p1')
  // `n1` is still listed although it was unlinked above. The store takes the node's links from the
  // lists that the node announces, and the fake contract has not pushed a new one.
  expect(store.links).toMatchObject([{ id: 'n1' }])
})

it('shows what another tab has changed', async () => {
  const { path } = await desktop()
  await db.folderSyncLinks.add(pageLink({ id: 'p1', folderUri: path, enabled: false }))
  const store = await start()
  expect(store.links).toHaveLength(1)
  // Deletes the row behind the store's back, so that only the store's live query can notice it.
  // The result arrives later, hence the polling.
  await db.folderSyncLinks.delete('p1')
  await expect.poll(() => store.links).toEqual([])
})

const pageLink = (link: Partial<FolderLinkRow>): FolderLinkRow => ({
  id: 'p1',
  chatId: CHAT,
  folderUri: '',
  folderLabel: 'Photos',
  enabled: true,
  createdAt: new Date(10 * HOUR),
  ...link,
})

describe('moving the links of the page to the node', () => {
  it('happens once, and leaves those that are switched off or refused', async () => {
    const { path } = await desktop()
    // The first link has run and is enabled, so it moves. The second differs in being switched off
    // and must stay.
    await db.folderSyncLinks.bulkAdd([
      pageLink({ id: 'run', folderUri: path, lastRunAt: new Date(12 * HOUR), direction: 'toChat' }),
      pageLink({ id: 'off', folderUri: path, enabled: false }),
    ])
    await start()
    // The last run was at hour 12 and the link was made at hour 10. The expected `sendSince` is
    // hour 11, one hour before the last run, so the node looks at that hour again.
    expect(asked('folder.link')).toEqual([
      {
        chat: CHAT,
        path,
        label: 'Photos',
        serveMode: 'copy',
        direction: 'toChat',
        sendSince: 11 * HOUR,
      },
    ])
    expect(useFolderSyncStore().links).toMatchObject([{ id: 'off' }])

    await db.folderSyncLinks.add(pageLink({ id: 'refused', folderUri: path }))
    contract.refuse('folder.link', 'internal')
    useFolderSyncStore().stop()
    // A new Pinia instance stands for a reloaded page. The old store keeps its folder sync after
    // `stop`, so its `initialize` would return at once and move nothing.
    setActivePinia(createPinia())
    const store = await start()
    expect(store.links).toMatchObject([{ id: 'off' }, { id: 'refused' }])
  })

  it('adopts the link that the node made just before the page was closed', async () => {
    const { path } = await desktop()
    await db.folderSyncLinks.add(pageLink({ id: 'p1', folderUri: path }))
    // The node already lists a link with the same chat and path, while the page's row does not yet
    // say that it was moved.
    contract.push('folders', { folders: [nodeLink('n1', path)] })
    const store = await start()
    expect(asked('folder.link')).toEqual([])
    expect(store.links).toMatchObject([{ id: 'n1' }])
    // The row stays in the database, marked with the id of the node's link, but the store no
    // longer lists it.
    expect(await db.folderSyncLinks.get('p1')).toMatchObject({ movedToNode: 'n1' })
  })

  it("removes the paths of files that left the folder, but not another member's", async () => {
    const { path } = await desktop()
    await writeFile(join(path, 'here.txt'), 'here')
    await db.folderSyncLinks.add(pageLink({ id: 'p1', folderUri: path }))
    const names = ['here.txt', 'gone.txt', 'replaced.txt']
    // Records each file as synced with a hash made from its name, such as `gone.txt#`.
    const item = (name: string) => ({ linkId: 'p1', hash: `${name}#`, name, syncedAt: new Date() })
    await db.folderSyncItems.bulkAdd(names.map(item))
    // Only `here.txt` is on the disk. The chat has `gone.txt` with the hash that was synced, but
    // `replaced.txt` with a different one, so that entry now belongs to a file that did not come
    // from this folder.
    chatFiles = names.map(
      (name) =>
        ({
          id: name,
          name,
          hash: name === 'replaced.txt' ? 'another' : `${name}#`,
          createdAt: new Date(),
        }) as FileRecord,
    )
    const values = names.map((name) => ({ key: name, pointer: { y: 'file', i: name } }))
    contract.push('collection', { values } as never)
    await start()
    // Matching an array also checks its length, so a write for either of the other two names would
    // fail the test.
    expect(asked('collection.write')).toMatchObject([{ key: 'gone.txt' }])
  })
})
