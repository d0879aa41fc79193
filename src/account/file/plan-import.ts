import { newEventRow } from '@/storage/log/new-event-row'
import { errorMessageOf } from '@/base/errors'
import { InvalidAccountFileError } from '@/keys/account-file/account-file-format'
import type { ChatKeyManager } from '@/keys/epochs/chat-key-manager'
import type { KeyStore } from '@/keys/sealed/key-store'
import { coldKeySourceOf, sealedRecord, sealPoolKey } from '@/keys/sealed/sealed-keys'
import { EVENT_TYPE_TO_STREAM } from '@/protocol/codes'
import { secureId } from '@/protocol/encoding'
import { parseTransport } from '@/protocol/events/envelope'
import type { ChatDatabase } from '@/storage/database'
import type {
  AvatarRow,
  ChatKeyRow,
  ColdKeyRow,
  CollectionPendingRow,
  HotKeyRow,
  PoolConfig,
  RawEventRow,
} from '@/storage/schema'
import { NAME_KEY } from '../identity/shared-name'
import type { OpenedAvatar, OpenedChat } from './account-file-entries'
import type { OpenedAccountFile } from './open-account-file'

export interface PlannedAvatar {
  avatar: AvatarRow
  coldKey: ColdKeyRow
  hotKey: HotKeyRow
}

/** An opened account file with all keys sealed and all rows built, ready for one transaction. */
export interface AccountImportPlan extends Pick<OpenedAccountFile, 'buddies' | 'images' | 'chats'> {
  /** Identities that this device does not have. */
  avatars: readonly PlannedAvatar[]
  /** The DIDs of all identities in the file. The chats are restored for the first. */
  dids: readonly string[]
  pools: readonly PoolConfig[]
  vaultPoolId?: string
  syncChatId?: string
  chatKeys: readonly ChatKeyRow[]
  /** The chats' membership events. They are applied, and thereby checked, after the import. */
  events: readonly RawEventRow[]
  records: readonly CollectionPendingRow[]
  errors: readonly string[]
}

export interface AccountPlanDeps {
  db: ChatDatabase
  keyStore: KeyStore
  chatKeys: Pick<ChatKeyManager, 'importedKeyRecord'>
  /** Returns the id of the chat that an invite link leads to. Throws if the link is malformed. */
  chatOfInvite: (link: string) => string
}

/**
 * Prepares the import of an opened account file. Writes nothing. Throws `VaultLockedError` if the
 * user's password is needed to seal the keys.
 */
export async function planAccountImport(
  deps: AccountPlanDeps,
  file: OpenedAccountFile,
  localUserId: string,
): Promise<AccountImportPlan> {
  const { db, keyStore } = deps
  const errors = [...file.errors]
  const avatars: PlannedAvatar[] = []
  for (const [at, avatar] of file.avatars.entries())
    if (!(await isKnown(db, avatar)))
      avatars.push(await planAvatar(deps, avatar, { localUserId, isFirst: at === 0 }))

  const pools = file.vaultPool ? [file.vaultPool, ...file.pools] : file.pools
  const { chatKeys, chats } = await planChatKeys(deps, file.chats, errors)
  const syncChatId = syncChatOf(deps, file, errors)
  // The user may have chosen another name since. With this record, a new device would take the file's for the
  // last one, and not adopt the name that the members see.
  const isNew = (did: string) => avatars.some(({ avatar }) => avatar.did === did)
  return {
    avatars,
    dids: file.avatars.map(({ did }) => did),
    pools: await Promise.all(pools.map((pool) => sealPoolKey(pool, db, keyStore))),
    ...(file.vaultPool && { vaultPoolId: file.vaultPool.id }),
    ...(syncChatId && { syncChatId }),
    chatKeys,
    chats,
    events: chats.flatMap(trailRows),
    records: file.records.filter(
      ({ chatId, owner, record }) =>
        chatId === syncChatId && !(record.key === NAME_KEY && isNew(owner)),
    ),
    buddies: file.buddies,
    images: file.images,
    errors,
  }
}

/**
 * Whether the identity is on this device already. A file without its cold key proves nothing about
 * it, so then the hot key must be one that this device holds.
 */
