/*
 * Routes each watch to the watcher of its view and controls how long it lives. `watch` adds names
 * on top of `watchFresh`: starting a watch under a name that is in use ends the earlier one.
 * `watchFresh` looks the view up in the table, hands the watcher the sources and guards the
 * callback, so that nothing is delivered after the stop. Errors from a watcher, such as a missing
 * source, reach the caller synchronously.
 */
import type { StopWatch, ViewName, ViewParams, ViewValues, WatchOptions } from '../contract/types'
import type { LocalSources } from './deps'
import { watchKnocks, watchProfile, watchSending, watchSpace } from './watches/account'
import { watchCall } from './watches/call'
import { watchChats } from './watches/chats'
import { watchBlocked, watchCollection, watchCollections } from './watches/collections'
import { watchFiles } from './watches/files'
import { watchMembers, watchPeriods, watchPresence } from './watches/members'
import { watchConnection, watchDiagnostics, watchPools, watchRoute } from './watches/network'
import { watchPlaylists } from './watches/playlists'
import { watchReactions, watchReceipts } from './watches/reactions-and-receipts'
import { watchError, type ViewWatcher } from './watches/view-watcher'
import { watchTimeline } from './watches/timeline'

/** Placeholder for a view that the in-page client does not serve: watching it throws. */
const servedElsewhere =
  (view: ViewName, why: string): (() => never) =>
  () => {
    // The leading space separates the reason from the view's name in the finished message.
    throw watchError(view, ` ${why}`)
  }

/**
 * The mapped type demands an entry for every view name, so a view added to the contract does not
 * compile until it is handled here.
 */
const VIEWS: { [Name in ViewName]: ViewWatcher<Name> } = {
  chats: watchChats,
  timeline: watchTimeline,
  members: watchMembers,
  periods: watchPeriods,
  files: watchFiles,
  sending: watchSending,
  reactions: watchReactions,
  receipts: watchReceipts,
  presence: watchPresence,
  collections: watchCollections,
  collection: watchCollection,
  playlists: watchPlaylists,
  profile: watchProfile,
  connection: watchConnection,
  diagnostics: watchDiagnostics,
  route: watchRoute,
  pools: watchPools,
  call: watchCall,
  knocks: watchKnocks,
  space: watchSpace,
  blocked: watchBlocked,
  activity: servedElsewhere('activity', 'ведёт служба занятости, а не вид'),
  folders: servedElsewhere('folders', '— у узла: связки папок окно своим видом не отдаёт'),
  keepers: servedElsewhere('keepers', '— у узла: окно держит хранителей своей базой'),
  downloads: servedElsewhere(
    'downloads',
    '— у узла: в этом окне очередь ведёт своя служба загрузок',
  ),
  queue: servedElsewhere('queue', '— у узла: в этом окне очередь ведёт сама страница'),
}

/** Serves the contract's views inside the page, on top of the page's own services. */
export class LocalViews {
  /** Stop functions of the active named watches, by name. */
  readonly #named = new Map<string, StopWatch>()

  constructor(protected readonly deps: LocalSources) {}

  watch<Name extends ViewName>(
    view: Name,
    params: ViewParams[Name],
    onValue: (value: ViewValues[Name]) => void,
    { as: name }: WatchOptions = {},
  ): StopWatch {
    if (name === undefined) return this.watchFresh(view, params, onValue)
    const named = this.#named
    // The old watch ends before the new one starts, so if the new one fails, the name is left
    // without a watch.
    named.get(name)?.()
    let stopFresh: StopWatch | undefined
    const stop = () => {
      // The map entry tells whether this watch still owns the name. Without the check, a late stop
      // of a replaced watch would remove its successor's entry.
      if (named.get(name) !== stop) return
      named.delete(name)
      stopFresh?.()
    }
    // Registered before the start because the first value may arrive during it, and its callback
    // may already reuse the name.
    named.set(name, stop)
    try {
      stopFresh = this.watchFresh(view, params, onValue)
    } catch (error) {
      // Frees the name again, so that no entry remains for a watch that never started.
      stop()
      throw error
    }
    // The watch may already have been stopped or replaced during its first, synchronous delivery.
    if (named.get(name) !== stop) stopFresh()
    return stop
  }

  watchFresh<Name extends ViewName>(
    view: Name,
    params: ViewParams[Name],
    onValue: (value: ViewValues[Name]) => void,
  ): StopWatch {
    // Checks own keys only, as a name like 'toString' would otherwise find an inherited function
    // and call it as a watcher.
    if (!Object.hasOwn(VIEWS, view)) throw new Error(`[LocalClient] Неизвестный вид: ${view}`)
    let isLive = true
    const end = VIEWS[view](this.deps, params, (value) => {
      // Drops values that a watcher still delivers after the stop, for instance from a read that
      // was under way.
      if (isLive) onValue(value)
    })
    return () => {
      // Makes repeated stops harmless: `end` runs once at most.
      if (!isLive) return
      isLive = false
      end()
    }
  }
}
