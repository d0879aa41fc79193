import type { ColdKeyAccess, HotKeyAccess } from './access'
import { type AvatarKeyCache, avatarKeyCache } from './avatar-key-cache'
import { generateHotKeyPair } from '../crypto/did-crypto'
import { getColdKeyAccess, getHotKeyAccess } from './holder'
import { sealHotKeyForAccount } from './hot-key-handoff'
import { followSeatHotKey, makeCurrent, refreshPendingChats } from './hot-key-lifecycle'
import { type HotKeyPending, hotKeyPending } from './hot-key-pending'
import type { KeyStore } from '../sealed/key-store'
import {
  type AvatarRow,
  type KeyDatabase,
  type KeyPorts,
  keyPorts,
  type PublishedHotKey,
} from '../ports'
import { putHotKey } from '../sealed/sealed-keys'
import { SingleFlight } from '@/base/single-flight'

/** What the chats are told of a new hot key. */
export interface HotKeyAnnouncement {
  previousHotPublicKey: string
  newHotPublicKey: string
  coldPublicKey: string
  /** The cold key's word for the new hot key. */
  coldKeyProof: string
}

export interface RotationResult {
  /** Chat ids. */
  published: string[]
  refused: { chatId: string; reason: string }[]
}

export class ColdKeyUnavailable extends Error {
  override readonly name = 'ColdKeyUnavailable'
  constructor() {
    super('Ротацию подписывает холодный ключ, а его здесь нет')
  }
}

/** Whose keys change, and where they lie. */
export interface RotationSurroundings {
  db: KeyDatabase
  cold: ColdKeyAccess
  hot: HotKeyAccess
  publicKeys: AvatarKeyCache
  pending: HotKeyPending
  personalState: KeyPorts['personalState']
  store?: KeyStore
}

const thisPage = (): RotationSurroundings => ({
  db: keyPorts().database(),
  cold: getColdKeyAccess(),
  hot: getHotKeyAccess(),
  publicKeys: avatarKeyCache,
  pending: hotKeyPending,
  personalState: () => keyPorts().personalState(),
})

type Announce = (announcement: HotKeyAnnouncement) => Promise<RotationResult>

const rotating = new SingleFlight<HotKeyPending, RotationResult>()

/**
 * Replaces an identity's hot key. The own devices get the new one first, then the chats hear of it,
 * and only then does it sign. Asked for once more meanwhile, it is still one change: of two, some
 * chats would take the first key and some the second.
 */
export const rotateOwnHotKey = (
  avatar: AvatarRow,
  announce: Announce,
  afterSwitch: () => unknown = () => {},
  surroundings: RotationSurroundings = thisPage(),
): Promise<RotationResult> =>
  rotating.share(surroundings.pending, avatar.id, () =>
    rotate(avatar, announce, afterSwitch, surroundings),
  )

async function rotate(
  avatar: AvatarRow,
  announce: Announce,
  afterSwitch: () => unknown,
  surroundings: RotationSurroundings,
): Promise<RotationResult> {
  const { id, did } = avatar
  const { db, cold, pending, publicKeys, store } = surroundings
  const { row, announcement } = await prepareKey(avatar, surroundings)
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
    const handover = await handOver(avatar, row, announcement, surroundings)
    const result = await announce(announcement)
    if (!result.published.length && result.refused.length) {
      const reasons = result.refused.map(({ reason }) => reason).join('; ')
      throw new RotationRefused(`K не принят ни в одном чате: ${reasons}`)
    }

    await makeCurrent(db, id, row.id)
    remember(newHotPublicKey)
    pending.ownRotation = undefined
    await refreshPendingChats(db, avatar, pending)
    // Signed with the new key now: who has heard of the change refuses what the old one signed.
    await handover.repeat()
    await afterSwitch()
    return result
  } catch (error) {
    if (error instanceof RotationRefused) await db.hotKeys.delete(row.id)
    throw error
  } finally {
    pending.ownRotation = undefined
    // After a failure halfway, some chats may know the new key already.
    await followSeatHotKey({ db, cold, pending, store, onSwitched }, avatar).catch(
      (error: unknown) => console.warn('[HotKeys] Ключ места не сведён:', error),
    )
  }
}

/** Nobody has taken the new key, so it goes. */
class RotationRefused extends Error {}

/** Makes the next key, stores it sealed and lets the cold key vouch for it. */
async function prepareKey(
  { id, did, coldKeyId, currentHotKeyId }: AvatarRow,
  { db, cold, publicKeys, store }: RotationSurroundings,
) {
  if ((await cold.status(id)) !== 'present') throw new ColdKeyUnavailable()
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

/** Gives the identity's own devices both keys. The old one opens what was sealed to it. */
async function handOver(
  avatar: AvatarRow,
  { publicKey, privateKey }: { publicKey: string; privateKey: string },
  { previousHotPublicKey, coldPublicKey }: HotKeyAnnouncement,
  { db, hot, personalState }: RotationSurroundings,
) {
  const account = personalState()
  if (!account)
    throw new RotationRefused('Служба коллекций не поднята: ключ своим устройствам не передать')

  const previous = async (): Promise<PublishedHotKey> => {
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
