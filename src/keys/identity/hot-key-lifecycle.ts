import { generateDIDFromColdKey, generateHotKeyPair } from '../crypto/did-crypto'
import { type AdoptHotKeysDeps } from './hot-key-handoff'
import { type HotKeyPending, hotKeyPending } from './hot-key-pending'
import type { KeyStore } from '../sealed/key-store'
import type { HotKeyRow, KeyDatabase, SeatRow } from '../rows'
import { putHotKey } from '../sealed/sealed-keys'
import { SingleFlight } from '@/base/single-flight'

type Identity = { id: string; did: string }

// ── Ensuring a usable key at start-up ──

const ensuring = new SingleFlight<KeyDatabase, HotKeyRow>()

/**
 * Returns the avatar's current hot key, repairing a broken reference if needed. Generates a key
 * only if the avatar never had one.
 */
export const ensureHotKey = (
  db: KeyDatabase,
  avatarId: string,
  store?: KeyStore,
): Promise<HotKeyRow> => ensuring.share(db, avatarId, () => findOrCreateHotKey(db, avatarId, store))

/**
 * Returns the avatar's current hot key. If the reference to it is lost, takes up the key that most
 * likely was the current one; an avatar that never had a key gets its first.
 */
async function findOrCreateHotKey(
  db: KeyDatabase,
  avatarId: string,
  store: KeyStore | undefined,
): Promise<HotKeyRow> {
  const avatar = await db.avatars.get(avatarId)
  if (!avatar) throw new Error(`[HotKeys] Аватар не найден: ${avatarId}`)

  const { currentHotKeyId } = avatar
  const current = currentHotKeyId ? await db.hotKeys.get(currentHotKeyId) : undefined
  if (current && isUsable(current)) return current

  const rows = await db.hotKeys.where({ avatarId }).toArray()
  const seats = await seatsOf(db, avatar.did)
  const announced = new Set(seats.map(({ hotPublicKey }) => hotPublicKey))
  const isAnnounced = ({ publicKey }: HotKeyRow) => announced.has(publicKey)
  const [found] = rows
    .filter((row) => isUsable(row) && !(row.validUntil && Number(row.validUntil) <= Date.now()))
    .sort(
      (a, b) =>
        Number(isAnnounced(b)) - Number(isAnnounced(a)) ||
        Number(b.createdAt) - Number(a.createdAt),
    )
  if (found) {
    await db.avatars.update(avatarId, { currentHotKeyId: found.id })
    const note = isAnnounced(found) ? 'объявленный' : 'не объявленный ни в одном чате'
    console.warn(
      `[HotKeys] Ссылка на горячий ключ потерялась — подобран прежний: ${found.id} (${note})`,
    )
    return found
  }

  // Chats accept a new key only through a key rotation event, so never replace a lost key silently.
  if (currentHotKeyId || rows.length)
    throw new Error(
      `[HotKeys] Горячий ключ аватара потерян: ${avatarId}, записей ${rows.length}, ссылка ${currentHotKeyId || 'пуста'}. Смена ключа возможна только событием K.`,
    )

  const made = await putHotKey(db, await generateHotKeyPair(avatarId), store)
  await db.avatars.update(avatarId, { currentHotKeyId: made.id })
  console.log(`[HotKeys] У аватара не было горячего ключа — заведён ${made.id}`)
  return made
}

const isUsable = ({ source, privateKey, sealed }: HotKeyRow): boolean =>
  source === 'external' || Boolean(privateKey || sealed)

// ── Switching to the key recorded in the avatar's seats ──

export interface FollowSeatHotKeyDeps extends AdoptHotKeysDeps {
  onSwitched?: ((avatarId: string, hotPublicKey: string) => unknown) | undefined
  pending?: HotKeyPending | undefined
}

/** Result of `followSeatHotKey`. "pending" means the seat's key has not reached this device yet. */
export type SeatKeyOutcome = 'current' | 'no-seat' | 'switched' | 'pending'

interface Follow {
  running: Promise<SeatKeyOutcome>
  next?: Promise<SeatKeyOutcome>
}

const following = new WeakMap<HotKeyPending, Map<string, Follow>>()

/**
 * Makes the hot key recorded in the avatar's seats the current one. A rotation triggers this once
 * per chat, so calls made during a run share a single follow-up run.
 */
export function followSeatHotKey(
  deps: FollowSeatHotKeyDeps,
  avatar: Identity,
): Promise<SeatKeyOutcome> {
  const { pending = hotKeyPending } = deps
  const follows = following.get(pending) ?? new Map<string, Follow>()
  following.set(pending, follows)

  const follow = follows.get(avatar.id)
  if (follow)
    return (follow.next ??= follow.running
      .catch(() => {})
      .then(() => followSeatHotKey(deps, avatar)))
  const running = followNow(deps, avatar, pending).finally(() => follows.delete(avatar.id))
  follows.set(avatar.id, { running })
  return running
}

