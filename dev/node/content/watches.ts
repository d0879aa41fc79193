import { isDeepStrictEqual } from 'node:util'
import { Refused, textOf, type Frame } from '../frame'
import type { NodeContent } from './content'
import { diffRows, readRows } from './diff-rows'

/** The views whose changes can travel as patches, with the member that holds their rows. */
const ROWS: ReadonlyMap<string, string> = new Map([
  ['timeline', 'messages'],
  ['chats', 'chats'],
  ['members', 'members'],
  ['files', 'files'],
])

interface Watch {
  stop: () => void
  view: string
  patches: boolean
  /** The state that the page has, and its number. */
  sent?: Frame | undefined
  seq: number
  /** What came while the vault was closed. */
  held?: Frame | undefined
}

export interface WatchesDeps {
  content: NodeContent
  isOpen(): boolean
  send(frame: Frame): void
  /** Added to the number of the next patch, to make it wrong. */
  takeSeqError(): number
}

/** The views that one connection watches. */
export class Watches {
  readonly #watches = new Map<number, Watch>()
  readonly #deps: WatchesDeps

  constructor(deps: WatchesDeps) {
    this.#deps = deps
  }

  start(frame: Frame): void {
    const { watch: view, tag, origin: _origin, patch, seq, ...params } = frame
    if (typeof tag !== 'number') throw new Refused('bad_request')
    const old = this.#watches.get(tag)
    old?.stop()
    const watch: Watch = {
      stop: () => {},
      view: textOf(view),
      patches: patch === true && ROWS.has(textOf(view)),
      seq: old?.seq ?? 0,
      // A page that names the last number still has that state, so a patch is enough.
      sent: old && seq === old.seq ? old.sent : undefined,
    }
    this.#watches.set(tag, watch)
    const onState = (state: Frame) => {
      if (this.#watches.get(tag) === watch) this.#show(tag, watch, state)
    }
    try {
      watch.stop = this.#deps.content.watch(watch.view, params, onState)
    } catch (error) {
      this.#watches.delete(tag)
      throw error
    }
  }

  stop(tag: unknown): void {
    const watch = this.#watches.get(Number(tag))
    this.#watches.delete(Number(tag))
    watch?.stop()
  }

  stopAll(): void {
    for (const tag of this.#watches.keys()) this.stop(tag)
  }

  /** Sends what came while the vault was closed. */
  release(): void {
    for (const [tag, watch] of this.#watches) {
      const { held } = watch
      watch.held = undefined
      if (held) this.#show(tag, watch, held)
    }
  }

  #show(tag: number, watch: Watch, state: Frame): void {
    if (!this.#deps.isOpen()) {
      watch.held = state
      return
    }
    const { sent } = watch
    const patch = sent && watch.patches ? patchOf(ROWS.get(watch.view)!, sent, state) : undefined
    watch.sent = state
    watch.seq++
    if (!patch) return this.#deps.send({ view: tag, seq: watch.seq, state })
    this.#deps.send({ patch: tag, seq: watch.seq + this.#deps.takeSeqError(), ...patch })
  }
}

/** Returns undefined if the rows cannot be told apart by their ids. */
function patchOf(member: string, before: Frame, after: Frame): Frame | undefined {
  const [oldRows, newRows] = [readRows(before[member]), readRows(after[member])]
  if (!oldRows || !newRows) return undefined
  const fields: Frame = {}
  for (const name of new Set([...Object.keys(before), ...Object.keys(after)])) {
    if (name !== member && !isDeepStrictEqual(before[name], after[name]))
      fields[name] = after[name] ?? null
  }
  const ops = diffRows(oldRows, newRows)
  return { ops, ...(Object.keys(fields).length > 0 && { fields }) }
}
