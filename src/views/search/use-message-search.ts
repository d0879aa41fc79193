import { useThrottleFn, useTimeoutFn } from '@vueuse/core'
import { computed, type MaybeRefOrGetter, onScopeDispose, shallowRef, toValue, watch } from 'vue'
import { searchMessages } from '@/search/contract'
import type { SearchResult } from '@/search/engine'
import { watchTable } from '@/storage/db/watch-table'
import { useChatStore } from '@/stores/chat'

export const MIN_QUERY_LENGTH = 2
/** How many hits are shown at first, and how many more each "Show more" adds. */
export const HITS_PER_PAGE = 30

export type SearchSort = 'date' | 'relevance'

export interface UseMessageSearchOptions {
  query: MaybeRefOrGetter<string>
  chatId?: MaybeRefOrGetter<string | undefined>
  chatIds?: MaybeRefOrGetter<readonly string[] | undefined>
  sort?: MaybeRefOrGetter<SearchSort>
  limit?: MaybeRefOrGetter<number>
  /** Whether the query's last word also matches longer words that start with it. */
  prefixLast?: boolean
  debounceMs?: number
  enabled?: MaybeRefOrGetter<boolean>
}

const NO_RESULT: Omit<SearchResult, 'query'> = {
  hits: [],
  total: 0,
  truncated: false,
  perChat: new Map(),
}

/** How often a search runs again, at most, while messages arrive or change. */
const SEARCH_AGAIN_MS = 1000
/** The same once something was found, because few of the messages that arrive concern the search then. */
const UPDATE_HITS_MS = 3000

let nextSurface = 1

/** Searches messages shortly after any option changes, and keeps the latest search's result. */
export function useMessageSearch(options: UseMessageSearchOptions) {
  const { query, chatId, chatIds, sort = 'date', limit = HITS_PER_PAGE, enabled = true } = options
  const { prefixLast = true, debounceMs = 150 } = options
  const surface = `search-${nextSurface++}`
  const result = shallowRef(NO_RESULT)
  const isRunning = shallowRef(false)
  const failed = shallowRef(false)
  /** True while the hits on screen were found in other chats than those now being searched. */
  const stale = shallowRef(false)
  let generation = 0
  /** The latest search that has ended. */
  let ended = 0
  /** Whether messages have arrived or changed while a search was running. */
  let isOutdated = false

  const trimmed = computed(() => toValue(query).trim())
  const isActive = computed(() => toValue(enabled) && trimmed.value.length >= MIN_QUERY_LENGTH)
  const scope = computed(() => [toValue(chatId), ...(toValue(chatIds) ?? [])].join('\0'))

  const refresh = (): Promise<void> => {
    isRunning.value = isActive.value
    failed.value = false
    return update(NO_RESULT)
  }

  /** Searches without saying so. If that fails, shows `fallback`. */
  async function update(fallback = result.value): Promise<void> {
    const own = ++generation
    const found = isActive.value ? await search() : NO_RESULT
    if (own !== generation) return
    result.value = found ?? fallback
    failed.value = !found
    isRunning.value = stale.value = false
    ended = own
    if (isOutdated) searchForArrivals()
  }

  // The query is not trimmed: a trailing space means that its last word is complete.
  const search = () =>
    searchMessages(toValue(query), {
      chatId: toValue(chatId),
      chatIds: toValue(chatIds),
      sort: toValue(sort),
      limit: toValue(limit),
      prefixLast,
      surface,
    }).catch((error: unknown) => console.warn('[search] The search failed:', error))

  const timer = useTimeoutFn(refresh, debounceMs, { immediate: false })
  const settings = [sort, limit, enabled].map((each) => () => toValue<unknown>(each))
  watch([trimmed, scope, ...settings], () => timer.start(), { immediate: true })
  watch(scope, () => {
    // The search in flight covers the old scope, so its result must not clear `stale`.
    generation++
    stale.value = isActive.value
  })
  const searchAgain = useThrottleFn(
    () => {
      // A slow search would otherwise be replaced before it has an answer, for as long as messages arrive.
      isOutdated = ended !== generation
      if (isActive.value && !isOutdated) void update()
    },
    SEARCH_AGAIN_MS,
    true,
  )
  const updateHits = useTimeoutFn(searchAgain, UPDATE_HITS_MS, { immediate: false })
  const updateHitsSoon = () => updateHits.isPending.value || updateHits.start()
  const searchForArrivals = () => void (result.value.hits.length ? updateHitsSoon() : searchAgain())
  const isShown = (id: string): boolean =>
    result.value.hits.some(({ messageId }) => messageId === id)
  // What was not found may be in the history that is still arriving, and a message that was found
  // may have been edited or deleted.
  onScopeDispose(
    watchTable('messageSearch', (ids) => {
      if (!result.value.hits.length || ids?.some(isShown)) void searchAgain()
      else updateHitsSoon()
    }),
  )
  // If a local node has the index, the page sees only by its chat list that messages have arrived,
  // which is a moment before they are indexed.
  const later = useTimeoutFn(searchForArrivals, SEARCH_AGAIN_MS, { immediate: false })
  watch(
    () => useChatStore().allChats,
    () => later.isPending.value || later.start(),
  )
  onScopeDispose(() => generation++)

  return {
    hits: computed(() => result.value.hits),
    total: computed(() => result.value.total),
    truncated: computed(() => result.value.truncated),
    perChat: computed(() => result.value.perChat),
    /** Also true during the debounce, so that "Nothing found" never shows before a search ran. */
    loading: computed(() => isActive.value && (isRunning.value || timer.isPending.value)),
    failed: computed(() => failed.value),
    stale: computed(() => stale.value),
    tooShort: computed(() => trimmed.value.length > 0 && trimmed.value.length < MIN_QUERY_LENGTH),
    refresh,
  }
}
