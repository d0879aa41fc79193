/*
 * Follows a sticker pack between two users in one long scenario, where each stage builds on the
 * state left by the one before. Anna makes a pack and sends a sticker, and Boris fetches the pack
 * from it and answers with the other picture. After that come a send interrupted by a reload and a
 * look at the pack from a chat that Boris has left.
 */
import { expect } from 'vitest'
import type { StickerPackRow } from '@/storage/schema'
import { until } from '../support/until'
import { accessibilityFaults } from './support/accessibility'
import { readTable } from './support/people'
import { setUpTwoUserChat, test, type Visitor } from './support/screens'

/**
 * The order matters: the test sends the first picture for its transparency and later picks the
 * second by its index.
 */
const PICTURES = ['transparent.png', 'photo.jpg'].map((name) => `test/fixtures/media/${name}`)

const packsOf = async ({ page }: Visitor) =>
  (await readTable(page, 'stickerPacks')) as StickerPackRow[]

/** Waits until the timeline shows this many stickers, and returns the picture of the last one. */
async function lastSticker({ page, see }: Visitor, count: number) {
  const pictures = see('sticker-message').getByTestId('sticker-picture')
  await until(async () => expect(await pictures.count()).toBe(count))
  // An image has no natural width until it has loaded. Drawn too early it would leave the canvas
  // blank, and the transparency check would pass for the wrong reason.
  await page.waitForFunction(() =>
    [...document.querySelectorAll<HTMLImageElement>('[data-testid=sticker-picture]')].every(
      ({ naturalWidth }) => naturalWidth > 0,
    ),
  )
  return pictures.last()
}

/** Runs in the page. Lets nothing else read or write the database until the page closes. */
async function keepDatabaseBusy(): Promise<void> {
  const opening = indexedDB.open('ChatDB')
  await new Promise((resolve) => (opening.onsuccess = resolve))
  const { result: db } = opening
  const store = db.transaction([...db.objectStoreNames], 'readwrite').objectStore('chats')
  // Each finished count starts the next, so the transaction never runs out of requests and cannot
  // commit. As it is a readwrite transaction over all stores, others have to wait behind it.
  const hold = () => void (store.count().onsuccess = hold)
  hold()
}

test('a pack is made and its sticker sent; the receiver gets the pack and sends one back', async ({
  visitor,
}) => {
  const { anna, boris, both } = await setUpTwoUserChat(visitor)
  await anna.see('message-input').fill('Unsent')
  await anna.see('sticker-button').click()
  await anna.see('create-pack-empty').click()
  await anna.see('pack-name-input').fill('Cats')
  await anna.see('sticker-file-input').setInputFiles(PICTURES)
  await anna.see('create-pack-submit').click()
  // Retried until the row exists and has no pending manifest, so the sticker is not sent from a
  // half-finished pack.
  const pack = await until(async () => {
    const [row] = await packsOf(anna)
    expect(row?.name).toBe('Cats')
    expect(row?.pendingManifest).toBeUndefined()
    return row!
  })
  const [transparent] = pack.stickers

  await anna.see('sticker-button').click()
  await anna.see(`sticker-${transparent!.id}`).click()
  const received = await lastSticker(boris, 1)
  const corner = await received.evaluate((picture: HTMLImageElement) => {
    const canvas = document.createElement('canvas')
    const context = canvas.getContext('2d')!
    context.drawImage(picture, 0, 0)
    // The fourth byte of a pixel is its alpha: 0 is fully transparent, while a picture flattened
    // on the way would give 255.
    return context.getImageData(0, 0, 1, 1).data[3]
  })
  expect(corner).toBe(0)
  // The sticker shows before its pack is stored, so the picture does not depend on having the
  // pack.
  expect(await packsOf(boris)).toEqual([])

  // Boris opens the picker while the pack is on its way.
  await boris.see('sticker-button').click()
  await boris.see('create-pack-empty').waitFor()
  // A dispatched event skips Playwright's check that nothing covers the button, which matters
  // while the picker is open.
  await boris.see('get-pack').dispatchEvent('click')
  await boris.see('get-pack').waitFor({ state: 'detached' })
  await boris.see('sticker-picker').getByTestId('sticker-picture').first().waitFor()
  await boris.page.keyboard.press('Escape')
  await boris.see('sticker-picker').waitFor({ state: 'detached' })
  await boris.see('sticker-enlarge').click()
  await boris.see('view-pack').click()
  const photo = boris.see('sticker-picker').getByTestId('sticker-picture').nth(1)
  await photo.waitFor()
  expect(await accessibilityFaults(boris.page)).toEqual([])
  await photo.click()
  for (const person of both) {
    await lastSticker(person, 2)
    expect(person.complaints).toEqual([])
  }
  // The pack's chat is no conversation.
  expect(await boris.page.locator('[data-testid^=chat-row-]').count()).toBe(1)
  // The draft typed at the start must outlast making a pack and sending a sticker.
  expect(await anna.see('message-input').inputValue()).toBe('Unsent')

  // Anna leaves the page while her database is busy, so the sticker is not stored.
  await anna.see('sticker-button').click()
  // The picker has to be filled before the database is blocked, because reads would wait as well.
  await anna.see(`sticker-${transparent!.id}`).waitFor()
  await anna.page.evaluate(keepDatabaseBusy)
  await anna.see(`sticker-${transparent!.id}`).click()
  // Reloading also ends the blocking transaction, so the app can use the database again and report
  // the failed sticker.
  await anna.page.reload()
  await anna.page.locator('ion-toast').getByText('Failed to send: Sticker').waitFor()

  // A chat that the user has left has no composer, but the packs of its stickers can be seen.
  const address = boris.page.url()
  await boris.see('chat-menu').click()
  await boris.see('chat-menu-leave-chat').click()
  await boris.page.locator('[data-testid^=confirm-dialog-button-destructive]').click()
  await boris.page.waitForURL('/')
  await boris.page.goto(address)
  await boris.see('left-chat-notice').waitFor()
  // The chat now holds several stickers, and Playwright refuses to click a locator that matches
  // more than one element.
  await boris.see('sticker-enlarge').first().click()
  await boris.see('view-pack').click()
  await boris.see('sticker-picker').getByTestId('sticker-picture').first().waitFor()
})
