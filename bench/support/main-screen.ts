/*
 * Shows the real main screen over the page's shared database, which is the one that the stores
 * read. Call `storeReadChat` before `mountMainScreen`, so that the chat has its rows when the
 * screen opens. The first import is there only for its side effects and stands ahead of the app's
 * modules because imports are evaluated in order.
 */
import '@test/support/key-ports'
import { IonApp, IonicVue } from '@ionic/vue'
import { createApp, h } from 'vue'
import { createMemoryHistory } from 'vue-router'
import NavHost from '@/app/NavHost.vue'
import { createAppRouter } from '@/app/router'
import { i18n } from '@/locales'
import { followRouter } from '@/shell/navigation'
import { openChatsFromUrl } from '@/shell/opening/open-chats-from-url'
import { db } from '@/storage/database'
import { newChatRow } from '@/storage/new-chat-row'
import type { AvatarRow } from '@/storage/schema'
import { chatAddress } from '@/views/chat/screen/use-chat-address'
import { createStoresOver } from '@test/support/chat/timelines'

/**
 * Messages lie one second apart, so 60,000 of them fit between this time and the loading of the
 * module. A longer chat would run into the future.
 */
const START = Date.now() - 60_000_000

export const emptyChat = (id: string) => newChatRow(id, { name: id, createdAt: new Date(START) })

/** Stores a chat with `count` messages, all of which `me` has read. */
export async function storeReadChat(id: string, me: AvatarRow, count: number): Promise<void> {
  await db.chats.put(emptyChat(id))
  await db.messagesView.bulkPut(
    Array.from({ length: count }, (_, at) => ({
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
  // Times here are in microseconds. With a count of 3, the messages lie at 0, 1 and 2 seconds
  // after `START`, and the cursor at 3 seconds with the id of message 2, so none is left unread.
  await db.advanceReadCursor(id, me.did!, (START + count * 1000) * 1000, `${id} ${count - 1}`)
}

/** Mounts the main screen over the page's database, without any network, and opens a chat. */
export async function mountMainScreen(me: AvatarRow, chatId: string) {
  const { pinia, store } = await createStoresOver({ db, me })
  const router = createAppRouter(createMemoryHistory())
  // Waits for the route before mounting, so the first render already shows the chat and not the
  // start page.
  await router.push(chatAddress(chatId))
  followRouter(router)
  const root = document.body.appendChild(document.createElement('main'))
  const app = createApp(() => h(IonApp, () => h(NavHost)))
    .use(pinia)
    .use(IonicVue, { mode: 'ios' })
    .use(router)
    .use(i18n)
  app.mount(root)
  openChatsFromUrl()
  return { store, root }
}
