/*
 * Runs whole sync passes against real folders and a chat that the members share in memory, and
 * checks what each pass counts, what lies in the folders afterwards and what the chat then holds.
 * Each member has a folder, a database and an engine of their own, so files travel between members
 * only through the shared chat. A pass reports only what happened, so an empty result means a pass
 * at rest. Several tests hold a disk call halfway, change something, and then let the pass go on.
 */
import { mkdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, it, vi } from 'vitest'
import { randomUuid } from '@/base/uuid'
import { ChatDatabase } from '@/storage/database'
import { mediaFixture } from '@test/support/files/media-fixtures'
import { SharedFiles } from '@test/support/folders/shared-files'
import { SyncedFolder } from '@test/support/folders/synced-folder'
import type { FolderLinkRow } from '@/storage/schema'
import { FolderItemIndex } from '../links/folder-item-index'
import { FolderLinkTable } from '../links/folder-link-table'
import { FolderSyncEngine } from './folder-sync-engine'

/** One member's link between the chat and a real folder. Its passes run only when asked. */
async function linkedFolder(
  chat: SharedFiles,
  member: string,
  fields: Partial<FolderLinkRow> = {},
) {
  const folder = await SyncedFolder.create()
  // The random name keeps databases apart, because every member's link has the same id, 'link'.
  const db = new ChatDatabase(`test-${randomUuid()}`)
  const [links, index] = [new FolderLinkTable(db), new FolderItemIndex(db)]
  await links.add({ id: 'link', chatId: 'c', folderUri: folder.path, folderLabel: '', ...fields })
  const deps = chat.seenBy(member)
  const { adapter } = folder.access
  const engine = new FolderSyncEngine({
    adapter,
    chat: deps,
    links,
    index,
    // The lock is granted at once, so these tests say nothing about two pages writing at the same
    // time.
    lockWrites: async () => () => {},
  })
  // Clears the call log first, so that methods() shows the calls of the latest pass alone. The
  // link is read afresh from the table, which is how changed rules and the hadFiles mark reach the
  // next pass.
  const run = async () => {
    folder.folders.calls.length = 0
    const result = await engine.runOnce((await links.get('link'))!)
    // A due time depends on the clock, so it could not be compared with a fixed value.
    delete result.dueAt
    // Drops zero counts and empty lists: a result with uploaded 1, failed 0 and no rejections
    // becomes { uploaded: 1 }. An exact match with that therefore also proves that nothing failed
    // or was rejected.
    const done = Object.entries(result).filter(([, it]) => (Array.isArray(it) ? it.length : it))
    return Object.fromEntries(done)
  }
  /** Forgets everything that a page would have lost if it had been closed before storing it. */
  const forget = () => db.folderSyncItems.clear()
  const methods = () => folder.folders.calls.map(({ method }) => method)
  // The chat object is the one that the engine holds, so a spy set on it is seen by the passes.
  return { chat: deps, folder, links, run, forget, methods, put: folder.put.bind(folder) }
}

const text = (content: string, name: string) => new File([content], name, { type: 'text/plain' })

it('comes to rest after files have gone both ways', async () => {
  const chat = new SharedFiles()
  const [anna, boris] = [await linkedFolder(chat, 'anna'), await linkedFolder(chat, 'boris')]
  await anna.put('docs/a.txt', 'one')
  // Both files have one content and thus one hash, so a single upload covers them. The chat ends
  // up with the path of this copy, which is where Boris receives it.
  await anna.put('docs/copy of a.txt', 'one')
  await boris.put('b.txt', 'two')
  expect(await anna.run()).toEqual({ uploaded: 1 })
  expect(await boris.run()).toEqual({ uploaded: 1, downloaded: 1 })
  expect(await anna.run()).toEqual({ downloaded: 1 })
  // Copied, because the chat's own map lives on and a later comparison with it would prove
  // nothing.
  const tree = new Map(chat.tree)
  for (const member of [anna, boris, anna, boris]) {
    expect(await member.run()).toEqual({})
    // One listing serves both directions, and a pass with nothing new neither reads nor writes a
    // file.
    expect(member.methods()).toEqual(['list'])
  }
  expect(chat.tree).toEqual(tree)
  expect(await boris.folder.names()).toEqual(['b.txt', 'docs/copy of a.txt'])
})

