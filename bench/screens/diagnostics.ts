/*
 * Measures two diagnostic functions: the command that sizes the page journal, and one refresh of
 * the memory view with 200 chats. The top level fills the journal to its limit and gives it to a
 * local client, so it must finish before the first measure runs. The baselines do comparable work
 * by hand: one reads all journal lines directly from IndexedDB, the other rewrites one text on
 * each of 200 plain cards.
 */
import '@test/support/key-ports'
import '@ionic/vue/css/core.css'
import '@/styles/colours.css'
import '@/styles/base.css'
import '@/styles/buttons.css'
import '@/styles/rows.css'
import { IonicVue } from '@ionic/vue'
import { createApp } from 'vue'
import { fakeStores } from '@test/support/fakes/stores'
import { sleep } from '@/base/sleep'
import { chatState } from '@/chat/chat-state'
import { LocalClient } from '@/client/local/local-client'
import { installPageJournal } from '@/storage/journal/journal'
import { bench } from '../bench'
import { plainElement } from '../support/drawing'
import { untilDrawn } from '../support/frame-timing'

// Imported late: the view creates the chat service, which needs the key ports filled above.
const { default: MemoryView } = await import('@/diagnostics/memory/MemoryView.vue')

const CHATS = 200
const LINE = '[PoolRouter] '.padEnd(100, 'x')

const journal = installPageJournal({ console, window, document, loadNumber: () => 1 })
// Each round notes 500 lines of 100 characters and flushes them before the next. `written` counts
// characters, so a limit of 120,000 would take three rounds and 150,000 characters. The last round
// reaches or passes the limit.
for (let written = 0; written < journal.limit; written += 500 * LINE.length) {
  for (let line = 0; line < 500; line++) journal.note(LINE)
  await journal.flush()
}
const client = new LocalClient({ journal })

function readAllLines(): Promise<void> {
  return new Promise((resolve) => {
    const opening = indexedDB.open('kiv-page-journal')
    opening.onsuccess = () => {
      opening.result.transaction('lines').objectStore('lines').getAll().onsuccess = ({
        target,
      }) => {
        // The rows are deserialised only when the result is read.
        if (target instanceof IDBRequest && target.result) resolve()
        // A connection left open could block a later upgrade or deletion of the database, and
        // every run opens a new one.
        opening.result.close()
      }
    }
  })
}

async function measureLog(): Promise<void> {
  // Sizing a ring that is partly empty would be too quick, so a result below 89 percent of the
  // limit is refused.
  const answer = await client.command('log.measure', { since: 0 })
  if (!answer.ok || answer.value.bytes < 0.89 * journal.limit)
    throw new Error('The ring is not full')
}

async function changePlainCards(): Promise<number> {
  const column = document.body.appendChild(document.createElement('div'))
  column.style.cssText = 'position: fixed; inset: 0; overflow: auto'
  column.append(...Array.from({ length: CHATS }, (_, chat) => plainElement('div', [chat, '300s'])))
  const taken = await untilDrawn(() => {
    const elements = document.getElementsByTagName('*').length
    for (const card of column.children) card.lastChild!.textContent = `${elements}s`
  })
  column.remove()
  return taken
}

/** Refreshes the memory view once, with a new countdown on every card. */
async function refreshMemoryView(): Promise<number> {
  const { renderedChats, messageListRegistry } = chatState()
  const chatIds = Array.from({ length: CHATS }, (_, chat) => `dev:chat-${chat}`)
  // Each chat gets a message list and is then entered and left once, which is what gives it a card
  // with a countdown.
  for (const chatId of chatIds) {
    messageListRegistry.getOrCreate(chatId)
    renderedChats.enter(chatId)
    renderedChats.leave(chatId)
  }
  const root = document.body.appendChild(document.createElement('div'))
  const app = createApp(MemoryView).use(fakeStores().pinia).use(IonicVue, { mode: 'ios' })
  app.mount(root)
  // Wait until just after the view's first own refresh, and then restart all countdowns.
  await sleep(1200)
  for (const chatId of chatIds) {
    renderedChats.enter(chatId)
    renderedChats.leave(chatId)
  }
  const button = root.querySelector<HTMLElement>('[data-testid=memory-refresh-button]')!
  const taken = await untilDrawn(() => button.click())
  // A view that lists fewer chats would refresh faster, so the figure is valid only with a card
  // for every chat.
  if (root.querySelectorAll('article').length !== CHATS) throw new Error('Cards are missing')
  app.unmount()
  root.remove()
  return taken
}

export default bench({
  in: 'chromium',
  measures: [
    { name: '"log.measure" on a full ring', atMost: 2, bare: readAllLines, ours: measureLog },
    {
      name: `one refresh of the memory view, ${CHATS} chats listed`,
      atMost: 4,
      bare: changePlainCards,
      ours: refreshMemoryView,
    },
  ],
})
