import type { ChatKeyManager } from '@/keys/epochs/chat-key-manager'
import type { AvatarKeyCache } from '@/keys/identity/avatar-key-cache'
import { type CommittedImport, commitAccountPlan } from './commit-import'
import type { OpenedAccountFile } from './open-account-file'
import { type AccountPlanDeps, planAccountImport } from './plan-import'

export interface AccountImportDeps extends AccountPlanDeps {
  chatKeys: Pick<ChatKeyManager, 'importedKeyRecord' | 'invalidateChat'>
  avatarKeys: Pick<AvatarKeyCache, 'loadFromDB'>
}

/** Merges an opened account file into this device. Needs no network. */
export async function importAccount(
  deps: AccountImportDeps,
  file: OpenedAccountFile,
  localUserId: string,
): Promise<CommittedImport> {
  const { db, avatarKeys, chatKeys } = deps
  const plan = await planAccountImport(deps, file, localUserId)
  const committed = await commitAccountPlan(db, plan)
  await avatarKeys.loadFromDB(
    db,
    committed.importedAvatars.map(({ id }) => id),
  )
  for (const { chatId } of file.chats) chatKeys.invalidateChat(chatId)
  return { ...committed, errors: [...plan.errors, ...committed.errors] }
}