it('leaves a photo as it is in its own folder, and sends it without its metadata', async () => {
  const chat = new SharedFiles()
  const [anna, boris] = [await linkedFolder(chat, 'anna'), await linkedFolder(chat, 'boris')]
  await anna.put('beach.jpg', mediaFixture('photo.jpg'))
  expect(await anna.run()).toEqual({ uploaded: 1 })
  expect(await boris.run()).toEqual({ downloaded: 1 })
  // The folder's bytes and the sent bytes have different hashes. Unless both are remembered, Anna
  // would receive her own photo back as a new file.
  for (const member of [anna, boris, anna]) {
    expect(await member.run()).toEqual({})
    expect(member.methods()).toEqual(['list'])
  }
  expect(chat.files).toHaveLength(1)
  const [original, received] = [
    await anna.folder.read('beach.jpg'),
    await boris.folder.read('beach.jpg'),
  ]
  expect(received.length).toBeLessThan(original.length)
})

it('recognises content that was announced with another chunk size', async () => {
  const chat = new SharedFiles()
  // The nine bytes are cut into chunks of 4, 4 and 1, which gives another root hash than the usual
  // chunk size does.
  await chat.send('old client', text('long text', 'a.txt'), { chunkSize: 4 })
  const anna = await linkedFolder(chat, 'anna')
  await anna.put('mine.txt', 'long text')
  expect(await anna.run()).toEqual({ uploaded: 1 })
  expect(await anna.run()).toEqual({})
  const boris = await linkedFolder(chat, 'boris')
  // The chat now holds the same bytes under two root hashes. Whichever file is written first, the
  // other is recognised by its hash over the usual chunks, so only one copy lands in the folder.
  expect(await boris.run()).toEqual({ downloaded: 1 })
  expect(await boris.run()).toEqual({})
  expect(chat.files).toHaveLength(2)
})

it('never replaces a file, on a disk that ignores case and Unicode form', async () => {
  const chat = new SharedFiles()
  const anna = await linkedFolder(chat, 'anna')
  anna.folder.folders.faults.ignoresCase = true
  await anna.put('Report.PDF', 'mine')
  // NFD splits the letter into a base letter and a combining mark. The name sent later must still
  // count as taken.
  await anna.put('Й.txt'.normalize('NFD'), 'mine')
  await anna.put('notes', 'mine')
  await anna.put('Photos/a', 'mine')
  await anna.run()
  await chat.send('boris', text('1', 'report.pdf'))
  await chat.send('boris', text('2', 'й.txt'))
  // A path cannot lead below an existing file. Since notes is a file, judge drops the path and
  // uses the plain name b.txt.
  await chat.send('boris', text('3', 'b.txt'), { path: 'notes/b.txt' })
  await chat.send('boris', text('4', 'PHOTOS'))
  // A listing does not show an empty folder.
  await mkdir(join(anna.folder.path, 'Empty'))
  // The listing lacks this folder, so isTaken asks the disk. A fresh listing shows no file of that
  // name either, so the name counts as taken and the next number is tried.
  await chat.send('boris', text('5', 'empty'))
  expect(await anna.run()).toEqual({ downloaded: 5 })
  const names = await anna.folder.names()
  expect(names.map((name) => name.normalize('NFC'))).toEqual(
    [
      'Photos/a',
      'PHOTOS (2)',
      'empty (2)',
      'Report.PDF',
      'b.txt',
      'notes',
      'report (2).pdf',
      'Й.txt',
      'й (2).txt',
    ].sort(),
  )
  for (const name of ['Report.PDF', 'notes', 'Photos/a'])
    expect(await anna.folder.read(name)).toBe('mine')
})

it('writes under a number if the user saves a file of that name meanwhile', async () => {
  const chat = new SharedFiles()
  await chat.send('boris', text('his', 'a.txt'))
  const anna = await linkedFolder(chat, 'anna')
  // Stops the pass after the bytes are written but before the file gets its final name. The check
  // that runs just before that step must then notice the user's file.
  const written = anna.folder.folders.hold('writeChunk', 'after')
  const pass = anna.run()
  await written.reached
  await anna.put('a.txt', 'mine')
  written.release()
  // The pass gives up instead of choosing another name, because the new file might hold the same
  // content. The next pass can compare the two.
  expect(await pass).toEqual({ failed: 1 })
  expect(await anna.run()).toEqual({ uploaded: 1, downloaded: 1 })
  expect(await anna.folder.read('a.txt')).toBe('mine')
  expect(await anna.folder.read('a (2).txt')).toBe('his')
})

it('keeps what was deleted away, and sends an edited file as a new one', async () => {
  const chat = new SharedFiles()
  const [anna, boris] = [await linkedFolder(chat, 'anna'), await linkedFolder(chat, 'boris')]
  await anna.put('a.txt', 'one')
  await anna.put('b.txt', 'two')
  await anna.run()
  await boris.run()
  await anna.put('a.txt', 'changed')
  await rm(join(boris.folder.path, 'b.txt'))
  chat.files.splice(1, 1)
  // Only the changed content is new. The index still knows b.txt, so its absence from the chat
  // does not make Anna send it again.
  expect(await anna.run()).toEqual({ uploaded: 1 })
  expect(await boris.run()).toEqual({ downloaded: 1 })
  expect(await anna.run()).toEqual({})
  expect(await anna.folder.names()).toEqual(['a.txt', 'b.txt'])
  expect(await boris.folder.names()).toEqual(['a (2).txt', 'a.txt'])
})

