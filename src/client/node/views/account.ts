/*
 * Turns loosely typed records of node state into the typed values of the account views. Each
 * exported function builds a new object from the one record it is given, so nothing is shared
 * between calls and their order does not matter. Required fields are coerced where they stand,
 * while optional ones pass through `omitNullish`, so that an unusable value leaves its key out.
 * Several nested records have private readers that give up the whole part when an essential field
 * is missing.
 */
import { asFiniteNumber, asNonEmptyString, omitNullish } from '@/base/values'
import type { PeerCard } from '@/protocol/contact/cards'
import { fieldsOf, hasNonEmptyStrings, recordsIn } from '@/protocol/encoding'
import type { ProfileSelf, ViewValues } from '../../contract/types'
import type { GuardValue } from '../../contract/views'
import {
  filled,
  givenRecord,
  ifTrue,
  type NodeRecord,
  numberOf,
  oneOf,
  personOf,
  positiveNumber,
  textOf,
  textsOf,
} from '../readers'

/**
 * `mayWrite` needs a literal true, so a 1 or "true" in the record reads as no right to write.
 */
export const playlistsValue = (state: NodeRecord): ViewValues['playlists'] => ({
  playlists: recordsIn(state.playlists).map((playlist) => ({
    chat: textOf(playlist.chat),
    chatTitle: textOf(playlist.chatTitle),
    name: textOf(playlist.name),
    title: textOf(playlist.title),
    owner: personOf(playlist.owner),
    tracks: numberOf(playlist.tracks),
    updatedAt: numberOf(playlist.updatedAt),
    mayWrite: playlist.mayWrite === true,
    ...omitNullish({
      personal: ifTrue(playlist.personal),
      firstTrack: asNonEmptyString(playlist.firstTrack),
      cover: asNonEmptyString(playlist.cover),
    }),
  })),
})

export function nodeProfileValue(state: NodeRecord): ViewValues['profile'] {
  // Sync counts as on unless the node says a literal false, so a record without the field yields
  // true.
  const syncEnabled = state.syncEnabled !== false
  const self = profileSelfOf(fieldsOf(state.self))
  // Without a usable self, the storage chat, card and import flag are left out too, even if the
  // record carries them.
  if (!self) return { self: null, syncEnabled }
  return {
    self,
    syncEnabled,
    ...omitNullish({
      storageChat: asNonEmptyString(state.storageChat),
      card: nodeIdentityCard(state.card),
      importIncomplete: ifTrue(state.importIncomplete),
    }),
  }
}

/**
 * The id alone decides whether there is a profile: `{ id: '', name: 'Anna' }` gives null, while a
 * missing name does not.
 */
function profileSelfOf({ id, name, image, lang, coldPublicKey }: NodeRecord): ProfileSelf | null {
  if (!asNonEmptyString(id)) return null
  const optional = {
    image: asNonEmptyString(image),
    lang: asNonEmptyString(lang),
    coldPublicKey: asNonEmptyString(coldPublicKey),
  }
  return { id: textOf(id), name: textOf(name), ...omitNullish(optional) }
}

/**
 * The texts a card cannot do without. A name added here must also be picked out in
 * `nodeIdentityCard`, where the cast would hide its absence from the type checker.
 */
const CARD_TEXTS = ['did', 'coldPublicKey', 'hotPublicKey', 'proof', 'mailboxPublicKey']

/**
 * All or nothing: one missing or empty text from `CARD_TEXTS` drops the card, whereas a missing
 * name or pass only drops that key.
 */
function nodeIdentityCard(value: unknown): PeerCard | undefined {
  if (!hasNonEmptyStrings(value, CARD_TEXTS)) return undefined
  const { did, coldPublicKey, hotPublicKey, proof, mailboxPublicKey, name, pass } =
    value as NodeRecord
  // Copying field by field keeps unexpected keys of the node's record out of the card.
  const card = { did, coldPublicKey, hotPublicKey, proof, mailboxPublicKey } as PeerCard // checked above
  return {
    ...card,
    ...omitNullish({ name: asNonEmptyString(name), pass: asNonEmptyString(pass) }),
  }
}

/**
 * An unlisted relay state falls back to 'offline' because the view needs one, but an unlisted
 * health is simply omitted.
 */
