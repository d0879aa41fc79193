/*
 * Times the switch between two chats shown side by side, against reading one chat's rows with
 * plain Dexie. The setup runs once when the module loads, in a fixed order: identity, stored
 * chats, main screen, second pane, then the 500 rows of both windows. Both sides read the same
 * database, and a run leaves the other pane active for the next one.
 */
import { Dexie } from 'dexie'
import { currentIdentity, localUser } from '@/account/current-user'
import { createAvatar } from '@/account/identity/create-avatar'
import { initialize } from '@/account/identity/identities'
import { adoptSettings } from '@/account/device-owner'
import { db } from '@/storage/database'
import { ChatPanes } from '@/stores/panes'
import { bench } from '../bench'
import { nextFrame, untilDrawn } from '../support/frame-timing'
import { mountMainScreen, storeReadChat } from '../support/main-screen'

const ROWS = 500
const CHATS = ['dev:tea:2NEpo7TZRRrL', 'dev:walk:2NEpo7TZRRrL'] as const

await initialize()
await createAvatar('Anna')
const me = currentIdentity()!
for (const id of CHATS) await storeReadChat(id, me, ROWS)

/** The same database opened with plain Dexie, for the baseline. */
const plain = await new Dexie(db.name, { cache: 'disabled' }).open()

// The main screen, with both chats side by side and 500 rows in each

const { store } = await mountMainScreen(me, CHATS[0])

const areListsReady = (count: number) => () =>
  document.querySelectorAll('[role=log][aria-busy=false]').length === count
await untilDrawn(() => {}, areListsReady(1))
ChatPanes.placeBeside(CHATS[1])
await untilDrawn(
  () => adoptSettings({ ...localUser()!.settings, splitView: true }),
  areListsReady(2),
)
// Requesting all 500 rows of both chats here keeps that work out of the measured press.
for (const id of CHATS) {
  const chatWindow = store.windowOf(id)!
  await chatWindow.waitForWindowAnswer(chatWindow.requestWindow({ limit: ROWS }), 5000)
}

const drawnRows = () => [...document.querySelectorAll('[data-slot]')]

export default bench({
  in: 'chromium',
  measures: [
    {
      name: 'a press on the other pane until its chat is the open one, 500 rows in each',
      atMost: 4,
      async bare() {
        await plain
          .table('messagesView')
          .where('[chatId+pos]')
          .between([CHATS[0], Dexie.minKey], [CHATS[0], Dexie.maxKey])
          .toArray()
        await nextFrame()
      },
      async ours() {
        await untilDrawn(() => {})
        const before = new Set(drawnRows())
        // With two panes, 1 minus the active index is the other one: 0 gives 1 and 1 gives 0, so
        // successive runs go back and forth.
        const index = 1 - ChatPanes.state.active
        const chatId = ChatPanes.state.panes[index]!
        const pane = document.querySelector(`[data-testid=pane-${index}]`)!
        const figure = await untilDrawn(
          () => pane.dispatchEvent(new PointerEvent('pointerdown')),
          () =>
            store.currentChat?.id === chatId &&
            Boolean(store.windowOf(chatId)?.timelineAnswer.value),
        )
        // Rows are compared as DOM elements. One that was not there before the press was built
        // anew, and the run then fails instead of giving a figure.
        if (drawnRows().some((row) => !before.has(row))) throw new Error('A row was mounted again')
        return figure
      },
    },
  ],
})
