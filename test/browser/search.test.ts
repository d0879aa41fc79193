/*
 * Tests message search across page loads, with an iframe standing in for each page. Every openPage
 * call loads the search modules afresh, starts the index and waits for its first sweep, while
 * stored messages remain in the database that the pages share. A message written after the sweep
 * tests live indexing; one written between two iframes tests what the next sweep picks up.
 */
import { expect, test } from 'vitest'
import { fileRow } from '../support/files/file-row'
import type { MessageView } from '@/protocol/types'
import { snippetParts } from '@/search/match'
import { db } from '@/storage/database'
import { until } from '../support/until'

const CHAT = 'dev:tea:2NEpo7TZRRrL'

/**
 * Loads the search modules in a new iframe. Its `search` returns snippets with the hits in
 * brackets.
 */
async function openPage() {
  const frame = document.body.appendChild(document.createElement('iframe'))
  const page = frame.contentWindow as Window & typeof globalThis
  // The eval belongs to the iframe, so the import resolves in its own module map. Importing from
  // the test page would return modules that are already loaded, with their state.
  const load = page.eval(`(file) => import("${location.origin}/src/" + file)`)
  const start: typeof import('@/search/start') = await load('search/start.ts')
  const engine: typeof import('@/search/engine') = await load('search/engine.ts')
  const contract: typeof import('@/search/contract') = await load('search/contract.ts')
  const storage: typeof import('@/storage/database') = await load('storage/database.ts')

  const source = contract.searchDepsOf(engine.messageSearchEngine)
  // Search commands are answered directly by this iframe's engine, so no client or node is needed.
  contract.setSearchFacade(() => ({
    command: async (_, params) => ({ ok: true, value: await source.search(params) }),
  }))
  await start.startMessageSearch()
  // After the initial sweep, new messages can only be indexed by the live listener.
  await until(() => expect(start.searchIndexBuilding.value).toBe(false))
  return {
    db: storage.db,
    async search(query: string) {
      const { hits } = await contract.searchMessages(query)
      return hits.map(({ snippet }) =>
        snippetParts(snippet)
          .map(({ text, hit }) => (hit ? `[${text}]` : text))
          .join(''),
      )
    },
    close: () => frame.remove(),
  }
}

const message = (id: string, content: string, rest: Partial<MessageView> = {}): MessageView => ({
  id,
  chatId: CHAT,
  senderAvatarId: 'did:kiv:anna',
  type: 'text',
  content,
  createdAt: new Date(),
  ts: Date.now() * 1000,
  status: 'sent',
  ...rest,
})

test('indexes new messages live, and on reload those written while no index was running', async () => {
  const first = await openPage()
  await first.db.persistMessages([{ message: message('a', '👩‍💻😀 Чай в пять, чай!') }])
  // The hit ignores case. The emoji before it take several UTF-16 units each, so brackets in the
  // right place show that the offsets still fit the text.
  await until(async () => expect(await first.search('чай')).toEqual(['👩‍💻😀 [Чай] в пять, [чай]!']))
  first.close()

  // No search index runs in this window.
  await db.fileMetadata.put(
    fileRow({
      id: 'song',
      chatId: CHAT,
      senderDid: 'did:kiv:anna',
      createdAt: new Date(),
      name: 'track01.mp3',
      info: [{ t: 'id3', v: { TIT2: 'Evening Bells' } }],
    }),
  )
  // The message holds only a reference to the file, yet its snippet also contains the file name
  // and the title from the ID3 tags. The word "bells" occurs only in that title.
  const song = message('b', '😀 Listen', { type: 'file', fileRefs: ['song'] })
  await db.persistMessages([{ message: song }])

  const second = await openPage()
  expect(await second.search('bells')).toEqual(['😀 Listen\ntrack01.mp3\nEvening [Bells]'])
  second.close()
})