async function isKnown(db: ChatDatabase, { did, coldKey, hotKey }: OpenedAvatar) {
  const known = await db.avatars.where({ did }).first()
  if (!known || coldKey.privateKey) return Boolean(known)
  const held = await db.hotKeys.where({ avatarId: known.id }).toArray()
  if (held.some(({ publicKey }) => publicKey === hotKey.publicKey)) return true
  throw new InvalidAccountFileError('Invalid export data: the keys belong to another identity')
}

async function planAvatar(
  deps: AccountPlanDeps,
  opened: OpenedAvatar,
  { localUserId, isFirst }: { localUserId: string; isFirst: boolean },
): Promise<PlannedAvatar> {
  const { coldKey: _, hotKey: __, isDefault, ...profile } = opened
  const id = secureId('avatar')
  const keys = await keyRowsOf(deps, opened, id)
  return {
    avatar: {
      ...profile,
      id,
      localUserId,
      coldKeyId: keys.coldKey.id,
      currentHotKeyId: keys.hotKey.id,
      isDefault: isDefault && isFirst,
      lastUsedAt: new Date(),
    },
    ...keys,
  }
}

/** Builds the rows of an identity's keys, sealed for this device. */
export async function keyRowsOf(
  { db, keyStore }: Pick<AccountPlanDeps, 'db' | 'keyStore'>,
  { name, coldKey, hotKey }: OpenedAvatar,
  avatarId: string,
): Promise<Pick<PlannedAvatar, 'coldKey' | 'hotKey'>> {
  const now = new Date()
  const cold: ColdKeyRow = {
    id: secureId('cold'),
    ...coldKey,
    source: coldKeySourceOf(coldKey.privateKey),
    createdAt: now,
    label: `Imported from ${name}`,
  }
  const hot: HotKeyRow = {
    id: secureId('hot'),
    avatarId,
    ...hotKey,
    source: coldKeySourceOf(hotKey.privateKey),
    createdAt: now,
    validFrom: now,
  }
  return {
    coldKey: await sealedRecord(db, cold, keyStore),
    hotKey: await sealedRecord(db, hot, keyStore),
  }
}

/** A chat whose keys are damaged is still restored, but without keys. */
async function planChatKeys(
  { chatKeys: keys }: AccountPlanDeps,
  offered: readonly OpenedChat[],
  errors: string[],
) {
  const planned = await Promise.all(
    offered.map(async (chat) => {
      const { chatId, metaKey, contentKey } = chat
      try {
        const rows = metaKey ? [keys.importedKeyRecord(chatId, metaKey, 'meta')] : []
        if (contentKey) rows.push(keys.importedKeyRecord(chatId, contentKey, 'content'))
        return { chat, rows: await Promise.all(rows) }
      } catch (error) {
        errors.push(`Ключ чата ${chatId} не восстановлен: ${errorMessageOf(error)}`)
        return { chat, rows: [] }
      }
    }),
  )
  return {
    chats: planned.map(({ chat }) => chat),
    chatKeys: planned.flatMap(({ rows }) => rows),
  }
}

function syncChatOf(
  { chatOfInvite }: AccountPlanDeps,
  { syncChatInvite }: OpenedAccountFile,
  errors: string[],
): string | undefined {
  if (!syncChatInvite) return undefined
  try {
    return chatOfInvite(syncChatInvite)
  } catch (error) {
    errors.push(`Sync chat join: ${errorMessageOf(error)}`)
    return undefined
  }
}

/** Builds log rows as if the events had come from another member, so that they are checked alike. */
function trailRows({ chatId, membership = [] }: OpenedChat): RawEventRow[] {
  return membership.flatMap(({ t: envelopeType, env: envelope }) => {
    const transport = parseTransport(envelope)
    const isHere = transport?.id && transport.c === chatId
    if (!isHere || EVENT_TYPE_TO_STREAM.get(envelopeType) !== 'membership') return []
    const { id, ts: timestamp } = transport
    const event = {
      id,
      chatId,
      streamType: 'membership',
      envelopeType,
      timestamp,
      envelope,
    } as const
    return newEventRow({ ...event, syncedAt: new Date() })
  })
}
