/*
 * Drives the message search with fake timers and a fake search facade. The facade records each
 * command with its resolver, so a test decides when and in which order requests are answered.
 * Setting `query` stands for typing, firing Dexie's storage event stands for changed messages, and
 * the number of requests shows whether a search has started. The table at the end checks which
 * chats a filter covers and how that scope is labelled.
 */
import { Dexie, RangeSet } from 'dexie'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { effectScope, reactive, ref } from 'vue'
import { fakeStores } from '@test/support/fakes/stores'
import { type SearchCommand, type SearchFacade, setSearchFacade } from '@/search/contract'
import { searchScopeChats, searchScopeLabel } from './search-scope'
import { useMessageSearch } from './use-message-search'

type Reply = Awaited<ReturnType<SearchFacade['command']>>

describe('useMessageSearch', () => {
  const requests: { params: SearchCommand; reply: (reply: Reply) => void }[] = []
  const query = ref('')
  const chatIds = ref<string[]>()
  let scope = effectScope()

  // `reactive` unwraps the refs, so the tests read `search.hits` without `.value`.
  const start = () => reactive(scope.run(() => useMessageSearch({ query, chatIds }))!)
  // The async variant also lets promises settle, which is all that `pause(0)` is for. The default
  // of 150 ms is the typing pause after which a search is sent.
  const pause = (ms = 150) => vi.advanceTimersByTimeAsync(ms)
  async function reply(request: number, message: string): Promise<void> {
    // The text serves as the message's id too, so `messageId` shows which reply the hits came
    // from.
    const hits = [{ chat: 'a', message, ts: 1, snippet: message, hits: [] }]
    requests[request]!.reply({ ok: true, value: { hits, total: 1, truncated: false, perChat: {} } })
    await pause(0)
  }

  beforeEach(() => {
    vi.useFakeTimers()
    vi.stubGlobal('window', globalThis)
    vi.stubGlobal('addEventListener', () => {})
    fakeStores()
    // The array is shared by the tests, so it is emptied in place.
    requests.length = 0
    query.value = 'tea'
    chatIds.value = undefined
    scope = effectScope()
    setSearchFacade(() => ({
      // The promise stays open until a test calls `reply`, so a search can be kept running for as
      // long as needed.
      command: (_, params) => new Promise((resolve) => requests.push({ params, reply: resolve })),
    }))
  })
  afterEach(() => {
    scope.stop()
    vi.useRealTimers()
    vi.unstubAllGlobals()
  })

  it('searches once typing pauses, and not again when only spaces are added', async () => {
    const search = start()
    await pause(100)
    query.value = 'tea pot '
    await pause(100)
    // The change at 100 ms restarted the wait, so nothing has been sent after 200 ms, though the
    // search already counts as loading. Another 50 ms complete the pause.
    expect([requests.length, search.loading]).toEqual([0, true])
    await pause(50)
    query.value = ' tea pot  '
    await pause()
    // The query is sent as typed, with its trailing space, although spaces at the ends do not
    // count as a change.
    expect(requests.map(({ params }) => params.query)).toEqual(['tea pot '])
  })

  it('ignores the result of a search that a newer one has replaced', async () => {
    const search = start()
    await pause()
    query.value = 'coffee'
    await pause()
    // The replies come in reverse order, so the outdated one arrives last and must not replace the
    // newer hits.
    await reply(1, 'new')
    await reply(0, 'old')
    expect([search.hits[0]?.messageId, search.loading]).toEqual(['new', false])
  })

  it('searches again as messages arrive, less often once something is found', async () => {
    start()
    const arrive = async () => {
      // Dexie announces writes through this event, with the table in the key and the changed ids
      // in the range set. An empty set names no message that was found.
      Dexie.on.storagemutated.fire({ 'idb://ChatDB/messageSearch/': new RangeSet() })
      await pause(1000)
    }
    await pause()
    requests[0]!.reply({
      ok: true,
      value: { hits: [], total: 0, truncated: false, perChat: {} },
    })
    await arrive()
    expect(requests).toHaveLength(2)
    await reply(1, 'found')
    await arrive()
    // One second was enough while there were no hits, but is not once there is one. The third
    // request is expected by three seconds after this arrival.
    expect(requests).toHaveLength(2)
    await arrive()
    await pause(1000)
    expect(requests).toHaveLength(3)
  })

  it('shows what a slow search has found while messages keep arriving', async () => {
    const search = start()
    const arrive = async () => {
      Dexie.on.storagemutated.fire({ 'idb://ChatDB/messageSearch/': new RangeSet() })
      await pause(1000)
    }
    await pause()
    await arrive()
    await arrive()
    // The first request is answered only after two arrivals, and its hits must still be shown.
    await reply(0, 'found')
    expect([search.hits[0]?.messageId, search.loading]).toEqual(['found', false])
    await pause(3000)
    // Both arrivals together lead to one further search, not to one each.
    expect(requests).toHaveLength(2)
  })

  it('searches again when a message that it found has changed, and not at once for others', async () => {
    start()
    await pause()
    await reply(0, 'found')
    const change = async (id: string) => {
      const table = 'idb://ChatDB/messageSearch/'
      // The set holds a single key, the id of the changed message.
      Dexie.on.storagemutated.fire({ [table]: new RangeSet().addKey(id) })
      await pause(1000)
      return requests.length
    }
    // One second after each change, `other` has not started a search, while `found`, which is
    // among the hits, has.
    expect([await change('other'), await change('found')]).toEqual([1, 2])
  })

  it('clears the hits without searching when the query is one character long', async () => {
    const search = start()
    await pause()
    await reply(0, 'found')
    // Without the outer spaces a single character is left.
    query.value = ' t '
    await pause()
    expect([search.tooShort, search.hits, requests.length]).toEqual([true, [], 1])
  })

  it('marks the hits as stale from a change of chats until the new result arrives', async () => {
    const search = start()
    await pause()
    chatIds.value = ['b']
    await pause(0)
    // This request was sent before the chats changed, so its reply covers the wrong chats and the
    // hits stay stale.
    await reply(0, 'everywhere')
    expect(search.stale).toBe(true)
    await pause()
    await reply(1, 'in b')
    expect([search.stale, requests[1]?.params.chats]).toEqual([false, ['b']])
  })

  it('reports a refused search as failed', async () => {
    const search = start()
    await pause()
    // A refusal resolves the promise with `ok: false` and does not reject it, so the failure has
    // to be read from the reply.
    requests[0]!.reply({ ok: false, code: 'timeout', message: '' })
    await pause(0)
    expect([search.failed, search.loading]).toEqual([true, false])
  })
})