export const connectionValue = (state: NodeRecord): ViewValues['connection'] => ({
  online: state.online === true,
  relays: recordsIn(state.relays).map((relay) => {
    // Read ahead so that its length can be tested: an empty list is not nullish and would
    // otherwise stay as `refused: []`.
    const refused = textsOf(relay.refused)
    return {
      url: textOf(relay.url),
      state: oneOf(['online', 'connecting', 'failed', 'offline'], relay.state) ?? 'offline',
      pools: textsOf(relay.pools),
      ...omitNullish({
        error: asNonEmptyString(relay.error),
        refused: refused.length ? refused : undefined,
      }),
    }
  }),
  ...omitNullish({
    health: oneOf(['ok', 'busy'], state.health),
    guard: nodeGuardOf(fieldsOf(state.guard)),
    node: versionOf(fieldsOf(state.node)),
  }),
})

/**
 * Returns undefined rather than an object with an empty version, so that `node` disappears from
 * the connection value.
 */
const versionOf = ({ version }: NodeRecord) =>
  asNonEmptyString(version) ? { version: textOf(version) } : undefined

/**
 * Everything else hangs on the state: with one outside the list, the keeper, duty and other
 * details are dropped as well.
 */
function nodeGuardOf(guard: NodeRecord): GuardValue | undefined {
  const state = oneOf(['guarded', 'direct', 'offline'], guard.state)
  if (!state) return undefined
  return {
    state,
    ...omitNullish({
      reason: oneOf(['silent', 'none', 'chosen'], guard.reason),
      keeper: asNonEmptyString(guard.keeper),
      answered: positiveNumber(guard.answered),
      background: oneOf(['temporary', 'permanent'], guard.background),
      duty: guardDutyOf(fieldsOf(guard.duty)),
    }),
  }
}

/**
 * The counts are compared with undefined, not tested for truth, so a duty with 0 forwarded and 0
 * pushed still stands.
 */
function guardDutyOf({ vault, forwarded, pushed, asked }: NodeRecord): GuardValue['duty'] {
  if (
    !asNonEmptyString(vault) ||
    asFiniteNumber(forwarded) === undefined ||
    asFiniteNumber(pushed) === undefined
  )
    return undefined
  const duty = { vault: textOf(vault), forwarded: numberOf(forwarded), pushed: numberOf(pushed) }
  return { ...duty, ...omitNullish({ asked: positiveNumber(asked) }) }
}

/**
 * `receive` and `history` are present even when empty, unlike `guard`, `wakeups` and `chores`. An
 * empty array of lanes or wakeups stays an empty list, while a value that is no array drops the
 * key.
 */
export function diagnosticsValue(state: NodeRecord): ViewValues['diagnostics'] {
  const receive = fieldsOf(state.receive)
  const history = fieldsOf(state.history)
  // `load` and `misc` may be undefined here, and the `&&` below then omits them instead of
  // reporting zeros for something the node did not send.
  const load = givenRecord(receive.load)
  const misc = givenRecord(receive.misc)
  // Taken from the same `guard` record that `connectionValue` reads, but without needing a valid
  // guard state.
  const silenced = asFiniteNumber(fieldsOf(state.guard).silenced)
  const chores = fieldsOf(state.chores)
  return {
    receive: omitNullish({
      queued: asFiniteNumber(receive.queued),
      lanes: Array.isArray(receive.lanes)
        ? recordsIn(receive.lanes).map(({ chat, queued }) => ({
            chat: textOf(chat),
            queued: numberOf(queued),
          }))
        : undefined,
      blob: queueDepthOf(receive.blob),
      calls: queueDepthOf(receive.calls),
      ephemeral: queueDepthOf(receive.ephemeral),
      files: queueDepthOf(receive.files),
      misc: misc && { queued: numberOf(misc.queued) },
      load: load && { share: numberOf(load.share), overloaded: load.overloaded === true },
    }),
    history: omitNullish({
      inFlight: asFiniteNumber(history.inFlight),
      deferred: asFiniteNumber(history.deferred),
    }),
    ...omitNullish({
      guard: silenced === undefined ? undefined : { silenced },
      wakeups: Array.isArray(state.wakeups) ? recordsIn(state.wakeups).map(wakeupOf) : undefined,
      chores: filled(
        omitNullish({
          wipeFailed: asFiniteNumber(chores.wipeFailed),
          retireFailed: asFiniteNumber(chores.retireFailed),
          lastWipeError: asNonEmptyString(chores.lastWipeError),
          lastWipeAt: positiveNumber(chores.lastWipeAt),
        }),
      ),
    }),
  }
}

