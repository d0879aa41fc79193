/*
 * Follows one linked folder through its life in the app without a separate node: linking, sharing
 * both ways, a folder that turns up empty, a rule for file kinds, and removal of the link. Anna's
 * page has the desktop shell and owns the folder, while Boris can just browse it and send files to
 * the chat. Each stage leaves files on disk that later counts and the final listing rely on, so a
 * file added or removed in between changes those expectations.
 */
import { mkdir, readdir, readFile, rename, rm, rmdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, onTestFinished } from 'vitest'
import { startDesktopShell } from '@dev/shell/desktop'
import { installShell } from '@dev/shell/install'
import { until } from '../support/until'
import { setUpTwoUserChat, test, type Visitor } from './support/screens'

async function openInfo({ see }: Visitor): Promise<void> {
  await see('chat-menu').click()
  await see('chat-menu-view-info').click()
}

test('a linked folder and its chat share their files, and everybody can browse the folder', async ({
  visitor,
}) => {
  const { anna, boris } = await setUpTwoUserChat(visitor)
  const shell = await startDesktopShell()
  onTestFinished(async () => {
    await shell.close()
  })
  await installShell(anna.context, shell)
  await anna.page.reload()
  await anna.isIn('Tea')

  const folder = await shell.folders.create('Holiday')
  // Creates `Photos` for every file, so that a nested name needs no extra step. With `recursive`,
  // an existing folder is no error.
  const put = async (name: string, text: string) => {
    await mkdir(join(folder, 'Photos'), { recursive: true })
    await writeFile(join(folder, name), text)
  }
  // Put there before the link exists, so that the test can show below that linking does not share
  // older files.
  await put('old.txt', 'was there before')
  shell.folders.setPick(folder)
  await openInfo(anna)
  await anna.see('folder-sync-add').click()
  await anna.see('folder-sync-pick').click()
  const link = anna.page.locator('[data-testid^=folder-sync-link-]')
  await link.getByText('Holiday').waitFor()

  // Covers a subfolder and a name outside ASCII, which must come through unchanged as part of the
  // path.
  await put('Photos/пляж.txt', 'sand')
  await put('plan.txt', 'tickets')
  await openInfo(boris)
  await boris.see('folder-preview-dir-Photos').click()
  await boris.see('folder-preview-file-Photos/пляж.txt').click()
  await boris.see('folder-preview-file-Photos/пляж.txt').getByText('bytes are here').waitFor()
  await boris.see('folder-preview-up').click()
  await boris.see('folder-preview-file-plan.txt').waitFor()
  // `count()` does not wait. It means something here because `plan.txt`, written last, has already
  // arrived in the listing.
  expect(await boris.see('folder-sync-section').count()).toBe(0)
  expect(await boris.see('folder-preview-file-old.txt').count()).toBe(0)

  await boris.see('chat-info-modal-close').click()
  const [name, mimeType, buffer] = ['from Boris.txt', 'text/plain', Buffer.from('hello')]
  await boris.sendFiles({ name, mimeType, buffer })
  await until(async () => expect(await readdir(folder)).toContain('from Boris.txt'))
  expect(await readFile(join(folder, 'from Boris.txt'), 'utf8')).toBe('hello')

  // A folder that is suddenly empty may be an unplugged disk. No rule has kept the file back.
  await rename(folder, `${folder} away`)
  // The path of the link is valid again but leads to an empty folder, and the real files are kept
  // next to it.
  await mkdir(folder)
  await boris.sendFiles({ name: 'late.txt', mimeType, buffer: Buffer.from('late') })
  await link.getByRole('button', { name: '1 failed', exact: true }).waitFor()
  // `rmdir` fails on a folder with content, so this also shows that `late.txt` was not written
  // into the empty one.
  await rmdir(folder)
  await rename(`${folder} away`, folder)
  await anna.see('folder-sync-run-now').click()
  await until(async () => expect(await readdir(folder)).toContain('late.txt'))
  // Removed so that it does not appear in the counts and the listing below.
  await rm(join(folder, 'late.txt'))
  // `splice(0)` takes the expected complaints out of the list, so that the last check of the test
  // can demand an empty one. The set merges repeats of the same message.
  expect([...new Set(anna.complaints.splice(0))]).toEqual([expect.stringContaining('is empty now')])

  // A new rule also applies to what was in the folder before.
  await link.locator('[data-testid^=folder-sync-rules-]').click()
  // Only a local node can do that.
  expect(await anna.see('folder-sync-serve-in-place').count()).toBe(0)
  await anna.see('folder-sync-rule-kind-image').click()
  await anna.see('folder-sync-rules-save').click()
  await anna.see('folder-sync-rules-save').waitFor({ state: 'hidden' })
  await put('notes.txt', 'not a picture')
  // Two text files have not been shared by now: `old.txt`, which predates the link, and the new
  // `notes.txt`.
  await link.getByText('2 did not pass the rules').click()
  await link.getByText('notes.txt — wrong kind of file').waitFor()

  await link.locator('[data-testid^=folder-sync-remove-]').click()
  await anna.page.getByRole('button', { name: 'Remove', exact: true }).click()
  await link.waitFor({ state: 'hidden' })
  // Removing the link must leave the files on disk. Both lists are sorted because `readdir`
  // promises no order.
  expect((await readdir(folder)).sort()).toEqual(
    ['Photos', 'from Boris.txt', 'notes.txt', 'old.txt', 'plan.txt'].sort(),
  )
  expect([...anna.complaints, ...boris.complaints]).toEqual([])
})
