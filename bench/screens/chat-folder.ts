/*
 * Measures how long the folder preview takes to enter a folder of 5,000 files in a tree of 10,000.
 * Loading builds the records, pushes them with their files and members into fake stores, mounts
 * the section in a narrow column and waits for the top level to be drawn. A run clicks a folder,
 * waits for its first file and goes back up, so the next run starts from the same place. The
 * baseline filters, sorts and draws plain buttons.
 */
import '@/styles/colours.css'
import '@/styles/base.css'
import '@/styles/buttons.css'
import { createApp, h } from 'vue'
import type { CollectionRecord, FileEntry, MemberEntry } from '@/client/contract/types'
import '@/locales/on-demand'
import FolderPreviewSection from '@/views/chat/folder-preview/FolderPreviewSection.vue'
import { fakeStores } from '@test/support/fakes/stores'
import { bench } from '../bench'
import { drawPlain, plainElement } from '../support/drawing'
import { untilDrawn } from '../support/frame-timing'

const PATHS = 10_000
const SHOWN = 200
const CHAT = 'dev:tea:2NEpo7TZRRrL'
const author = { id: 'did:boris', name: 'Boris' }

/**
 * Odd records go to `Photos`, even ones to 50 folders under `Texts`. As 7919 shares no factor with
 * 10,000, the multiplication shuffles the numbers without repeating one: record 1 becomes `beach
 * 7919`, record 3 `beach 3757`.
 */
const records = Array.from({ length: PATHS }, (_, at): CollectionRecord => ({
  key: `${at % 2 ? 'Photos' : `Texts/${at % 100}`}/beach ${(at * 7919) % PATHS}.jpg`,
  pointer: { y: 'file', i: `file ${at}` },
  state: { n: `beach ${at}.jpg`, z: at },
  ts: at,
  author,
}))
/**
 * The ids match the pointers of the records, which connects each entry in the tree with its file.
 */
const files = records.map((_, at): FileEntry => ({
  id: `file ${at}`,
  chatId: CHAT,
  name: `beach ${at}.jpg`,
  mime: 'image/jpeg',
  size: at,
  state: 'complete',
  chunksHave: 1,
  chunksTotal: 1,
  deleted: false,
  createdAt: new Date(at),
}))

/**
 * An odd number times 7919 stays odd modulo 10,000, so `Photos` holds the odd numbers and this
 * name sorts first.
 */
const FIRST = 'Photos/beach 1.jpg'

const { pinia, contract } = fakeStores()
const creator = { did: author.id, isCreator: true } as MemberEntry
contract.push('members', { chatId: CHAT, active: [creator], former: [], loaded: true })
contract.push('files', { chatId: CHAT, files })
contract.push('collection', { chatId: CHAT, owner: author.id, name: 'files', values: records })

const column = document.body.appendChild(document.createElement('main'))
column.style.cssText = 'position: fixed; inset: 0 auto 0 0; width: 360px; overflow: auto'
createApp(() => h(FolderPreviewSection, { chatId: CHAT }))
  .use(pinia)
  .mount(column)
const see = (testId: string) =>
  column.querySelector<HTMLElement>(`[data-testid="folder-preview-${testId}"]`)
// Starts nothing, just waits: a run needs the folder's button to be there.
await untilDrawn(
  () => {},
  () => see('dir-Photos') !== null,
)

export default bench({
  in: 'chromium',
  measures: [
    {
      name: `entering a folder of a tree of ${PATHS} files`,
      atMost: 2,
      bare: () =>
        drawPlain(() => {
          // Goes through all 10,000 keys and sorts 5,000 names, but draws only the first 200.
          const names = records.flatMap(({ key }) =>
            key.startsWith('Photos/') ? [key.slice('Photos/'.length)] : [],
          )
          return names
            .sort(new Intl.Collator('ru').compare)
            .slice(0, SHOWN)
            .map((name) => plainElement('button', [name, '1.5 MB · bytes are here']))
        }),
      async ours() {
        const taken = await untilDrawn(
          () => see('dir-Photos')!.click(),
          () => see(`file-${FIRST}`) !== null,
        )
        // Restores the top level. Its time is thrown away.
        await untilDrawn(
          () => see('up')!.click(),
          () => see('dir-Photos') !== null,
        )
        return taken
      },
    },
  ],
})