/**
 * An absent queue gives undefined, so the caller can leave out its key.
 */
function queueDepthOf(value: unknown): { queued: number; peak: number } | undefined {
  const queue = givenRecord(value)
  return queue && { queued: numberOf(queue.queued), peak: numberOf(queue.peak) }
}

const wakeupOf = ({ name, period, total, minute, reason, last }: NodeRecord) => ({
  name: textOf(name),
  period: numberOf(period),
  total: numberOf(total),
  minute: numberOf(minute),
  ...omitNullish({ reason: asNonEmptyString(reason), last: positiveNumber(last) }),
})

/**
 * The name falls back to the slug only when it is null or undefined, and any kind other than
 * 'vault' reads as 'regular'.
 */
export const poolsValue = (state: NodeRecord): ViewValues['pools'] => ({
  pools: recordsIn(state.pools).map((pool) => {
    // Checked before the Date is built, because `new Date(undefined)` is an invalid Date object,
    // which is not nullish and would slip through `omitNullish`.
    const createdAt = positiveNumber(pool.createdAt)
    return {
      id: textOf(pool.id),
      slug: textOf(pool.slug),
      serverUrl: textOf(pool.serverUrl),
      name: textOf(pool.name ?? pool.slug),
      kind: pool.kind === 'vault' ? ('vault' as const) : ('regular' as const),
      ...omitNullish({
        icon: asNonEmptyString(pool.icon),
        color: asNonEmptyString(pool.color),
        origin: oneOf(['config', 'user'], pool.origin),
        createdAt: createdAt === undefined ? undefined : new Date(createdAt),
      }),
    }
  }),
})

export const knocksValue = (state: NodeRecord): ViewValues['knocks'] => ({
  knocks: recordsIn(state.knocks).map(({ id, from, text, chatName, refusal, at }) => ({
    id: textOf(id),
    from: personOf(from),
    at: textOf(at),
    ...omitNullish({
      text: asNonEmptyString(text),
      chatName: asNonEmptyString(chatName),
      refusal: asNonEmptyString(refusal),
    }),
  })),
})

/**
 * The optional sizes use `asFiniteNumber`, which keeps a reported 0 distinct from a figure the
 * node did not give.
 */
export function spaceValue(state: NodeRecord): ViewValues['space'] {
  const categories = givenRecord(state.categories)
  return {
    usedBytes: numberOf(state.usedBytes),
    ...omitNullish({
      unknown: ifTrue(state.unknown),
      budgetBytes: asFiniteNumber(state.budgetBytes),
      sharedBytes: asFiniteNumber(state.sharedBytes),
      files: asFiniteNumber(state.files),
      chunks: asFiniteNumber(state.chunks),
      freeBytes: asFiniteNumber(state.freeBytes),
      recoverableBytes: asFiniteNumber(state.recoverableBytes),
      onlyHereBytes: asFiniteNumber(state.onlyHereBytes),
      categories: categories && {
        photos: numberOf(categories.photos),
        videos: numberOf(categories.videos),
        audio: numberOf(categories.audio),
        files: numberOf(categories.files),
      },
      chats: Array.isArray(state.chats)
        ? recordsIn(state.chats).map(({ chat, bytes, sharedBytes }) => ({
            chat: textOf(chat),
            bytes: numberOf(bytes),
            sharedBytes: numberOf(sharedBytes),
          }))
        : undefined,
    }),
  }
}

export const blockedValue = (state: NodeRecord): ViewValues['blocked'] => ({
  blocked: recordsIn(state.blocked).flatMap(({ ts, chat, did }) => {
    // An entry must name a chat or a did. From `[{ ts: 5, chat: 'a' }, { ts: 6 }]` only the first
    // survives, as `flatMap` flattens the empty array away.
    const target = omitNullish({ chat: asNonEmptyString(chat), did: asNonEmptyString(did) })
    return filled(target) ? [{ ts: numberOf(ts), ...target }] : []
  }),
})
