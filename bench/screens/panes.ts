import '@test/support/key-ports'
import { IonApp, IonicVue } from '@ionic/vue'
import { Dexie } from 'dexie'
import { createApp, h } from 'vue'
import { createMemoryHistory } from 'vue-router'
import { currentIdentity, localUser } from '@/account/current-user'
import { createAvatar, initialize } from '@/account/identities'
import { adoptSettings } from '@/account/device-owner'
import NavHost from '@/app/NavHost.vue'
import { createAppRouter } from '@/app/router'
import { i18n } from '@/locales'
import { followRouter } from '@/shell/navigation'
import { openChatsFromUrl } from '@/shell/opening/open-chats-from-url'
import { db } from '@/storage/database'
import { ChatPanes } from '@/stores/panes'
import { chatAddress } from '@/views/chat/screen/use-chat-address'
import { createStoresOver } from '@test/support/chat/timelines'
import { bench } from '../bench'
import { nextFrame, untilDrawn } from '../support/frame-timing'

const ROWS = 500
const START = Date.now() - 60_000_000
const CHATS = ['dev:tea:2NEpo7TZRRrL', 'dev:walk:2NEpo7TZRRrL'] as const

await initialize()
await createAvatar('Anna')
const me = currentIdentity()!

for (const id of CHATS) {
  const createdAt = new Date(START)
  const flags = { unreadCount: 0, isArchived: false, isPinned: false }
  await db.chats.put({ id, name: id, createdAt, lastActivity: createdAt, ...flags })
  await db.messagesView.bulkPut(
    Array.from({ length: ROWS }, (_, at) => ({
      id: `${id} ${at}`,
      chatId: id,
      senderAvatarId: at % 3 ? 'did:boris' : me.did!,
      senderName: 'Boris',
      type: 'text',
      content: 'Tea is ready, and the rain has stopped.',
      createdAt: new Date(START + at * 1000),
      ts: (START + at * 1000) * 1000,
      status: 'sent',
    })),
  )
  await db.advanceReadCursor(id, me.did!, (START + ROWS * 1000) * 1000, `${id} ${ROWS - 1}`)
}

/** The same database opened with plain Dexie, for the baseline. */
const plain = await new Dexie(db.name, { cache: 'disabled' }).open()

// The main screen, with both chats side by side and 500 rows in each

const { pinia, store } = await createStoresOver({ db, me })
const router = createAppRouter(createMemoryHistory())
await router.push(chatAddress(CHATS[0]))
followRouter(router)
createApp(() => h(IonApp, () => h(NavHost)))
  .use(pinia)
  .use(IonicVue, { mode: 'ios' })
  .use(router)
  .use(i18n)
  .mount(document.body.appendChild(document.createElement('main')))
openChatsFromUrl()

const areListsReady = (count: number) => () =>
  document.querySelectorAll('[role=log][aria-busy=false]').length === count
await untilDrawn(() => {}, areListsReady(1))
ChatPanes.placeBeside(CHATS[1])
await untilDrawn(
  () => adoptSettings({ ...localUser()!.settings, splitView: true }),
  areListsReady(2),
)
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
        const index = 1 - ChatPanes.state.active
        const chatId = ChatPanes.state.panes[index]!
        const pane = document.querySelector(`[data-testid=pane-${index}]`)!
        const figure = await untilDrawn(
          () => pane.dispatchEvent(new PointerEvent('pointerdown')),
          () =>
            store.currentChat?.id === chatId &&
            Boolean(store.windowOf(chatId)?.timelineAnswer.value),
        )
        if (drawnRows().some((row) => !before.has(row))) throw new Error('A row was mounted again')
        return figure
      },
    },
  ],
})