it('lets no hostile name or path lead outside, or smuggle in a program', async () => {
  const chat = new SharedFiles()
  // The content includes the name and path, so each file has its own hash. Files of equal content
  // would be skipped as duplicates.
  const send = (name: string, path?: string) =>
    chat.send('mallory', text(`${name} ${path}`, name), path ? { path } : {})
  await send('../../outside')
  await send('a/..\\b')
  await send('nul\0.txt')
  await send('x'.repeat(1000))
  await send('..')
  // A harmless name with a path that the rules refuse: the path is dropped and the file is written
  // as cat.jpg.
  await send('cat.jpg', 'run.bat')
  await send('dog.jpg', '../../dog.jpg')
  await send('cow.jpg', 'C:\\cow.jpg')
  // The reverse case: the path would pass, but the announced name is refused as well, so the file
  // is blocked.
  await send('run.exe. ', 'harmless.txt')
  await send('run.sh')
  const anna = await linkedFolder(chat, 'anna')
  expect(await anna.run()).toMatchObject({ downloaded: 8, blocked: 2 })
  expect(anna.folder.folders.escapes).toEqual([])
  expect(await anna.folder.names()).toEqual(
    [
      '__.._outside',
      'C_/cow.jpg',
      'a_.._b',
      'cat.jpg',
      'dog.jpg',
      'file-4',
      'nul_.txt',
      'x'.repeat(255),
    ].sort(),
  )
  // A refusal is not stored in the index, so both blocked files are still pending and arrive once
  // the rule is off.
  await anna.links.setRules('link', 'toFolder', { blockExecutables: false })
  expect(await anna.run()).toEqual({ downloaded: 2 })
})

it('writes no hidden file or folder while programs are kept out', async () => {
  const chat = new SharedFiles()
  for (const path of [
    '.bash_profile',
    '.git/hooks/post-checkout',
    'work/.vscode/tasks.json',
    '\u200d.ssh/authorized_keys',
  ])
    await chat.send('mallory', text(path, 'notes.txt'), { path })
  await chat.send('mallory', text('name', '.envrc'))
  const anna = await linkedFolder(chat, 'anna')
  // Each leading dot becomes an underscore, in folder names too, and an invisible character before
  // the dot does not hide it from the check.
  expect(await anna.run()).toEqual({ downloaded: 5 })
  expect(await anna.folder.names()).toEqual([
    '_bash_profile',
    '_envrc',
    '_git/hooks/post-checkout',
    '_ssh/authorized_keys',
    'work/_vscode/tasks.json',
  ])

  await anna.links.setRules('link', 'toFolder', { blockExecutables: false })
  await chat.send('boris', text('mine', '.gitignore'))
  await anna.run()
  expect(await anna.folder.names()).toContain('.gitignore')
})

it('finishes what a closed page left undone, without sending or writing anything twice', async () => {
  const chat = new SharedFiles()
  const anna = await linkedFolder(chat, 'anna')
  await anna.put('mine.txt', 'mine')
  await chat.send('boris', text('his', 'his.txt'))
  await anna.run()
  await anna.forget()
  // The content is the same, so it must be recognised by its hash, as the index is empty.
  await anna.put('his.txt', 'his')
  chat.tree.clear()
  expect(await anna.run()).toEqual({})
  expect([...chat.tree.keys()].sort()).toEqual(['his.txt', 'mine.txt'])
  expect(await anna.folder.names()).toEqual(['his.txt', 'mine.txt'])

  // This link only receives, so no sending direction looks through the folder. Recognition rests
  // on findCopy, which reads the file under the name that the chat's file would get.
  const boris = await linkedFolder(chat, 'boris', { direction: 'toFolder' })
  await boris.run()
  await boris.forget()
  expect(await boris.run()).toEqual({})
  expect(await boris.folder.names()).toEqual(['his.txt', 'mine.txt'])
})

it('writes nothing in place of an unplugged folder, and goes on when it is back', async () => {
  const chat = new SharedFiles()
  const anna = await linkedFolder(chat, 'anna')
  const { folders } = anna.folder
  // The hadFiles mark is set only by a listing of more than one entry, so two files are needed for
  // the empty folder to be refused later.
  await anna.put('a', 'one')
  await anna.put('b', 'two')
  await anna.run()
  await chat.send('boris', text('new', 'c'))

  await folders.unplug(anna.folder.path)
  expect(await anna.run()).toEqual({ failed: 2 })
  await folders.plugIn(anna.folder.path)
  folders.faults.isUnreadable = true
  expect(await anna.run()).toEqual({ failed: 2 })
  folders.faults.isUnreadable = false
  folders.faults.listsNothing = true
  // Here the listing succeeds but is empty. That leaves the hadFiles mark as it was, so the pass
  // refuses to write and rejects c, the one pending file.
  expect(await anna.run()).toMatchObject({ failed: 1, rejections: [{ reason: 'folder-empty' }] })
  folders.faults.listsNothing = false
  expect(await anna.run()).toEqual({ downloaded: 1 })
  expect(chat.files).toHaveLength(3)
})

