/*
 * Turns identities into file entries whose cold and hot private keys are sealed under the file
 * password. `exportIdentities` handles them one by one and decides what a failure costs: missing
 * or unavailable keys cost that identity alone, while a key held by the extension or an unexpected
 * error costs the whole export. `newFileKey` supplies the key and salt for each identity, and also
 * serves the other sealed sections of the file.
 */
import { omitNullish } from '@/base/values'
import type { AccountFileAvatar } from '@/keys/account-file/account-file'
import { deriveAccountFileKey, newAccountFileSalt } from '@/keys/account-file/account-file-format'
import {
  type ColdKeyAccess,
  ColdKeyUnavailableError,
  type HotKeyAccess,
} from '@/keys/identity/key-access'
import { uint8ArrayToBase64 } from '@/protocol/encoding'
import type { ChatDatabase } from '@/storage/database'
import type { AvatarRow } from '@/storage/schema'

export interface IdentityExportDeps {
  db: ChatDatabase
  /** Keys that are stored on this device. The key-vault extension makes its own backups. */
  cold: Pick<ColdKeyAccess, 'sealPrivateKeyWith'>
  hot: Pick<HotKeyAccess, 'sealPrivateKeyWith'>
}

/** Leaves out identities whose keys are not here. Throws if the key-vault extension holds one. */
export async function exportIdentities(
  deps: IdentityExportDeps,
  avatars: readonly AvatarRow[],
  password: string,
  vaultPassword: string,
): Promise<AccountFileAvatar[]> {
  const entries: AccountFileAvatar[] = []
  const heldElsewhere: string[] = []
  for (const avatar of avatars)
    try {
      const entry = await exportIdentity(deps, avatar, password, vaultPassword)
      if (entry) entries.push(entry)
    } catch (error) {
      // Other errors, such as a wrong key password, are not about this one identity's
      // availability, so they end the loop at once.
      if (!(error instanceof ColdKeyUnavailableError)) throw error
      // Collected instead of thrown, so that the final message names all such identities. An empty
      // name falls back to the DID, then to the id.
      if (error.state === 'external') heldElsewhere.push(avatar.name || avatar.did || avatar.id)
      else
        console.warn(
          `[exportAccount] аватар ${avatar.id} не попал в копию: холодный ключ ${error.state}`,
        )
    }
  // This outweighs any success: two exported identities and one held by the extension still give
  // no file.
  if (heldElsewhere.length) throw new KeysHeldByExtensionError(heldElsewhere)
  return entries
}

export class KeysHeldByExtensionError extends Error {
  override readonly name = 'KeysHeldByExtensionError'

  constructor(names: readonly string[]) {
    super(
      `Ключи этих личностей хранятся в расширении KIV Lockhold, и наружу оно их не отдаёт: ${names.join(', ')}. Выгрузите аккаунт из самого расширения — копия делается там же, где лежит ключ.`,
    )
  }
}

export async function exportIdentity(
  { db, cold, hot }: IdentityExportDeps,
  avatar: AvatarRow,
  password: string,
  vaultPassword: string,
): Promise<AccountFileAvatar | undefined> {
  const { id, did, name, language, languageAt, description, image, isDefault, createdAt } = avatar
  const [coldRow, hotRow] = await Promise.all([
    db.coldKeys.get(avatar.coldKeyId),
    db.hotKeys.get(avatar.currentHotKeyId),
  ])
  // Both rows are required. The caller gets no warning from here and can notice the gap only by
  // the missing entry.
  if (!coldRow || !hotRow) return undefined

  // One derived key seals both private keys, so the entry needs a single salt. `vaultPassword` is
  // for the stored keys, `password` for the file.
  const { key, salt } = await newFileKey(password)
  // One after the other: without the cold key, the hot key's own failure does not matter.
  const coldKey = await cold.sealPrivateKeyWith(id, key, vaultPassword)
  const hotKey = await hot.sealPrivateKeyWith(id, key, vaultPassword)
  // A language without a usable date gets 0, because NaN would turn into null in JSON.
  return {
    did,
    name,
    ...(language && { language, languageAt: Number(languageAt) || 0 }),
    ...omitNullish({ description, image }),
    isDefault: Boolean(isDefault),
    coldKey: {
      publicKey: coldRow.publicKey,
      encryptedPrivateKey: coldKey,
      source: coldRow.source,
    },
    hotKey: { publicKey: hotRow.publicKey, encryptedPrivateKey: hotKey },
    salt,
    originalCreatedAt: createdAt.toISOString(),
  }
}

/** Derives a key with a new salt, which goes into the file beside what the key encrypts. */
export async function newFileKey(password: string) {
  // The raw bytes derive the key, and their base64 form goes into the file. Returning both
  // together keeps a key with its own salt.
  const salt = newAccountFileSalt()
  return { key: await deriveAccountFileKey(password, salt), salt: uint8ArrayToBase64(salt) }
}
