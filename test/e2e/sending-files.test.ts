/*
 * Sends files by dropping them and through the file input, and checks that edited tags reach the
 * other member and that a typed caption is not lost. Dropping goes through the browser's debugging
 * protocol with real paths, while the failed send comes from patching IndexedDB inside the page.
 * The patch comes last, since the sends before it have to be stored.
 */
import { expect } from 'vitest'
import type { FileMetadataRow } from '@/storage/schema'
import { until } from '../support/until'
import { readTable } from './support/people'
import { setUpTwoUserChat, test, type Visitor } from './support/screens'

/**
 * The path is absolute because the browser opens the file itself. An empty name gives the folder.
 */
const fixture = (name: string) => `${process.cwd()}/test/fixtures/media/${name}`

async function drop({ page, context }: Visitor, files: string[]): Promise<void> {
  // The protocol's drag events carry paths on disk, so the page receives real files and folders,
  // which a scripted DOM event could not give it.
  const session = await context.newCDPSession(page)
  const data = { items: [], files, dragOperationsMask: 1 }
  const drag = (type: 'dragEnter' | 'dragOver' | 'drop') =>
    session.send('Input.dispatchDragEvent', { type, x: 800, y: 400, data })
  await drag('dragEnter')
  // As with a mouse, the drag goes on after the page has shown where to drop.
  await page.getByText('Drop files here').waitFor()
  await drag('dragOver')
  await drag('drop')
}

/** Makes every write of a file's chunk fail. */
function fillDisk(): void {
  // Patching the prototype also covers databases that are already open. It lasts until the page is
  // loaded anew.
  const { prototype } = IDBObjectStore
  for (const method of ['put', 'add'] as const)
    prototype[method] = new Proxy(prototype[method], {
      apply(write, store: IDBObjectStore, args) {
        // Other stores are still written, so only the file's content fails to be stored.
        if (/blob|chunk/i.test(store.name)) throw new DOMException('Full', 'QuotaExceededError')
        return Reflect.apply(write, store, args)
      },
    })
}

test('sends a dropped song with edited tags, and keeps a caption when its chat is left or the send fails', async ({
  visitor,
}) => {
  const { anna, boris } = await setUpTwoUserChat(visitor)
  const toast = (text: string) => boris.page.locator('ion-toast').getByText(text).waitFor()

  // Nothing can be dropped before the chat has its input. The fixtures' folder is dropped too, and cannot be read.
  await boris.see('message-input').waitFor()
  await drop(boris, [fixture('v24.mp3'), fixture('')])
  await toast('Failed to read "media"')
  await boris.see('file-preview-read-tags').waitFor()
  await boris.see('file-preview-tag-album').fill('Rainy days')
  await boris.see('file-preview-message').fill('For the tea')
  await boris.page.keyboard.press('Control+Enter')
  await anna.message('For the tea').waitFor()
  const files = (await readTable(anna.account, 'fileMetadata')) as FileMetadataRow[]
  // Read from Anna's table, so the edited album has travelled with the file. Other entries may
  // stand beside it.
  expect(files.find(({ name }) => name === 'v24.mp3')?.info).toContainEqual({
    t: 'user',
    v: { album: 'Rainy days' },
  })

  await boris.createChat('Map')
  // Puts Map right before Tea in the history, which the steps back and forward below rely on.
  await boris.choose('Tea')
  await boris.see('file-input').setInputFiles(fixture('photo.jpg'))
  await boris.see('file-preview-message').fill('The garden')
  await boris.page.goBack()
  await boris.isIn('Map')
  await boris.page.goForward()
  await boris.page.evaluate(fillDisk)
  await boris.see('file-preview-send').click()
  await toast('Failed to send files')
  // After the failure the caption is found in the chat's own input, where it can be sent again.
  await until(async () => expect(await boris.see('message-input').inputValue()).toBe('The garden'))
})
