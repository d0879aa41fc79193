import type { CollectionIntake } from '@/collections/service/intake'
import { InvalidAccountFileError, unpackAccountFile } from '@/keys/account-file/account-file-format'
import type { ChatKeyManager } from '@/keys/epochs/chat-key-manager'
import type { AvatarKeyCache } from '@/keys/identity/avatar-key-cache'
import type { AvatarRow } from '@/storage/schema'
import { type CommittedImport, commitAccountPlan } from './commit-import'
import { type OpenedAccountFile, openAccountFile } from './open-account-file'
import { type AccountPlanDeps, planAccountImport } from './plan-import'

export interface AccountImportDeps extends AccountPlanDeps {
  chatKeys: Pick<ChatKeyManager, 'importedKeyRecord' | 'invalidateChat'>
  avatarKeys: Pick<AvatarKeyCache, 'loadFromDB'>
  /** Stores the account's own records. Only account files have any. */
  restoreRecords?: CollectionIntake['restore']
  /** Returns the chats that the user has blocked. An older file would bring them back. */
  blockedChats?: () => Promise<ReadonlySet<string>>
}

/** Merges an opened account file into this device. Needs no network. */
export async function importAccount(
  deps: AccountImportDeps,
  file: OpenedAccountFile,
  localUserId: string,
): Promise<CommittedImport> {
  const { db, avatarKeys, chatKeys } = deps
  const blocked = await deps.blockedChats?.()
  const chats = file.chats.filter(({ chatId }) => !blocked?.has(chatId))
  const plan = await planAccountImport(deps, { ...file, chats }, localUserId)
  const committed = await commitAccountPlan(db, plan, deps.restoreRecords)
  await avatarKeys.loadFromDB(
    db,
    committed.importedAvatars.map(({ id }) => id),
  )
  for (const { chatId } of file.chats) chatKeys.invalidateChat(chatId)
  return { ...committed, errors: [...plan.errors, ...committed.errors] }
}

/** Imports a file of the first version. Unlike `importAccount`, it refuses a known identity. */
export async function importAvatar(
  deps: AccountImportDeps,
  text: string,
  password: string,
  localUserId: string,
): Promise<AvatarRow> {
  const { v } = unpackAccountFile(text)
  if (v !== 1) throw new InvalidAccountFileError(`Unsupported export version: ${String(v)}`)
  const file = await openAccountFile(text, password)
  const { importedAvatars } = await importAccount(deps, file, localUserId)
  if (importedAvatars[0]) return importedAvatars[0]
  throw new Error('Avatar with this DID already exists on this device')
}
