import type { ColdKeyAccess, HotKeyAccess } from './key-access'
import { type AvatarKeyCache, avatarKeyCache } from './avatar-key-cache'
import { generateHotKeyPair } from '../crypto/did-crypto'
import { getColdKeyAccess, getHotKeyAccess } from './key-source'
import { sealHotKeyForAccount } from './hot-key-handoff'
import { followSeatHotKey, setCurrentHotKey, refreshPendingChats } from './hot-key-lifecycle'
import { type HotKeyPending, hotKeyPending } from './hot-key-pending'
import type { KeyStore } from '../sealed/key-store'
import { type PersonalState, keyPorts, type HotKeyEntry } from '../ports'
import type { AvatarRow, KeyDatabase } from '../rows'
import { putHotKey } from '../sealed/sealed-keys'
import { SingleFlight } from '@/base/single-flight'

/** The data sent to each chat to announce a new hot key. */
export interface HotKeyAnnouncement {
  previousHotPublicKey: string
  newHotPublicKey: string
  coldPublicKey: string
  /** The cold key's signature over the new hot key. */
  coldKeyProof: string
}

export interface RotationResult {
  /** Ids of the chats where the announcement was published. */
  published: string[]
  refused: { chatId: string; reason: string }[]
}

export class ColdKeyUnavailable extends Error {
  override readonly name = 'ColdKeyUnavailable'
  constructor() {
    super('Ротацию подписывает холодный ключ, а его здесь нет')
  }
}

export interface HotKeyRotationDeps {
  db: KeyDatabase
  cold: ColdKeyAccess
  hot: HotKeyAccess
  publicKeys: AvatarKeyCache
  pending: HotKeyPending
  personalState: () => PersonalState | null
  store?: KeyStore
}

const defaultDeps = (): HotKeyRotationDeps => ({
  db: keyPorts.get().database(),
  cold: getColdKeyAccess(),
  hot: getHotKeyAccess(),
  publicKeys: avatarKeyCache,
  pending: hotKeyPending,
  personalState: () => keyPorts.get().personalState?.() ?? null,
})

type Announce = (announcement: HotKeyAnnouncement) => Promise<RotationResult>

const rotating = new SingleFlight<HotKeyPending, RotationResult>()

/**
 * Rotates an avatar's hot key: publishes the new key to the user's other devices, announces it to
 * the chats, then starts signing with it. Concurrent calls share one rotation, because two could
 * leave different chats on different keys.
 */
export const rotateOwnHotKey = (
  avatar: AvatarRow,
  announce: Announce,
  afterSwitch: () => unknown = () => {},
  deps: HotKeyRotationDeps = defaultDeps(),
): Promise<RotationResult> =>
  rotating.share(deps.pending, avatar.id, () => rotate(avatar, announce, afterSwitch, deps))

async function rotate(
  avatar: AvatarRow,
  announce: Announce,
  afterSwitch: () => unknown,
  deps: HotKeyRotationDeps,
): Promise<RotationResult> {
  const { id, did } = avatar
  const { db, cold, pending, publicKeys, store } = deps
  const { row, announcement } = await prepareKey(avatar, deps)
  const { newHotPublicKey, coldPublicKey } = announcement

  const remember = (hotPublicKey: string): void => {
    const coldPublicKeyHash = publicKeys.getColdPublicKeyHash(id)
    const hash = coldPublicKeyHash !== null && { coldPublicKeyHash }
    publicKeys.set(id, { hotPublicKey, coldPublicKey, ...hash })
  }
  const onSwitched = async (_: string, hotPublicKey: string): Promise<void> => {
    remember(hotPublicKey)
    await afterSwitch()
  }

  pending.ownRotation = { did, hotPublicKey: newHotPublicKey }
  try {
    const handover = await handOver(avatar, row, announcement, deps)
    const result = await announce(announcement)
    if (!result.published.length && result.refused.length) {
      const reasons = result.refused.map(({ reason }) => reason).join('; ')
      throw new RotationRefused(`K не принят ни в одном чате: ${reasons}`)
    }

    await setCurrentHotKey(db, id, row.id)
    remember(newHotPublicKey)
    pending.ownRotation = undefined
    await refreshPendingChats(db, avatar, pending)
    // Publish again, signed with the new key: devices that have seen the rotation reject the old
    // signature.
    await handover.repeat()
    await afterSwitch()
    return result
  } catch (error) {
    if (error instanceof RotationRefused) await db.hotKeys.delete(row.id)
    throw error
  } finally {
    pending.ownRotation = undefined
    // If the rotation failed partway, some chats may already have the new key.
    await followSeatHotKey({ db, cold, pending, store, onSwitched }, avatar).catch(
      (error: unknown) => console.warn('[HotKeys] Ключ места не сведён:', error),
    )
  }
}

