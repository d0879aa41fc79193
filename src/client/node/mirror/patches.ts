import { isNonEmptyString } from '@/base/values'
import { isRecord } from '@/protocol/encoding'
import type { NodeRecord } from '../readers'

type Row = NodeRecord & { id: string }

/** A patch does not fit the state that the page holds. */
export class PatchMismatch extends Error {
  override readonly name = 'PatchMismatch'
}

/** Applies a node's changes to a copy of the rows. Throws `PatchMismatch` if one does not fit. */
export function applyPatchOps(rows: readonly NodeRecord[], ops: unknown): NodeRecord[] {
  if (!Array.isArray(ops)) throw new PatchMismatch('no list of changes')
  let patched = [...rows]
  /** The place of each row by its id. Built on first use, and after rows have moved. */
  let places: Map<unknown, number> | undefined
  const placeOf = (id: string): number => {
    if (!places) {
      places = new Map()
      // Of rows with the same id, the first counts.
      for (let at = patched.length; at-- > 0;) places.set(patched[at]!.id, at)
    }
    const place = places.get(id)
    if (place === undefined) throw new PatchMismatch(`no row ${id}`)
    return place
  }
  for (const op of ops) {
    if (!isRecord(op)) throw new PatchMismatch('a change is no object')
    switch (op.op) {
      case 'append':
        patched = patched.concat(validRows(op.rows))
        places = undefined
        break
      case 'replace':
        for (const row of validRows(op.rows)) patched[placeOf(row.id)] = row
        break
      case 'remove': {
        const ids = new Set<unknown>(validIds(op.ids))
        patched = patched.filter(({ id }) => !ids.has(id))
        places = undefined
        break
      }
      case 'range': {
        const inserted = validRows(op.rows)
        const at = op.after === undefined ? 0 : placeOf(validIds([op.after])[0]!) + 1
        patched = [...patched.slice(0, at), ...inserted, ...patched.slice(at)]
        places = undefined
        break
      }
      default:
        throw new PatchMismatch('an unknown change')
    }
  }
  return patched
}

/** Replaces top-level members of a state. A null removes one. */
export function mergePatchFields(state: NodeRecord, fields: unknown): NodeRecord {
  if (fields === undefined) return state
  if (!isRecord(fields)) throw new PatchMismatch('the changed members are no object')
  const merged = { ...state, ...fields }
  for (const [name, value] of Object.entries(fields)) if (value === null) delete merged[name]
  return merged
}

function validRows(rows: unknown): Row[] {
  const isValid =
    Array.isArray(rows) && rows.every((row) => isRecord(row) && isNonEmptyString(row.id))
  if (!isValid) throw new PatchMismatch('a row has no id')
  return rows as Row[]
}

function validIds(ids: unknown): string[] {
  if (!Array.isArray(ids) || !ids.every(isNonEmptyString)) throw new PatchMismatch('an id is empty')
  return ids as string[]
}
