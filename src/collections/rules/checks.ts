/*
 * Checks collection descriptions and record bodies against fixed tables, and reports the first
 * broken rule as a code, or undefined if there is none. A description names one state kind, which
 * picks the check that each record's state must pass. For rule "m" the kind must also have a
 * numeric field, which `stateNumber` reads.
 */
import { errorMessageOf } from '@/base/errors'
import { isNonEmptyString as isText } from '@/base/values'
import { isRecord } from '@/protocol/encoding'
import type {
  CollectionDescription,
  RecordBody,
  RecordState,
} from '@/protocol/events/collection-events'

/**
 * Unlike the global `isFinite`, this converts nothing: the string '5' fails, as do NaN and
 * Infinity.
 */
const isNumber = Number.isFinite

const STATE_CHECKS = new Map<string, (state: RecordState) => boolean>([
  ['order', ({ o }) => isText(o)],
  ['time', ({ t }) => isNumber(t)],
  ['play', ({ s, d }) => isNumber(s) && isNumber(d)],
  ['anchor', ({ a, c }) => isText(a) || isNumber(c)],
  ['meta', ({ n, z, h, mt }) => isText(n) && isNumber(z) && typeof h === 'string' && isNumber(mt)],
  [
    'device',
    ({ n, pl, push }) => isText(n) && isText(pl) && (push === undefined || isPushBinding(push)),
  ],
  ['setting', ({ v }) => v !== undefined],
  ['hotkey', ({ pk, wk, at }) => isText(pk) && isText(wk) && isNumber(at)],
  ['chat', ({ p, jt }) => isText(p) && isNumber(jt)],
  ['contact', ({ at }) => isNumber(at)],
  ['pool', ({ sl, pk, vpub, vpriv }) => isText(sl) && (isText(pk) || [vpub, vpriv].every(isText))],
  ['sticker', ({ or, em }) => isNumber(or) && (em === undefined || isText(em))],
  ['folder', ({ n, or }) => isText(n) && isNumber(or)],
  ['hit', ({ s, u, p }) => isNumber(s) && Number(s) >= 0 && isNumber(u) && isText(p)],
])

/** Whether a device record may carry this as the way to reach the device by push. */
export function isPushBinding(push: unknown): boolean {
  // Each binding needs `s` and `a`; only 'webpush' also needs all four texts in `wp`.
  if (!isRecord(push) || !isText(push.s) || !isText(push.a)) return false
  const { wp } = push
  return push.s !== 'webpush' || (isRecord(wp) && [wp.p256dh, wp.auth, wp.vk, wp.vp].every(isText))
}

/** The field that rule "m" compares, by state kind. */
const NUMBER_FIELDS = new Map([
  ['time', 't'],
  ['play', 's'],
  ['anchor', 'c'],
])

export const COLLECTION_RULES = ['m', 'l']
export const WRITE_RIGHTS = ['o', 'a', 'm']
export const OBJECT_TYPES = ['chat', 'message', 'file', 'device', 'account']
export const STATE_KINDS = [...STATE_CHECKS.keys()]
export const NUMBER_STATE_KINDS = [...NUMBER_FIELDS.keys()]

export const COLLECTION_REJECTIONS = [
  'tombstone_not_allowed',
  'half_tombstone',
  'bad_pointer',
  'object_type_not_allowed',
  'state_kind_mismatch',
  'before_cutoff',
  'no_collection_at_ts',
  'no_seat',
  'not_allowed',
  'no_collection',
] as const

export type CollectionRejection = (typeof COLLECTION_REJECTIONS)[number]

/** Tells a refusal by a collection's rules from any other failure. */
export function isCollectionRejection(error: unknown): boolean {
  // The code must be the entire message, so an error that wraps it in more text does not count. A
  // thrown plain value is compared in its string form.
  const message = errorMessageOf(error) ?? String(error)
  return COLLECTION_REJECTIONS.some((code) => code === message)
}

/** Returns the code of the first rule that the description breaks, or undefined. */
export function checkDescription({
  r,
  h,
  p,
  w,
  ot,
  sk,
}: CollectionDescription): string | undefined {
  if (!COLLECTION_RULES.includes(r)) return 'bad_rule'
  if (!Number.isInteger(h) || h < 0) return 'bad_horizon'
  if (!Number.isInteger(p) || p < 1) return 'bad_chunk_size'
  if (!WRITE_RIGHTS.includes(w)) return 'bad_write_right'
  // An empty list is refused too, since `every` alone would accept it.
  if (!Array.isArray(ot) || !ot.length || !ot.every((type) => OBJECT_TYPES.includes(type)))
    return 'bad_object_type'
  if (!STATE_KINDS.includes(sk)) return 'bad_state_kind'
  // Rule "m" with kind 'order' gives 'rule_needs_number', while 'time' passes because its `t` can
  // be compared.
  return r === 'm' && !NUMBER_STATE_KINDS.includes(sk) ? 'rule_needs_number' : undefined
}

export const isTombstone = ({ t, s }: RecordBody): boolean => !t && !s

export function checkRecordBody(
  { ot, sk }: CollectionDescription,
  body: RecordBody,
): CollectionRejection | undefined {
  // Must come before the pointer and state are required, as a tombstone has neither. Records of
  // kind 'hotkey' can't be removed this way.
  if (isTombstone(body)) return sk === 'hotkey' ? 'tombstone_not_allowed' : undefined
  const { t: pointer, s: state } = body
  // Just one of the two is missing here, since a body without both has already returned.
  if (!pointer || !state) return 'half_tombstone'
  if (!isText(pointer.i)) return 'bad_pointer'
  if (!ot.includes(pointer.y)) return 'object_type_not_allowed'
  return checkState(sk, state) ? undefined : 'state_kind_mismatch'
}

/**
 * An unknown kind fails instead of passing unchecked.
 */
export const checkState = (kind: string, state: RecordState): boolean =>
  STATE_CHECKS.get(kind)?.(state) ?? false

/**
 * Undefined does not mean that the state is invalid: an 'anchor' with a text `a` and no `c` passes
 * `checkState` but has no number to compare.
 */
export function stateNumber(kind: string, state: RecordState): number | undefined {
  const field = NUMBER_FIELDS.get(kind)
  return field && isNumber(state[field]) ? Number(state[field]) : undefined
}
