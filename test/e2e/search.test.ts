/*
 * Follows a search from the sidebar to the panel, to a hit and back. One matching message is
 * deleted and the others are spread over two chats, so each list of snippets shows which chats
 * were searched and in what order.
 */
import { expect } from 'vitest'
import { until } from '../support/until'
import { DESKTOP, test } from './support/screens'

test('finds messages in the chat list and the panel, opens a hit and returns to the hits', async ({
  visitor,
}) => {
  const anna = await visitor('Anna', DESKTOP)
  const { page, see } = anna
  await page.goto('/')
  await anna.createIdentity()
  await anna.createChat('Tea')
  for (const text of ['green samovar', 'old samovar', 'broken samovar']) await anna.say(text)
  await anna.useMessageMenu('broken samovar', 'delete')
  await see('chat-name-input').waitFor({ state: 'hidden' })
  await anna.createChat('Garden')
  await anna.say('a samovar under the apple tree')

  const snippets = (within: string) => see(within).locator('.snippet').allInnerTexts()
  // Newest first, across both chats, and without the deleted 'broken samovar'.
  const all = ['a samovar under the apple tree', 'old samovar', 'green samovar']
  await see('search-bar-input').fill('samo')
  await until(async () => expect(await snippets('sidebar-search')).toEqual(all))

  await see('sidebar-search-advanced').click()
  // The panel starts with the open chat, Garden, which holds only the first of the three hits.
  await until(async () => expect(await snippets('search-panel')).toEqual(all.slice(0, 1)))
  await see('search-scope-all').click()
  // The reload can restore the scope only once it is in the address.
  await page.waitForURL(/scope=all/)
  await page.reload()
  await until(async () => expect(await snippets('search-panel')).toEqual(all))

  // One press leads to the second hit, 'old samovar', so the first is selected from the start.
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('Enter')
  await anna.isIn('Tea')
  await anna.message('old samovar').waitFor()
  await page.goBack()
  await until(async () => expect(await snippets('search-panel')).toEqual(all))
  await page.keyboard.press('Escape')
  await anna.message('a samovar under the apple tree').waitFor()
  expect(anna.complaints).toEqual([])
})
