/*
 * Collects what another device needs to take over the account, seals most sections under the file
 * password and packs the result as a string. Identities come first, and a failure there can stop
 * the export. The other sections are then built concurrently; one that fails is left out and noted
 * in `missing`, so callers have to look at that list before they present the file as complete. The
 * older format uses only the identity step and reports every failure by throwing.
 */
import { omitNullish } from '@/base/values'
import type { AccountFile, AvatarFile } from '@/keys/account-file/account-file'
import {
  ACCOUNT_FILE_HASH,
  ACCOUNT_FILE_ITERATIONS,
  encryptForAccountFile,
  packAccountFile,
} from '@/keys/account-file/account-file-format'
import { DEFAULT_PASSWORD } from '@/platform/deployment'
import type { ChatDatabase } from '@/storage/database'
import type { AvatarRow } from '@/storage/schema'
import { firstLocalUser } from '@/storage/user/local-user'
import { accountVaultPool } from '../vault-pool'
import { exportChats } from './chat-entries'
import {
  exportIdentities,
  exportIdentity,
  type IdentityExportDeps,
  newFileKey,
} from './identity-entries'
import { exportPool, vaultKeyPairOf } from './pool-entries'
import { exportRecords } from './record-entries'

export interface AccountExportDeps extends IdentityExportDeps {
  /** Returns a link by which another device of the account joins its sync chat. */
  inviteOwnDevice(syncChatId: string): Promise<string>
}

export interface AccountExportRequest {
  password: string
  /** The password of the keys on this device, if the user has set one. */
  vaultPassword?: string | undefined
  /** Limits the file to one identity, without the account's history bots. */
  avatarId?: string | undefined
}

/** The sections of an account file that can be incomplete. */
export type AccountFileSection = Exclude<keyof AccountFile, 'v' | 'exportedAt' | 'kdf'>

export interface AccountExport {
  file: string
  /** The sections that lack something, so that the user does not rely on the file. */
  missing: AccountFileSection[]
}

