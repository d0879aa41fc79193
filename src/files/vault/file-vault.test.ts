/*
 * Checks the vault against real files on disk, in a desktop and a phone shell. `vaultIn` enters a
 * shell, stores two random files as chunks and builds a vault over them, with a spy as its
 * `download`. The shell records what it is asked to open, reveal or share, and the tests compare
 * the bytes at the recorded path with the stored content. Name cleaning and the choice of what to
 * sweep are tested directly, without a shell.
 */
import { randomBytes } from 'node:crypto'
import { readFile, rm, writeFile } from 'node:fs/promises'
import { basename, dirname } from 'node:path'
import { afterEach, describe, expect, it, vi } from 'vitest'
import { startDesktopShell } from '@dev/shell/desktop'
import { startPhoneShell } from '@dev/shell/phone'
import type { Shell } from '@dev/shell/types'
import { ChatDatabase } from '@/storage/database'
import type { VaultFileRow } from '@/storage/schema'
import { enterShell } from '@test/support/files/shells'
import { storeRandomFile } from '@test/support/files/stored-file'
import { chooseChunkStore } from '../chunks/choose-chunk-store'
import { createFileVault } from './file-vault'
import { safeFileName } from './safe-file-name'
import { saveBlobToDevice, shareBlob } from './save-blob'
import { VAULT_LIMITS, vaultSweepPick } from './sweep'

const GIB = 1024 ** 3
const DAY = 86_400_000

/** Returns a vault in a shell. Its files all have the same content, except "other". */
async function vaultIn(start: () => Promise<Shell>) {
  const shell = await enterShell(start)
  // A random name gives each test a database of its own, so no rows carry over.
  const db = new ChatDatabase(`vault-${Math.random()}`, { fileChunks: chooseChunkStore })
  const [common, other] = [
    await storeRandomFile(db.fileChunks),
    await storeRandomFile(db.fileChunks),
  ]
  // Every id but `other` maps to the same bytes, which lets f1, f2 and f3 test the reuse of one
  // copy under several ids.
  const fileOf = (fileId: string) => (fileId === 'other' ? other : common)
  const download = vi.fn(async (fileId: string) => new Blob([fileOf(fileId).content]))
  const vault = createFileVault(db, { download, assemblyPlan: async (id) => fileOf(id).plan })!
  const lastHandOver = () => shell.handOvers.at(-1)!
  return { ...shell, db, vault, download, lastHandOver, content: common.content, other }
}

// A spy on the global `console` would otherwise outlive its test.
afterEach(() => vi.restoreAllMocks())

// No shell is entered here, so the factory returns `undefined` and callers have to cope without a
// vault.
it('has no vault in a browser', () => {
  expect(createFileVault(new ChatDatabase('no-vault'))).toBeUndefined()
})

it.each([
  ['a/b\\c.txt', 'a_b_c.txt'],
  ['../../etc', '.._.._etc'],
  ['photo\u202Egpj.exe', 'photo_gpj.exe'],
  [' x.e\0xe. \t. ', 'x.exe'],
  ['..', 'fallback'],
  ['\0 ', 'fallback'],
])('turns the name %j into %j', (name, safe) => {
  expect(safeFileName(name, 'fallback')).toBe(safe)
})

it('sweeps expired copies, then the least recently used, but no kept or saved one', () => {
  // The sweep below runs at time 0, so a last use some days ago is a negative timestamp.
  const row = (fileId: string, gib: number, daysAgo: number, owner?: 'user'): VaultFileRow => ({
    fileId,
    name: fileId,
    path: fileId,
    size: gib * GIB,
    usedAt: -daysAgo * DAY,
    ...(owner && { owner }),
  })
  const pick = (rows: VaultFileRow[], keep?: string[]) =>
    vaultSweepPick(rows, VAULT_LIMITS, 0, keep).map(({ fileId }) => fileId)
  const rows = [row('d', 0.2, 0), row('b', 0.4, 2), row('a', 1.5, 3), row('c', 0.3, 1)]
  // The four unsaved rows total 2.4 GiB, and dropping a, the longest unused, leaves 0.9. The saved
  // 9 GiB neither count nor get picked, or more rows would have to go.
  expect(pick([...rows, row('saved', 9, 99, 'user')])).toEqual(['a'])
  // With a kept, b is the next oldest, and dropping it leaves 2.0 GiB, which is within the limit.
  expect(pick(rows, ['a'])).toEqual(['b'])
  // A copy unused for exactly 14 days still stays.
  expect(pick([row('old', 0.1, 15), row('recent', 0.1, 14)])).toEqual(['old'])
})

