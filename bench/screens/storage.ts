/*
 * Fills the database with chats, files and chunks, then mounts the whole storage page and times it
 * until its figures appear. Both measures use the same `openPage` and differ only in the timer
 * passed to it: one returns the time until the end, the other the longest block on the way. The
 * space, its port and the client are wired up at import, before the first page is mounted, and
 * serve all runs. The baseline merely reads the file rows and the facts about chunks.
 */
import { ValueLatch } from '@/base/latch'
import '@ionic/vue/css/core.css'
import '@/styles/colours.css'
import '@/styles/base.css'
import '@/styles/rows.css'
import { IonicVue } from '@ionic/vue'
import { createApp } from 'vue'
import { createMemoryHistory, createRouter } from 'vue-router'
import { chooseSpaceSource } from '@/chat/space/choose-space-source'
import { ChatSpace } from '@/chat/space/space'
import { spaceSource } from '@/client/local/backends/space'
import { LocalClient } from '@/client/local/local-client'
import { i18n } from '@/locales'
import StoragePage from '@/pages/storage/StoragePage.vue'
import { db } from '@/storage/database'
import { spaceStorePorts } from '@/stores/space'
import { createStores } from '@test/support/fakes/stores'
import { chatRow } from '@test/support/files/chat-row'
import { fileRow, heldElsewhere } from '@test/support/files/file-row'
import { bench } from '../bench'
import { longestBlockDuring, untilDrawn } from '../support/frame-timing'

const CHATS = 1000
const FILES = 10_000
const CHUNKS_PER_FILE = 5

/**
 * The remainder spreads the files evenly: file 1,234 belongs to chat 234, and each chat gets ten
 * files.
 */
const chatId = (at: number) => `dev:chat-${at % CHATS}:2NEpo7TZRRrL`
/**
 * Each chunk name starts with the numbers of its file and part, such as `12-3`, so no two are
 * equal. The padding to 64 characters is a letter and cannot be mistaken for another digit.
 */
const files = Array.from({ length: FILES }, (_, at) =>
  fileRow({
    id: `file-${at}`,
    chatId: chatId(at),
    chunks: Array.from({ length: CHUNKS_PER_FILE }, (_, part) => `${at}-${part}`.padEnd(64, 'a')),
    downloadStatus: 'complete',
  }),
)
await db.chats.bulkPut(Array.from({ length: CHATS }, (_, at) => chatRow(chatId(at))))
await db.fileMetadata.bulkPut(files)
// The bytes are inline, as in older rows, because storing 50,000 Blobs takes many minutes.
const chunk = { data: new Uint8Array(16), size: 16, createdAt: new Date() }
await db.fileBlobs.bulkPut(
  files.flatMap(({ chunks }) => chunks.map((hash) => ({ ...chunk, hash }))),
)

/**
 * Gives a steady number from 0 to 3 for each chat. The id of chat 7 has 23 characters, which
 * yields 3, while two-digit chats yield 0.
 */
const membersOf = (chat: string) => chat.length % 4
const space = new ChatSpace({ db, membersOf, heldElsewhere })
const spaceReady = new ValueLatch<ChatSpace>()
// The latch is set before the client is built, so the page has no wait for the space in its time.
spaceReady.set(space)
spaceStorePorts.fill({ loadSource: async () => chooseSpaceSource({ db, space }) })
const client = new LocalClient({ space: spaceSource({ spaceReady }) })

/** Opens the storage page at its list of chats, so that both accountings are on screen. */
async function openPage(time: typeof longestBlockDuring): Promise<number> {
  const root = document.body.appendChild(document.createElement('div'))
  const routes = [{ path: '/', component: StoragePage }]
  const router = createRouter({ history: createMemoryHistory(), routes })
  // The route is settled before mounting, so the first render already shows the list by chat.
  await router.push('/?part=by-chat')
  const app = createApp(StoragePage).use(IonicVue).use(i18n).use(router)
  app.use(createStores(client).pinia)
  const isShown = (testId: string) => document.querySelector(`[data-testid=${testId}]`) !== null
  const figure = await time(
    () => app.mount(root),
    () => isShown('space-total') && isShown('chat-breakdown'),
  )
  // The next run looks for its figures in the whole document, so anything left behind would end
  // its clock at once. Ionic moves modals out of the component that declares them, which is why
  // removing `root` is not enough.
  app.unmount()
  root.remove()
  for (const modal of document.querySelectorAll('ion-modal')) modal.remove()
  return figure
}

export default bench({
  in: 'chromium',
  measures: [
    {
      name: 'the storage page until all figures are shown: 10,000 files, 50,000 chunks, 1,000 chats',
      atMost: 3,
      async bare() {
        await db.fileMetadata.toArray()
        await db.fileChunks.facts?.()
      },
      ours: () => openPage(untilDrawn),
    },
    {
      name: 'the longest block of the page meanwhile',
      atMost: 100,
      ours: () => openPage(longestBlockDuring),
    },
  ],
})
