import { errorMessageOf } from '@/base/errors'
import { fieldsOf, recordsIn } from '@/protocol/encoding'
import type {
  StopWatch,
  ViewName,
  ViewParams,
  ViewValues,
  WatchOptions,
} from '../../contract/types'
import { type NodeRecord, numberOf } from '../readers'
import { RowCache } from '../views/row-cache'
import { VIEW_MAPPERS } from '../views/view-mappers'
import { applyPatchOps, mergePatchFields, PatchMismatch } from './patches'
import { PATCHABLE_VIEWS, viewParams } from './watch-params'

/** A view that somebody watches. */
interface MirrorWatch {
  view: ViewName
  params: NodeRecord
  /** Identifies the latest `watch` call of a name. */
  call: object
  onSnapshot: (value: never) => void
  rows: RowCache
  /** The last full state that the node has sent, and its number. */
  state?: NodeRecord | undefined
  seq?: number | undefined
  /** Set after a gap. Until the node has sent the full state again, patches are skipped. */
  awaitsSnapshot?: boolean
}

export interface MirrorWatchesDeps {
  send: (frame: NodeRecord) => void
  takeTag: () => number
  supports: (view: ViewName) => boolean
  supportsViewOption: (view: ViewName, option: string) => boolean
}

/** The views that the page watches on the node, kept up to date by snapshots and patches. */
export class MirrorWatches {
  readonly #watches = new Map<number, MirrorWatch>()
  readonly #named = new Map<string, number>()

  constructor(private readonly deps: MirrorWatchesDeps) {}

  has = (tag: number): boolean => this.#watches.has(tag)
  viewOf = (tag: number): ViewName | undefined => this.#watches.get(tag)?.view

  watch<Name extends ViewName>(
    view: Name,
    params: ViewParams[Name],
    onSnapshot: (value: ViewValues[Name]) => void,
    { as: name, origin = 'user' }: WatchOptions = {},
  ): StopWatch {
    const { supports, supportsViewOption } = this.deps
    if (!supports(view)) throw new Error(`[MirrorClient] Узел не отдаёт вид ${view}`)
    const nodeParams = viewParams(view, params)

    const tag = this.#aimTag(name, view)
    const before = this.#watches.get(tag)
    const keepsState = before?.seq !== undefined && supportsViewOption(view, 'retune')
    const call = {}
    const isSameChat = before?.params.chat === nodeParams.chat
    const watch: MirrorWatch = {
      view,
      params: nodeParams,
      call,
      onSnapshot,
      rows: before && isSameChat ? before.rows : new RowCache(),
      ...(keepsState && { state: before.state, seq: before.seq }),
    }
    this.#watches.set(tag, watch)
    if (name) this.#named.set(name, tag)
    this.#send(tag, watch, { origin, seq: watch.seq })

    return () => {
      if (this.#watches.get(tag)?.call !== call) return // a later call has taken the name over
      if (name) this.#named.delete(name)
      this.#end(tag)
    }
  }

  /**
   * Returns the tag for a new watch. A named watch takes over the tag of the last one of that name, if
   * that had the same view: the node then changes that watch and sends only what is different.
   */
  #aimTag(name: string | undefined, view: ViewName): number {
    const tag = name && this.#named.get(name)
    if (tag === undefined || tag === '') return this.deps.takeTag()
    if (this.#watches.get(tag)?.view === view) return tag
    this.#named.delete(name!)
    this.#end(tag)
    return this.deps.takeTag()
  }

  #end(tag: number): void {
    this.#watches.delete(tag)
    this.deps.send({ unwatch: tag })
  }

  takeSnapshot(tag: number, { state, seq }: NodeRecord): void {
    const watch = this.#watches.get(tag)
    if (!watch) return
    const isNumbered = typeof seq === 'number'
    // Without a number, a later patch would land on rows that are older than what is shown.
    watch.state = isNumbered ? fieldsOf(state) : undefined
    watch.seq = isNumbered ? seq : undefined
    this.#deliver(watch, fieldsOf(state))
  }

  takePatch(tag: number, { seq, ops, fields }: NodeRecord): void {
    const watch = this.#watches.get(tag)
    if (!watch) return
    const member = PATCHABLE_VIEWS.get(watch.view)
    const rows = member && watch.state?.[member]
    if (watch.awaitsSnapshot) return
    if (!member || !watch.state || !Array.isArray(rows) || numberOf(seq) !== (watch.seq ?? 0) + 1)
      return this.#watchAgain(tag, watch, 'разрыв номера обновления')
    try {
      const patched = applyPatchOps(recordsIn(rows), ops)
      watch.state = { ...mergePatchFields(watch.state, fields), [member]: patched }
    } catch (error) {
      if (!(error instanceof PatchMismatch)) throw error
      return this.#watchAgain(tag, watch, `обновление не сошлось с состоянием (${error.message})`)
    }
    watch.seq = numberOf(seq)
    this.#deliver(watch, watch.state)
  }

  /** Sends all watches again, once the session has opened. The node answers with snapshots. */
  resubscribe(): void {
    for (const [tag, watch] of this.#watches) this.#send(tag, watch)
  }

  /** What the node can do is known only after its hello, which the first watches come before. */
  #send(
    tag: number,
    { view, params }: MirrorWatch,
    { origin = 'auto', seq }: { origin?: string; seq?: number | undefined } = {},
  ): void {
    const canPatch = PATCHABLE_VIEWS.has(view) && this.deps.supportsViewOption(view, 'patch')
    this.deps.send({
      watch: view,
      tag,
      origin,
      ...params,
      ...(canPatch && { patch: true }),
      ...(seq !== undefined && { seq }),
    })
  }

  clear(): void {
    this.#watches.clear()
    this.#named.clear()
  }

  #watchAgain(tag: number, watch: MirrorWatch, reason: string): void {
    console.warn(`[MirrorClient] вид ${watch.view}: ${reason} — прошу снимок заново`)
    watch.state = undefined
    watch.seq = undefined
    watch.awaitsSnapshot = true
    this.#send(tag, watch)
  }

  #deliver(watch: MirrorWatch, state: NodeRecord): void {
    watch.awaitsSnapshot = false
    const { view, params, rows } = watch
    const tellsRelayed = this.deps.supportsViewOption('timeline', 'relayed')
    try {
      // The mapper and the callback belong to the same view.
      watch.onSnapshot(VIEW_MAPPERS[view](state, { params, rows, tellsRelayed }) as never)
    } catch (error) {
      console.error(`[MirrorClient] вид ${view} не разобран:`, errorMessageOf(error))
    }
  }
}
