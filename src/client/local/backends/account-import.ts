import { currentIdentity, localUser, ownIdentities } from '@/account/current-user'
import { switchToAvatar } from '@/account/identity/chat-avatars'
import { importAccount } from '@/account/file/import-account'
import {
  type OpenedAccountFile,
  openAccountFile,
  WrongFilePasswordError,
} from '@/account/file/open-account-file'
import { initialize, loadAvatars } from '@/account/identity/identities'
import { takeKeysBack } from '@/account/file/take-keys-back'
import { type LockholdLinkState, readLockholdLink } from '@/account/lockhold/lockhold-link'
import { knownSyncChat } from '@/account/sync-chat'
import { errorMessageOf, logError } from '@/base/errors'
import { omitNullish } from '@/base/values'
import type { ChatService } from '@/chat/chat-service'
import type { AccountStorage } from '@/chat/devices/account-storage'
import { readPackChat } from '@/chat/membership/pack-chat'
import { joinChatWithInvite } from '@/invites/join'
import { parseInviteLink } from '@/invites/parse-invite'
import { InvalidAccountFileError } from '@/keys/account-file/account-file-format'
import { getColdKeySource, setColdKeySource } from '@/keys/identity/key-source'
import { VaultLockedError } from '@/keys/sealed/sealing'
import { isQuotaError, STORAGE_FULL_CODE } from '@/storage/cleanup/quota'
import type { AvatarRow } from '@/storage/schema'
import type { CommandAnswer, ImportedAccount, Refusal } from '../../contract/types'
import { refusal, refusalFromError } from '../refusals'
import { inviteIn, trustedSyncInvite } from './trusted-sync-invite'

/** How long an import waits for the account's other devices. The rest arrives in the background. */
const NETWORK_WAIT_MS = 3000

interface AccountImportBackend {
  chats: ChatService
  account: Pick<AccountStorage, 'blockedChats' | 'vault'>
}

/**
 * Merges an account file into this device. Refuses it if the device belongs to an identity that is
 * not in the file.
 */
export async function importAccountLocally(
  backend: AccountImportBackend,
  text: string,
  password: string,
): Promise<CommandAnswer<ImportedAccount>> {
  const { db, keys, collections } = backend.chats
  try {
    const opened = await openAccountFile(text, password)
    const file = { ...opened, ...omitNullish({ syncChatInvite: await trustedSyncInvite(opened) }) }
    await initialize()
    const refused = refuseOtherOwner(file)
    // The user may erase this device for the file, so it must be whole.
    if (refused && file.errors.length) throw new InvalidAccountFileError()
    if (refused) return refused

    const chatOfInvite = (link: string) => inviteIn(link).chatId
    const { keyStore, chatKeys, avatarKeys } = keys
    const restoreRecords = collections.intake.restore
    const blockedChats = async () => {
      const lists = await Promise.all(ownIdentities().map(backend.account.blockedChats))
      return new Set(lists.flatMap((chats) => [...chats]))
    }
    const restoring = { chatOfInvite, restoreRecords, blockedChats }
    const deps = { db, keyStore, chatKeys, avatarKeys, ...restoring }
    const known = new Set(await db.chats.toCollection().primaryKeys())
    const committed = await importAccount(deps, file, localUser()?.id ?? 'default')
    const { importedAvatars, primary, errors } = committed
    await restoreLostKeys(keys, db, file)
    await loadAvatars()
    if (importedAvatars[0]) await switchToAvatar(importedAvatars[0].id)

    errors.push(...(await catchUp(backend, file, primary)))
    errors.forEach((error) => console.warn('[AccountImport]', error))
    const arrived = await db.chats
      .filter(({ id, isSystem }) => !isSystem && !known.has(id))
      .primaryKeys()
    // Count only what the chat list shows: no sticker packs, and no chats that the user has left.
    const facts = await Promise.all(arrived.map((id) => readPackChat(backend.chats, id)))
    const chats = facts.filter(({ kind, isLeft }) => kind === 'other' && !isLeft).length
    const { did, name } = currentIdentity() ?? primary
    const counts = { chats, avatars: importedAvatars.length, errors: errors.length }
    return { ok: true, value: { did, name, ...counts } }
  } catch (error) {
    return refusalFromError(error, codeOf)
  }
}

/** Takes the private keys from the file if the key-vault extension that held them is gone. */
async function restoreLostKeys(
  { avatarKeys, keyStore }: ChatService['keys'],
  db: ChatService['db'],
  file: OpenedAccountFile,
): Promise<void> {
  const isHeld = getColdKeySource() === 'lockhold' && LIVING_LINKS.has(await readLockholdLink())
  const taken = isHeld ? [] : await takeKeysBack({ db, keyStore }, file)
  if (!taken.length) return
  setColdKeySource('local')
  await avatarKeys.loadFromDB(db, taken)
  keyStore.noteKeysUsable()
}

/** A locked extension still holds the keys. */
const LIVING_LINKS: ReadonlySet<LockholdLinkState> = new Set(['ok', 'locked'])

/** A device holds the identities of one person. */
function refuseOtherOwner({ avatars }: OpenedAccountFile): Refusal | undefined {
  const owner = currentIdentity() ?? ownIdentities()[0]
  if (!owner || avatars.some(({ did }) => did === owner.did)) return undefined
  const { id, did, name } = owner
  const present = { id: did || id, name }
  return { ...refusal('identity-present', 'На устройстве уже живёт другая личность'), present }
}

function codeOf(error: unknown) {
  if (error instanceof WrongFilePasswordError) return 'bad-password'
  if (error instanceof InvalidAccountFileError) return 'bad-file'
  if (error instanceof VaultLockedError) return 'password-required'
  return isQuotaError(error) ? STORAGE_FULL_CODE : undefined
}

// ── The account's other devices ──

/** Fetches what is newer than the file. Returns a message for each failure within the time limit. */
async function catchUp(
  { chats, account }: AccountImportBackend,
  { chats: restored, syncChatInvite }: OpenedAccountFile,
  primary: AvatarRow,
): Promise<string[]> {
  chats
    .connectForSync(primary.id)
    .catch(logError('[AccountImport] Background sync failed (non-critical):'))
  const syncChatId = await knownSyncChat(chats.db)
  if (!syncChatId) return []
  const errors: string[] = []
  const isRestored = restored.some(({ chatId }) => chatId === syncChatId)
  if (syncChatInvite && !isRestored)
    await joinSyncChat(chats, syncChatInvite, primary).catch((error: unknown) =>
      errors.push(`Sync chat join: ${errorMessageOf(error)}`),
    )
  const restoring = account.vault.restoreVault(primary.id, syncChatId, NETWORK_WAIT_MS)
  await restoring.catch((error: unknown) =>
    errors.push(`Vault restore from sync chat: ${errorMessageOf(error)}`),
  )
  return errors
}

/** Needed only if the file has no keys of the sync chat. */
async function joinSyncChat(chats: ChatService, link: string, identity: AvatarRow): Promise<void> {
  const invite = await parseInviteLink(chats, link, undefined, identity.did)
  // An old file leads to the chat that the account used at that time.
  if (invite.chatId !== (await knownSyncChat(chats.db))) return
  await joinChatWithInvite(chats, invite, identity, { imported: true })
  await chats.db.chats.update(invite.chatId, { isSystem: true })
}
