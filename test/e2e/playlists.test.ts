/*
 * Builds lists out of a chat's messages, through the menus that a user would take, and checks that
 * other pages follow. Songs are sent through the engine to save time, with their names as message
 * text so that they can be found again. In the first test two members change the same playlist; in
 * the second, another tab of the same user deletes a message that a collection still holds.
 */
import { expect } from 'vitest'
import { mediaFixture } from '../support/files/media-fixtures'
import { until } from '../support/until'
import { DESKTOP, setUpTwoUserChat, test, Visitor } from './support/screens'

const TUNE = [...mediaFixture('tune.opus')]

/** Sends a song of 20 seconds for each name, with the name as the message. */
const sendSongs = (sender: Visitor, names: readonly string[]) =>
  sender.withEngine(
    async ({ chat, songs, bytes }) => {
      // Each song gets a message of its own, because the lists are filled message by message.
      for (const name of songs) {
        const file = new File([new Uint8Array(bytes)], `${name}.opus`, { type: 'audio/ogg' })
        const id = await engine.service.fileService!.sendFile(chat, file)
        await engine.service.sendMessageWithFiles(name, [id], chat)
      }
      // Only this tab receives the acks, so wait for them before it closes.
      while (await engine.db.messagesView.filter(({ status }) => status === 'pending').count())
        await new Promise((resolve) => setTimeout(resolve, 50))
    },
    { songs: names, bytes: TUNE },
  )

/**
 * Ends with the press on the list's name. An existing list needs no more, while 'New playlist'
 * opens a dialog that the caller has to fill in.
 */
async function addToList(person: Visitor, song: string, list: string): Promise<void> {
  await person.message(song).getByTestId('file-press').click({ button: 'right' })
  await person.see('context-menu-more').click()
  await person.see('context-menu-add-to-list').click()
  await person.see('collection-pick').getByRole('button', { name: list }).click()
}

/** Returns the names of the songs in the list on screen. */
const songsOf = async (person: Visitor) => {
  const rows = await person.page.locator('[data-testid^=collection-item-open-]').allInnerTexts()
  // Takes the one character before the extension, so a row with 'A.opus' and other text gives
  // 'A.opus'. A row without a song gives undefined, which makes a comparison fail instead of
  // hiding the row.
  return rows.map((row) => row.match(/\w\.opus/)?.[0])
}

test('members keep a playlist together, and the player follows its order', async ({ visitor }) => {
  const { anna, boris } = await setUpTwoUserChat(visitor)
  await sendSongs(anna, ['A', 'B', 'C'])
  // C is sent last, so the songs before it should be there too when Boris starts his list.
  await boris.message('C').waitFor()

  await addToList(boris, 'A', 'New playlist')
  const dialog = boris.see('confirm-dialog-modal')
  await dialog.getByRole('textbox').fill('Saturday')
  await dialog.getByRole('button', { name: 'OK' }).click()
  await boris.see('collection-right-m').click()
  // The list has to exist before the next call can pick 'Saturday' by name.
  await boris.page.getByText('Added').waitFor()
  await addToList(boris, 'C', 'Saturday')

  await boris.see('filter-playlists').click()
  await boris.page.locator('[data-testid^=playlist-row-] [data-row]').click()
  await until(async () => expect(await songsOf(boris)).toEqual(['A.opus', 'C.opus']))
  // The last row is C. Moving it up turns A, C into C, A, which differs from the order in the
  // chat.
  await boris.page.locator('[data-testid^=collection-item-up-]').last().click()
  await until(async () => expect(await songsOf(boris)).toEqual(['C.opus', 'A.opus']))

  // The chat's own next song after C would be none.
  await boris.see('playlist-view-play').click()
  await boris.see('mini-player-title').getByText('C.opus').waitFor()
  // A was sent before C, so Next can reach it only by following the playlist.
  await boris.see('mini-player-next').click()
  await boris.see('mini-player-title').getByText('A.opus').waitFor()

  await anna.see('chat-menu').click()
  await anna.see('chat-menu-view-media').click()
  await anna.see('media-drawer-tab-lists').click()
  await anna.page.locator('[data-testid^=collection-list-]').click()
  await until(async () => expect(await songsOf(anna)).toEqual(['C.opus', 'A.opus']))
  // Anna deletes a list that Boris created, while he has it open. His view has to notice without a
  // reload.
  await anna.see('collection-delete').click()
  await anna.see('confirm-dialog-modal').getByRole('button', { name: 'Delete' }).click()
  await boris.see('playlist-view-not-found').waitFor()
  expect([...anna.complaints, ...boris.complaints]).toEqual([])
})

test('a press on a collection’s message tells that its author deleted it', async ({ visitor }) => {
  const anna = await visitor('Anna', DESKTOP)
  await anna.page.goto('/')
  await anna.createIdentity()
  await anna.createChat('Tea')
  await anna.say('Green')
  await anna.openMessageMenu('Green')
  await anna.see('context-menu-more').click()
  await anna.see('context-menu-add-to-list').click()
  await anna.see('collection-pick').getByRole('button', { name: 'New collection' }).click()
  const dialog = anna.see('confirm-dialog-modal')
  await dialog.getByRole('textbox').fill('Kinds')
  await dialog.getByRole('button', { name: 'OK' }).click()
  await anna.see('collection-right-m').click()
  await anna.page.getByText('Added').waitFor()
  const item = anna.page.locator('[data-testid^=collection-item-open-]')
  await anna.see('chat-menu').click()
  await anna.see('chat-menu-view-media').click()
  await anna.see('media-drawer-tab-lists').click()
  await anna.page.locator('[data-testid^=collection-list-]').click()
  await item.getByText('Green').waitFor()

  // A tab of the same context shares the account and its storage. The first tab can therefore keep
  // the collection open while the message is deleted elsewhere.
  const tab = new Visitor('Anna', await anna.context.newPage(), anna.context)
  await tab.page.goto(anna.page.url())
  await tab.useMessageMenu('Green', 'delete')
  await item.getByText('This message was deleted').waitFor()
  // The entry outlives its message, and a press on it must give an explanation instead of leading
  // nowhere.
  await item.click()
  await anna.page.getByText('Deleted message').waitFor()
})