describe.each<[string, () => Promise<Shell>]>([
  ['desktop', startDesktopShell],
  ['phone', startPhoneShell],
])('in the %s shell', (_, start) => {
  it('writes one copy, reuses it for equal content, and replaces it once it has changed', async () => {
    const { vault, disk, content, lastHandOver, handOvers } = await vaultIn(start)
    const write = vi.spyOn(disk, 'write')
    // The two simultaneous calls must share one write, although neither finds a finished copy at
    // the start.
    await Promise.all([vault.open('f1', 'tea', 'a.txt'), vault.open('f1', 'tea', 'a.txt')])
    await vault.open('f2', 'tea', 'b.txt')
    const { path } = lastHandOver()
    expect(handOvers.map((each) => each.path)).toEqual([path, path, path])
    // A copy may be written in several pieces, so only calls that start a file are counted, not
    // those that append.
    expect(write.mock.calls.filter(([, , append]) => !append)).toHaveLength(1)
    expect(await readFile(path)).toEqual(content)

    // This edit bypasses the vault, which has to notice by itself that the copy no longer matches.
    await writeFile(path, 'edited')
    await vault.open('f1', 'tea', 'a.txt')
    expect(await readFile(lastHandOver().path)).toEqual(content)
  })

  it('opens no executable, under a disguised name or through a copy of equal content', async () => {
    const { vault, disk, handOvers } = await vaultIn(start)
    // Each name ends in an executable extension once case, control characters and trailing dots or
    // blanks are disregarded.
    for (const name of ['setup.exe', 'run.SH. ', 'x.e\0xe', 'x.exe\t'])
      await expect(vault.open('f1', 'tea', name)).rejects.toThrow('Запускаемый файл не открываем')
    expect(await disk.list('copies')).toEqual([])

    // Saving an executable is allowed. Opening equal content as `x.txt` is still refused, with the
    // saved name in the message, and clearing the vault must not lose that knowledge.
    await vault.save('f1', 'tea', 'x.exe')
    await expect(vault.open('f2', 'tea', 'x.txt')).rejects.toThrow('не открываем: x.exe')
    await vault.clear()
    await expect(vault.open('f3', 'tea', 'x.txt')).rejects.toThrow('не открываем: x.exe')
    expect(handOvers).toEqual([])
  })

  it("keeps a saved copy as the user's, opens it later, and can save it again", async () => {
    const { vault, disk, content, lastHandOver } = await vaultIn(start)
    const { location } = await vault.save('f1', 'tea', '../../a.txt')
    expect(dirname(location)).toBe(disk.path('downloads'))
    // Only the vault's own copy counts. After the sweep the saved file still exists, yet the used
    // bytes drop to 0.
    expect(await vault.usedBytes()).toBe(content.length)

    expect(await vault.sweep(Date.now() + 15 * DAY)).toBe(1)
    await vault.open('f1', 'tea', 'a.txt')
    expect([await disk.list('copies'), await vault.usedBytes()]).toEqual([[], 0])
    expect(lastHandOver()).toMatchObject({ action: 'open', path: location })

    expect(await readFile((await vault.save('f1', 'tea', 'a.txt')).location)).toEqual(content)
  })

  it('writes a copy again if it vanishes just before it is saved', async () => {
    vi.spyOn(console, 'warn').mockImplementation(() => {})
    const { vault, disk, content } = await vaultIn(start)
    // The first call deletes the copy and then calls the method again. The one-time mock is used
    // up by then, so the real method runs and finds no file.
    vi.spyOn(disk, 'saveToDownloads').mockImplementationOnce(async (path, name) => {
      await rm(path)
      return disk.saveToDownloads(path, name)
    })
    expect(await readFile((await vault.save('f1', 'tea', 'a.txt')).location)).toEqual(content)
  })

  it('does not sweep away a new copy together with an old one of the same name', async () => {
    const { vault, db, other, lastHandOver } = await vaultIn(start)
    await vault.open('f1', 'tea', 'photo.jpg')
    // A last use at time 0 makes f1 long expired. Opening `other` sweeps it without an explicit
    // call, and if both copies shared a path, the new one would be deleted too.
    await db.vaultFiles.update('f1', { usedAt: 0 })
    await vault.open('other', 'tea', 'photo.jpg')
    expect(await readFile(lastHandOver().path)).toEqual(other.content)
    expect(await db.vaultFiles.toCollection().primaryKeys()).toEqual(['other'])
  })
})