/** Thrown when nothing has accepted the new key, so it is safe to delete. */
class RotationRefused extends Error {}

/** Generates and stores the next hot key, and signs it with the cold key. */
async function prepareKey(
  { id, did, coldKeyId, currentHotKeyId }: AvatarRow,
  { db, cold, publicKeys, store }: HotKeyRotationDeps,
) {
  // The key-vault extension vouches only for the hot key that it holds itself.
  if (cold.source !== 'local' || (await cold.status(id)) !== 'present')
    throw new ColdKeyUnavailable()
  if (!did) throw new Error('DID аватара неизвестен — ротацию ключа доказать нечем')
  const previousHotPublicKey = publicKeys.getHotPublicKey(id)
  const coldPublicKey = publicKeys.getColdPublicKey(id)
  if (!previousHotPublicKey || !coldPublicKey)
    throw new Error('Ключи аватара не загружены — ротацию объявить нечем')

  const row = {
    ...(await generateHotKeyPair(id)),
    rotatedFromKeyId: currentHotKeyId,
    rotatedByColdKeyId: coldKeyId,
  }
  await putHotKey(db, row, store)
  const { publicKey: newHotPublicKey } = row
  const { signature: coldKeyProof } = await cold.proveOwnership(id, did, newHotPublicKey)
  const announcement = { previousHotPublicKey, newHotPublicKey, coldPublicKey, coldKeyProof }
  return { row, announcement }
}

/**
 * Publishes the old and new hot keys to the user's other devices. They need the old one to decrypt
 * older messages.
 */
async function handOver(
  avatar: AvatarRow,
  { publicKey, privateKey }: { publicKey: string; privateKey: string },
  { previousHotPublicKey, coldPublicKey }: HotKeyAnnouncement,
  { db, hot, personalState }: HotKeyRotationDeps,
) {
  const account = personalState()
  if (!account)
    throw new RotationRefused('Служба коллекций не поднята: ключ своим устройствам не передать')

  const previous = async (): Promise<HotKeyEntry> => {
    const wk = await hot.sealCurrentKeyTo(avatar.id, coldPublicKey)
    const current = await db.hotKeys.get(avatar.currentHotKeyId)
    return { pk: previousHotPublicKey, wk, at: current ? current.createdAt.getTime() : Date.now() }
  }
  const warn = (complaint: string) => (error: unknown) =>
    console.warn(`[hotKeyRotation] ${complaint}:`, error)

  const unkept = 'Прежний ключ в историю учётки не лёг'
  const old = await previous().catch(warn(unkept))
  if (old) await account.publishHotKey(old).catch(warn(unkept))

  const wk = await sealHotKeyForAccount(privateKey, coldPublicKey)
  const next = { pk: publicKey, wk, at: Date.now() }
  if (!(await account.publishHotKey(next)))
    throw new RotationRefused('Новый ключ не записан в коллекцию hotkeys — ротация не начата')

  return {
    async repeat(): Promise<void> {
      if (old)
        await account.publishHotKey(old).catch(warn('Прежний ключ новым ключом не переиздан'))
      await account.publishHotKey(next).catch((error: unknown) => {
        console.error(
          '[hotKeyRotation] Новый ключ новым ключом не переиздан — устройство, получившее K раньше записи, останется без ключа:',
          error,
        )
      })
    },
  }
}