/** Builds an account file. It is written even if some sections fail, but never without identities. */
export async function exportAccount(
  deps: AccountExportDeps,
  { password, vaultPassword = DEFAULT_PASSWORD, avatarId }: AccountExportRequest,
): Promise<AccountExport> {
  const { db } = deps
  const all = await db.avatars.toArray()
  // Only an undefined id selects the whole account. An id that matches nothing gives an empty list
  // and thus an error, not a file with all identities.
  const chosen = avatarId === undefined ? all : all.filter(({ id }) => id === avatarId)
  if (!chosen.length)
    throw new Error(avatarId ? `Личности ${avatarId} в этом окне нет` : 'No avatars to export')

  // Awaited before any section starts, so a wrong key password rejects the whole export and is not
  // taken for a missing section.
  const avatars = await exportIdentities(deps, chosen, password, vaultPassword)
  if (!avatars.length) throw new Error('No avatars to export')
  const missing = new Set<AccountFileSection>()
  // `exportIdentities` can skip an identity without throwing, so the counts are compared: three
  // chosen and two returned means that the section is incomplete.
  if (avatars.length < chosen.length) missing.add('avatars')

  /** Builds a section, or notes that it is missing. */
  async function attempt<Result>(
    section: AccountFileSection,
    build: () => Promise<Result>,
  ): Promise<Result | undefined> {
    try {
      // The `await` is needed here. A bare `return build()` would let a rejection bypass the
      // catch, and one failed section would then fail the whole export.
      return await build()
    } catch (error) {
      // Several pools can fail under the same name. The set lists the section once.
      missing.add(section)
      console.error(`[exportAccount] The file lacks a part of "${section}":`, error)
      return undefined
    }
  }
  // Each call derives its own key from a new salt. The salt must be stored beside the sealed text,
  // which cannot be opened again without it.
  async function seal(text: string) {
    const { key, salt } = await newFileKey(password)
    return { sealed: await encryptForAccountFile(text, key), salt }
  }

  async function inviteSection() {
    const { syncChatId } = (await firstLocalUser(db)) ?? {}
    // Having no sync chat is not a failure. Returning undefined leaves the section out without
    // noting it as missing, unlike an invitation that throws.
    if (!syncChatId) return undefined
    const { sealed: url, salt } = await seal(await deps.inviteOwnDevice(syncChatId))
    return { url, salt }
  }
  async function chatSection() {
    const { entries, isWhole } = await exportChats(db, chosen)
    // Unreadable keys do not make `exportChats` throw, so the section is noted here, and the
    // readable chats are still written.
    if (!isWhole) missing.add('chatKeys')
    return entries.length ? sealEntries(entries) : undefined
  }
  async function recordSection() {
    const { syncChatId } = (await firstLocalUser(db)) ?? {}
    const dids = chosen.map(({ did }) => did)
    // Records are looked up through the sync chat, so without one there are none to export, and
    // nothing is noted as missing.
    const entries = syncChatId ? await exportRecords(db, syncChatId, dids) : []
    return entries.length ? sealEntries(entries) : undefined
  }
  // The list is sealed as one text with one salt, so the password is put through key derivation
  // once for the section and not for each entry.
  async function sealEntries(list: readonly object[]) {
    const { sealed: entries, salt } = await seal(JSON.stringify(list))
    return { entries, salt }
  }
  async function buddySection() {
    // The local id and creation date are left out, because the import gives each bot new ones. A
    // bot without a DID is skipped, since the import tells bots apart by it.
    const buddies = (await db.buddyBots.toArray())
      .filter(({ buddyDid }) => buddyDid)
      .map(({ name, buddyDid, autoInvite }) => ({ name, buddyDid, autoInvite }))
    return buddies.length ? sealEntries(buddies) : undefined
  }
  async function poolSections() {
    const [rows, vault] = await Promise.all([db.pools.toArray(), accountVaultPool(db)])
    // A pool whose key does not open must not cost the others.
    const opened = await Promise.all(
      rows.map((row) => attempt('pools', () => exportPool(db, row, vaultPassword))),
    )
    // A pool that failed is undefined here and already noted by `attempt`.
    const entries = opened.filter((entry) => entry !== undefined)
    // The pair is taken from the exported entry, not from the stored row. If the vault pool did
    // not open, there is no entry to find, and both 'pools' and 'vaultPool' are noted.
    const pair = vault && vaultKeyPairOf(entries.find(({ id }) => id === vault.id))
    if (vault && !pair) missing.add('vaultPool')
    // The vault's pair is sealed on its own as well, with a separate salt, so it can be opened
    // without the pool list.
    const [pools, sealedPair] = await Promise.all([
      entries.length ? sealEntries(entries) : undefined,
      pair && seal(JSON.stringify(pair)),
    ])
    const vaultPool = sealedPair && { keyPair: sealedPair.sealed, salt: sealedPair.salt }
    // The keys are the file's own section names, because the result is spread into the file.
    return omitNullish({ pools, vaultPool })
  }

  // Results are matched to names by position, so both lists must change together. `attempt`
  // catches what a section throws, so one failure does not discard the others. Bots are skipped on
  // purpose for a single identity, and so are not noted as missing.
  const [syncChatInvite, chatKeys, records, pools, avatarImages, sealedBuddies] = await Promise.all(
    [
      attempt('syncChatInvite', inviteSection),
      attempt('chatKeys', chatSection),
      attempt('records', recordSection),
      attempt('pools', poolSections),
      attempt('avatarImages', () => exportImages(db, chosen)),
      avatarId === undefined ? attempt('sealedBuddies', buddySection) : undefined,
    ],
  )
  // The plain `buddies` list stays empty because the bots go into `sealedBuddies`. If
  // `poolSections` failed, `pools` is undefined, and spreading it adds nothing.
  const file: AccountFile = {
    v: 2,
    exportedAt: new Date().toISOString(),
    kdf: { iterations: ACCOUNT_FILE_ITERATIONS, hash: ACCOUNT_FILE_HASH },
    avatars,
    buddies: [],
    ...omitNullish({ sealedBuddies, syncChatInvite, chatKeys, records }),
    ...pools,
    ...omitNullish({ avatarImages }),
  }
  // `missing` is complete only now, since the sections add to it while they run.
  return { file: packAccountFile(file), missing: [...missing] }
}

/** Builds a file of the older version, which holds one identity and nothing else. */
export async function exportAvatar(
  deps: AccountExportDeps,
  {
    password,
    vaultPassword = DEFAULT_PASSWORD,
    avatarId,
  }: AccountExportRequest & { avatarId: string },
): Promise<string> {
  const avatar = await deps.db.avatars.get(avatarId)
  if (!avatar) throw new Error('Avatar not found')
  // Nothing is caught here, so an unavailable cold key reaches the caller as its original error,
  // not as the message below.
  const entry = await exportIdentity(deps, avatar, password, vaultPassword)
  if (!entry) throw new Error('Avatar keys not found')
  // The entry's language and default flag are not taken over into this version.
  const { did, name, description, image, coldKey, hotKey, salt, originalCreatedAt } = entry
  const file: AvatarFile = {
    v: 1,
    did,
    name,
    ...omitNullish({ description, image }),
    coldKey,
    hotKey,
    salt,
    exportedAt: new Date().toISOString(),
    originalCreatedAt,
  }
  return packAccountFile(file)
}

async function exportImages(db: ChatDatabase, avatars: readonly AvatarRow[]) {
  const rows = await db.avatarImages.toArray()
  if (!rows.length) return undefined
  const didOf = new Map(avatars.map(({ id, did }) => [id, did]))
  // Pictures refer to their identity by a local id, which another device does not share, so the
  // DID takes its place. Pictures of identities that were not chosen are dropped. If that drops
  // them all, the result is an empty list, not undefined.
  return rows.flatMap(({ avatarId, data, label, createdAt }) => {
    const avatarDid = didOf.get(avatarId)
    if (!avatarDid) return []
    return [{ avatarDid, data, ...omitNullish({ label }), createdAt: createdAt.toISOString() }]
  })
}