it('lets the desktop shell decrypt a held file itself, and reveals the copy', async () => {
  const { vault, download, content, lastHandOver } = await vaultIn(startDesktopShell)
  // The name `..` cleans to nothing usable, so the copy is named after the file id.
  await vault.reveal('f1', 'tea', '..')
  const { action, path } = lastHandOver()
  expect([action, basename(path), await readFile(path)]).toEqual(['reveal', 'f1', content])
  expect(download).not.toHaveBeenCalled()
  await expect(vault.share('f1', 'tea', 'a')).rejects.toThrow('Системного листа')
})

it('downloads the file if the desktop shell lacks one of its chunks', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const { vault, disk, other, lastHandOver } = await vaultIn(startDesktopShell)
  // One missing chunk is enough to keep the shell from assembling the file, so the content has to
  // come from `download`.
  await disk.removeChunks(other.plan.chunks.slice(-1))
  await vault.open('other', 'tea', 'a.txt')
  expect(await readFile(lastHandOver().path)).toEqual(other.content)
})

describe('on the phone', () => {
  it('opens a downloaded .apk for installation, and refuses other files', async () => {
    const { vault, disk, handOvers } = await vaultIn(startPhoneShell)
    await expect(vault.install('f1', 'tea', 'app.zip')).rejects.toThrow('только пакет Android')
    await vault.install('f1', 'tea', 'app.apk')
    // The package is opened from the downloads folder, so installing saves it there first. The
    // single entry also shows that the refused file was never handed over.
    expect(handOvers).toMatchObject([{ action: 'open', path: disk.path('downloads', 'app.apk') }])
  })

  it.each([0, 2.5 * 1024 * 1024])('saves and shares a blob of %i bytes', async (size) => {
    const { disk, handOvers } = await enterShell(startPhoneShell)
    // The pattern is five bytes long, which divides no power of two, so pieces of such a size
    // would show up if swapped or repeated.
    const content = Buffer.alloc(size, 'abcde')
    const { location } = await saveBlobToDevice(new Blob([content]), '')
    expect(location).toBe(disk.path('downloads', 'file'))
    expect(content.equals(await readFile(location))).toBe(true)

    expect(await shareBlob(new Blob([content]), 'a/b')).toBe(true)
    const path = disk.path('copies', 'a_b')
    // The blob has no type, so the generic one is reported.
    expect(handOvers).toEqual([{ action: 'share', path, mime: 'application/octet-stream' }])
  })

  it('keeps files of one name apart that are saved and shared at the same time', async () => {
    const { vault, content, other } = await vaultIn(startPhoneShell)
    // The backup is as long as the common content, so a mix-up can't be told by size, only by
    // bytes.
    const backup = randomBytes(content.length)
    const save = async (fileId: string) =>
      readFile((await vault.save(fileId, 'tea', 'photo.jpg')).location)
    const saveBackup = async () =>
      readFile((await saveBlobToDevice(new Blob([backup]), 'photo.jpg')).location)

    const saved = await Promise.all([save('f1'), save('other'), saveBackup(), save('f1')])
    const expected = [content, other.content, backup, content]
    expect(saved.map((bytes, index) => bytes.equals(expected[index]!))).not.toContain(false)
    // Saving once more afterwards must still yield each file's own bytes, though all of them were
    // saved under one name.
    expect(content.equals(await save('f1')) && other.content.equals(await save('other'))).toBe(true)
  })

  it('leaves no staged file behind when saving a blob fails', async () => {
    const { disk } = await enterShell(startPhoneShell)
    vi.spyOn(disk, 'saveToDownloads').mockRejectedValue(new Error('refused'))
    await expect(saveBlobToDevice(new Blob(['x']), 'a.txt')).rejects.toThrow('refused')
    // The blob is staged among the copies before it moves to the downloads, so a refused move has
    // to remove it and still pass on the error.
    expect(await disk.list('copies')).toEqual([])
  })
})
