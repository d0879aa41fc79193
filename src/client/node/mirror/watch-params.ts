/*
 * Checks the parameters of a watched view and builds the record that goes to the node with the
 * watch frame. Views that need no chat get an empty record; the others start from the chat and add
 * what their kind takes. A failed check throws before MirrorWatches.watch has taken a tag or sent
 * a frame.
 */
import { VIEW_NEEDS_CHAT } from '../../contract/tables'
import type { ViewName } from '../../contract/types'
import type { NodeRecord } from '../readers'

/** The views that the node may update by patches, with the member that holds their rows. */
export const PATCHABLE_VIEWS: ReadonlyMap<ViewName, string> = new Map([
  ['timeline', 'messages'],
  ['chats', 'chats'],
  ['members', 'members'],
  ['files', 'files'],
])

/** Turns a view's parameters into the node's. Throws if one is missing. */
export function viewParams(view: ViewName, params: NodeRecord): NodeRecord {
  if (!VIEW_NEEDS_CHAT[view]) return {}
  const { chat, limit, around, aroundTs, win } = params
  demand(chat, `Вид ${view} без чата`)
  switch (view) {
    case 'timeline':
      // A missing limit becomes NaN, and NaN > 0 is false, so it fails here just as 0 does.
      demand(Number(limit) > 0, 'Вид timeline без размера окна')
      return { chat, limit, ...anchorOf(view, around, aroundTs), ...(win !== undefined && { win }) }
    case 'reactions':
    case 'receipts':
      return {
        chat,
        ...(limit !== undefined && { limit }),
        ...anchorOf(view, around, aroundTs),
      }
    case 'collection': {
      const { owner, name } = params
      demand(owner, 'Вид collection без владельца коллекции')
      demand(name, 'Вид collection без имени коллекции')
      return { chat, owner, name }
    }
    default:
      return { chat }
  }
}

function anchorOf(view: string, around: unknown, aroundTs: unknown): NodeRecord {
  // Falsy values count as absent, so around together with an aroundTs of 0 passes and yields {
  // around }.
  demand(!around || !aroundTs, `Вид ${view}: around и aroundTs вместе — два якоря`)
  if (around) return { around }
  return aroundTs ? { aroundTs } : {}
}

function demand(condition: unknown, message: string): asserts condition {
  if (!condition) throw new Error(`[MirrorClient] ${message}`)
}
