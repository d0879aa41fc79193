/*
 * Exercises folder access through simulated desktop and phone shells, and checks the results with
 * Node's own file calls on the directories behind them. The shared block runs the same
 * expectations on both platforms, so it pins down what callers may rely on whichever adapter they
 * get. Each test enters a new shell, sets the folder its user will pick, and then works through
 * the adapter and the picked URI. The remaining tests cover what differs: no access in a browser,
 * oversized desktop reads, and whether files can be served in place.
 */
import { readdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { startDesktopShell } from '@dev/shell/desktop'
import { folderUriOf } from '@dev/shell/phone-folders'
import { startPhoneShell } from '@dev/shell/phone'
import { enterShell } from '@test/support/files/shells'
import { describe, expect, it } from 'vitest'
import { randomBytes } from 'node:crypto'
import { folderAccess } from '.'
import { probeServeInPlace } from './probe-serve-in-place'

/** Enters a shell whose user picks a new folder, and returns the app's access to it. */
async function enter(platform: 'desktop' | 'phone') {
  const shell = await enterShell<
    Awaited<ReturnType<typeof startDesktopShell | typeof startPhoneShell>>
  >(platform === 'desktop' ? startDesktopShell : startPhoneShell)
  const path = await shell.folders.create('Фото')
  // The simulated user answers the next pick with this path, so it has to be set before
  // `access.pick()` runs.
  shell.folders.setPick(path)
  const access = folderAccess()!
  const picked = (await access.pick())!
  return { shell, path, access, adapter: access.adapter, picked, uri: picked.uri }
}

it('finds no folder access in a browser', () => {
  expect(folderAccess()).toBeUndefined()
})

describe.each(['desktop', 'phone'] as const)('on the %s', (platform) => {
  it('writes, lists, reads and locates files', async () => {
    const { path, access, adapter, picked, uri } = await enter(platform)
    expect(picked).toEqual({
      uri: platform === 'desktop' ? path : folderUriOf(path),
      label: 'Фото',
    })
    expect(await access.grantedFolders()).toEqual([uri])
    expect(await access.pathFor(uri)).toEqual({ path })

    // One byte over 9 MiB makes the desktop adapter read in three steps: 4 MiB, 4 MiB, then 1 MiB
    // and 1 byte. A chunk that is lost, repeated or misplaced would break the byte comparison.
    const bytes = randomBytes(9 * 1024 * 1024 + 1)
    await adapter.write(uri, 'Море.jpg', new Blob([bytes]))
    await adapter.write(uri, 'empty.txt', new Blob())
    expect(bytes.equals(await readFile(join(path, 'Море.jpg')))).toBe(true)

    // Sorted by size so that the test does not depend on the order in which a shell lists files.
    const listed = (await adapter.list(uri)).sort((a, b) => a.size - b.size)
    expect(listed).toMatchObject([
      { name: 'empty.txt', size: 0 },
      { name: 'Море.jpg', size: bytes.length },
    ])
    const { mtime } = listed[1]!
    expect(await adapter.locate!(uri, 'Море.jpg')).toEqual({
      location: join(path, 'Море.jpg'),
      size: bytes.length,
      mtime,
    })
    expect(await adapter.locate!(uri, 'gone.jpg')).toBeUndefined()

    const file = await adapter.read(uri, 'Море.jpg')
    expect([file.name, file.type]).toEqual(['Море.jpg', 'image/jpeg'])
    expect(bytes.equals(new Uint8Array(await file.arrayBuffer()))).toBe(true)
    const range = await adapter.readRange(uri, 'Море.jpg', bytes.length - 3, 3)
    expect(Buffer.from(range)).toEqual(bytes.subarray(-3))
    // Only three bytes remain at this offset. On the desktop the loop takes them, asks for the
    // missing fourth, gets an empty chunk and refuses with 3 of 4 bytes filled.
    await expect(adapter.readRange(uri, 'Море.jpg', bytes.length - 3, 4)).rejects.toMatchObject({
      name: 'FolderRangeRefusal',
      code: 'range-short',
    })
  })

  it('leaves nothing behind when a write fails or is called off', async () => {
    const { shell, path, adapter, uri } = await enter(platform)
    const write = (mayCommit?: () => Promise<void>) =>
      adapter.write(uri, 'a.txt', new Blob(['new']), mayCommit)
    // The whole file is staged by now, but the rejected `mayCommit` keeps the commit from running,
    // and its error must reach the caller unchanged.
    await expect(write(() => Promise.reject(new Error('taken')))).rejects.toThrow('taken')
    // The disk fills up only after the last byte is staged, so here it is the commit itself that
    // fails.
    await expect(write(async () => void (shell.disk.isFull = true))).rejects.toThrow('ENOSPC')
    expect(await readdir(path)).toEqual([])
    // The staging area has to be empty too, since leftovers there would not show in the folder.
    expect(await shell.disk.list('staged')).toEqual([])
  })

  it('keeps files of one name apart that are written into two folders at once', async () => {
    const { shell, path, access, adapter, uri } = await enter(platform)
    const otherPath = await shell.folders.create('Музыка')
    shell.folders.setPick(otherPath)
    const other = (await access.pick())!
    // Both writes are under way together under one file name, so staged bytes kept by name alone
    // could end up in the wrong folder.
    await Promise.all([
      adapter.write(uri, 'a.txt', new Blob(['first'])),
      adapter.write(other.uri, 'a.txt', new Blob(['second'])),
    ])
    const written = [path, otherPath].map((folder) => readFile(join(folder, 'a.txt'), 'utf8'))
    expect(await Promise.all(written)).toEqual(['first', 'second'])
  })

  it('reports changes until the folder is no longer watched', async () => {
    const { path, access, uri } = await enter(platform)
    let changes = 0
    expect(await access.watch(uri, () => changes++)).toBe(true)
    await writeFile(join(path, 'new.txt'), 'new')
    // Reports arrive some time after the write, and one write may cause several, so the test polls
    // for at least one.
    await expect.poll(() => changes).toBeGreaterThan(0)
    await access.unwatch(uri)
    const seen = changes
    await writeFile(join(path, 'newer.txt'), 'newer')
    // Silence cannot be polled for, so a late report gets 200 ms to arrive before the counts are
    // compared.
    await new Promise((resolve) => setTimeout(resolve, 200))
    expect(changes).toBe(seen)
  })
})

it('refuses a desktop read that gives more than was asked for', async () => {
  const { shell, adapter, uri } = await enter('desktop')
  await adapter.write(uri, 'a.txt', new Blob(['abcdef']))
  const bridge = shell.globals as { folderSync: { readChunk: unknown } }
  // Five bytes come back where four are missing. The adapter has to refuse before copying them, as
  // they would not fit into its four-byte result.
  bridge.folderSync.readChunk = async () => new Uint8Array(5)
  await expect(adapter.readRange(uri, 'a.txt', 0, 4)).rejects.toMatchObject({
    code: 'range-overrun',
  })
})

describe('serving in place', () => {
  it('is possible on a desktop', async () => {
    const { adapter, uri } = await enter('desktop')
    await adapter.write(uri, 'a.txt', new Blob(['a']))
    expect(await probeServeInPlace(adapter, uri)).toBeUndefined()
  })

  it('depends on the folder on a phone', async () => {
    const { shell, adapter, uri } = await enter('phone')
    if (!('folderSync' in shell)) throw new Error('not a phone')
    shell.folderSync.faults.hasNoPaths = true
    // The fault is already set, but without a file of more than zero bytes the probe has nothing
    // to try and reports no refusal.
    expect(await probeServeInPlace(adapter, uri), 'an empty folder').toBeUndefined()
    await adapter.write(uri, 'a.txt', new Blob(['a']))
    expect(await probeServeInPlace(adapter, uri)).toBe('no-path')
    // Both faults hold now. The probe reads a byte before it asks for a path, so the read refusal
    // is the one returned.
    shell.folderSync.faults.hasOnlyStreams = true
    expect(await probeServeInPlace(adapter, uri)).toBe('not-seekable')
  })
})