it('says that the disk is full, and writes the file once there is room', async () => {
  const chat = new SharedFiles()
  const anna = await linkedFolder(chat, 'anna')
  await chat.send('boris', text('1', 'a.txt'))
  anna.folder.disk.isFull = true
  const rejections = [{ name: 'a.txt', reason: 'no-space', side: 'toFolder' }]
  expect(await anna.run()).toMatchObject({ failed: 1, rejections })
  anna.folder.disk.isFull = false
  expect(await anna.run()).toEqual({ downloaded: 1 })
})

it('sends a file once it is whole', async () => {
  const chat = new SharedFiles()
  const anna = await linkedFolder(chat, 'anna')
  await anna.put('new', 'ha', 0)
  expect(await anna.run()).toEqual({})
  await anna.put('new', 'half')
  // The listing records 4 bytes, and the file has 14 by the time it is read. The pass must not
  // send content that differs from what it listed.
  const listed = anna.folder.folders.hold('list', 'after')
  const pass = anna.run()
  await listed.reached
  await anna.put('new', 'half and whole')
  listed.release()
  expect(await pass).toMatchObject({ failed: 1, rejections: [{ reason: 'range-short' }] })
  expect(await anna.run()).toEqual({ uploaded: 1 })
  expect(await chat.files[0]!.bytes.text()).toBe('half and whole')
})

it('stops as soon as the link is switched off or its rules change', async () => {
  const chat = new SharedFiles()
  const anna = await linkedFolder(chat, 'anna')
  // Three rounds send one file each, so even the last round has a file left that would be sent if
  // the pass did not stop.
  for (const name of ['a', 'b', 'c', 'd']) await anna.put(`${name}.txt`, name)
  const changes = [
    () => anna.links.setEnabled('link', false),
    () => anna.links.setRules('link', 'toChat', { onlyKinds: ['image'] }),
    () => anna.links.remove('link'),
  ]
  for (const change of changes) {
    const read = anna.folder.folders.hold('readChunk')
    await anna.links.setEnabled('link', true)
    const pass = anna.run()
    await read.reached
    await change()
    read.release()
    // The file being read is still finished. The link is checked again before the next one, and
    // there the change takes effect.
    expect(await pass).toEqual({ uploaded: 1 })
    await anna.links.setRules('link', 'toChat', undefined)
  }
})

it('does not let the files of an absent member hold up others', async () => {
  const chat = new SharedFiles()
  for (let at = 0; at < 5; at++) await chat.send('away', text(`${at}`, `${at}`))
  await chat.send('boris', text('b', 'b'))
  chat.away.add('away')
  const anna = await linkedFolder(chat, 'anna')
  // The first file of the absent member fails, and the other four are passed over without being
  // counted or fetched.
  expect(await anna.run()).toEqual({ downloaded: 1, failed: 1 })
  expect(chat.log).toEqual(['anna fetches 0', 'anna fetches b'])
  chat.away.clear()
  expect(await anna.run()).toEqual({ downloaded: 5 })
})

it('names the reason why nothing can be served in place, before it reads anything', async () => {
  const anna = await linkedFolder(new SharedFiles(), 'anna', { serveMode: 'in-place' })
  await anna.put('a', 'a')
  expect(await anna.run()).toMatchObject({ failed: 1, rejections: [{ reason: 'unsupported' }] })
  expect(anna.methods()).toEqual(['list'])
})

it('records missing paths later, and does not insist while they are refused', async () => {
  const chat = new SharedFiles()
  const anna = await linkedFolder(chat, 'anna')
  await anna.put('a', 'one')
  await anna.put('b', 'two')
  const put = vi.spyOn(anna.chat.folderPaths, 'put').mockRejectedValue(new Error('denied'))
  expect(await anna.run()).toEqual({ uploaded: 2 })
  // Two files cause three attempts here, and the next pass adds just one although two paths are
  // missing. An upload counts as done even if its path is refused.
  expect(put).toHaveBeenCalledTimes(3)
  await anna.run()
  expect(put).toHaveBeenCalledTimes(4)
  put.mockRestore()
  await anna.run()
  expect([...chat.tree.keys()].sort()).toEqual(['a', 'b'])
})