async function followNow(
  { db, onSwitched }: FollowSeatHotKeyDeps,
  { id, did }: Identity,
  pending: HotKeyPending,
): Promise<SeatKeyOutcome> {
  const rows = await db.hotKeys.where({ avatarId: id }).toArray()
  const seats = await seatsOf(db, did)
  pending.replace(pendingChats(seats, rows, pending))
  if (pending.ownRotation?.did === did) return 'current'

  const currentId = (await db.avatars.get(id))?.currentHotKeyId
  const current = rows.find((row) => row.id === currentId)
  const seat = decidingSeat(seats, current)
  if (!seat) return 'no-seat'
  if (seat.hotPublicKey === current?.publicKey) return 'current'
  const named = rows.find(({ publicKey }) => publicKey === seat.hotPublicKey)
  if (!named) return 'pending'

  await setCurrentHotKey(db, id, named.id)
  await onSwitched?.(id, named.publicKey)
  console.log('[HotKeys] Текущий hot-ключ сведён к ключу места')
  return 'switched'
}

/** Returns the seat whose hot key was announced most recently. */
function decidingSeat(
  seats: readonly SeatRow[],
  current: HotKeyRow | undefined,
): SeatRow | undefined {
  const announcedAt = ({ hotKeyAt }: SeatRow) => (hotKeyAt ? new Date(hotKeyAt).getTime() : 0)
  // A chat that we left receives no rotation events, so its stale key must not undo a later
  // rotation.
  const mayKnow = (seat: SeatRow) =>
    seat.isActive || !current || announcedAt(seat) >= Number(current.createdAt)
  return seats
    .filter((seat) => seat.hotPublicKey && mayKnow(seat))
    .reduce<SeatRow | undefined>(
      (last, seat) => (last && announcedAt(last) >= announcedAt(seat) ? last : seat),
      undefined,
    )
}

/** Makes the given hot key the avatar's signing key and expires the previous one. */
export const setCurrentHotKey = (
  db: KeyDatabase,
  avatarId: string,
  hotKeyId: string,
): Promise<void> =>
  db.transaction('rw', [db.avatars, db.hotKeys], async () => {
    const before = (await db.avatars.get(avatarId))?.currentHotKeyId
    if (before) await db.hotKeys.update(before, { validUntil: new Date() })
    await db.avatars.update(avatarId, { currentHotKeyId: hotKeyId })
  })

export async function refreshPendingChats(
  db: KeyDatabase,
  { id, did }: Identity,
  pending: HotKeyPending = hotKeyPending,
): Promise<void> {
  const rows = await db.hotKeys.where({ avatarId: id }).toArray()
  pending.replace(pendingChats(await seatsOf(db, did), rows, pending))
}

function pendingChats(
  seats: readonly SeatRow[],
  rows: readonly HotKeyRow[],
  { ownRotation }: HotKeyPending,
): string[] {
  const signing = new Set(rows.map(({ publicKey }) => publicKey))
  if (ownRotation) signing.delete(ownRotation.hotPublicKey)
  return seats
    .filter(({ hotPublicKey }) => hotPublicKey && !signing.has(hotPublicKey))
    .map(({ chatId }) => chatId)
}

/** Whether the avatar's seat in a chat has a hot key that is not stored on this device. */
export async function seatHotKeyPending(
  db: KeyDatabase,
  avatarId: string,
  did: string,
  chatId: string,
): Promise<boolean> {
  const seat = (await seatsOf(db, did)).find((each) => each.chatId === chatId)
  if (!seat?.hotPublicKey) return false
  const rows = await db.hotKeys.where({ avatarId }).toArray()
  return !rows.some(({ publicKey }) => publicKey === seat.hotPublicKey)
}

const seatsOf = async (db: KeyDatabase, did: string): Promise<SeatRow[]> =>
  did ? db.chatIntroductions.where({ avatarDid: did }).toArray() : []

// ── Node mode ──

/**
 * Clears the page's key tables if the local node has every avatar in them. Returns the number of
 * rows deleted.
 */
export async function purgeWindowKeysOnNode(
  db: KeyDatabase,
  nodeDids: readonly string[],
): Promise<number> {
  const derived = await Promise.all((await db.coldKeys.toArray()).map(generateDIDFromColdKey))
  const dids = [...derived, ...(await db.avatars.toArray()).map(({ did }) => did)]
  const onlyHere = dids.filter((did) => !nodeDids.includes(did))
  if (onlyHere.length) {
    console.warn('[Ключи окна] не вычищены: узел держит не все личности окна', onlyHere)
    return 0
  }

  const tables = [db.coldKeys, db.hotKeys, db.chatKeys, db.pools, db.avatars]
  const removed = await db.transaction('rw', tables, async () => {
    let rows = 0
    for (const table of tables) {
      rows += await table.count()
      await table.clear()
    }
    return rows
  })
  if (removed) console.log(`[Ключи окна] в режиме узла вычищено записей: ${removed}`)
  return removed
}