const FOLDER = { type: 'folder', folderId: 'f' } as const
const TRASH = { type: 'folder', folderId: 'system-trash' } as const
const POOL = { type: 'pool', poolSlug: 'dev' } as const

// The columns are the filter, the chats shown, whether to search across folders, the chats covered
// and the label. A folder that shows no chats does not limit the search, so it gets no label
// either.
it.each([
  [FOLDER, ['a'], false, ['a'], '🍵 Tea'],
  [TRASH, ['a'], false, ['a'], '🗑 Trash'],
  [POOL, ['a'], false, ['a'], 'dev'],
  [FOLDER, ['a'], true, undefined, undefined],
  [FOLDER, [], false, undefined, undefined],
  [{ type: 'all' } as const, ['a'], false, undefined, undefined],
])(
  'with the filter %j showing %j and searching across folders %s, the search covers %j',
  (state, visible, acrossFolders, expected, name) => {
    const chats = searchScopeChats({ state, visible, acrossFolders })
    // The trash is expected as `🗑 Trash` and not under its stored name, while the ordinary folder
    // keeps its own.
    const folders = [
      { id: 'f', name: 'Tea', icon: '🍵' },
      { id: 'system-trash', name: 'Корзина', icon: '🗑', systemType: 'trash' } as const,
    ]
    // The blank name is empty once trimmed, so the label falls back to the slug `dev`.
    const pools = [{ slug: 'dev', name: ' ' }]
    expect(chats).toEqual(expected)
    expect(searchScopeLabel({ state, scoped: Boolean(chats), folders, pools })?.name).toBe(name)
  },
)
