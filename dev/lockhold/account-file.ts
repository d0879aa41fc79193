/*
 * Converts between an account file and the contents of a vault. `vaultOf` opens a file and keeps
 * only the members that the vault stores; `accountFileOf` seals them again under a key made from
 * the password. Neither reads or writes storage, which is left to the caller.
 */
import { omitNullish } from '@/base/values'
import { newFileKey } from '@/account/file/identity-entries'
import { openAccountFile } from '@/account/file/open-account-file'
import { encryptForAccountFile, packAccountFile } from '@/keys/account-file/account-file-format'
import { merge, type Vault } from './vault'

type Contents = Required<Pick<Vault, 'identity' | 'pools' | 'chats'>>

/** Returns what the extension keeps of an account file. */
export async function vaultOf(text: string, password: string): Promise<Contents> {
  const { avatars, pools, vaultPool, chats } = await openAccountFile(text, password)
  // One identity is kept: the default avatar or, if none is marked, the first.
  const { did, name, image, coldKey, hotKey } =
    avatars.find(({ isDefault }) => isDefault) ?? avatars[0]!
  if (!coldKey.privateKey) throw new Error('The file does not hold the cold key')
  // `vaultPool` is merged last, so it replaces a pool with the same id.
  return {
    identity: { did, name, ...omitNullish({ image }), coldKey, hotKey },
    pools: merge(pools, vaultPool ? [vaultPool] : [], ({ id }) => id).map((opened) => {
      const { createdAt: _, ...pool } = opened
      return pool
    }),
    chats: chats.map(({ chatId, chatName, metaKey, contentKey, ...chat }) => {
      const { chatType, encryptionMode, isSystem } = chat
      const details = omitNullish({ chatType, encryptionMode, isSystem })
      return { chatId, chatName, metaKey, contentKey, ...details }
    }),
  }
}

export async function accountFileOf(
  { identity, pools, chats }: Vault,
  password: string,
): Promise<string> {
  if (!identity) throw new Error('There is no identity to export')
  // One key seals all entries, so the same salt stands beside each of them.
  const { key, salt } = await newFileKey(password)
  // Strings are sealed as they are, since JSON would put quotes around a private key.
  const seal = (value: unknown) =>
    encryptForAccountFile(typeof value === 'string' ? value : JSON.stringify(value), key)
  // Takes the key pairs out of `profile`, which is written to the file unsealed.
  const { coldKey, hotKey, ...profile } = identity
  const now = new Date().toISOString()
  return packAccountFile({
    v: 2,
    exportedAt: now,
    avatars: [
      {
        ...profile,
        isDefault: true,
        coldKey: {
          publicKey: coldKey.publicKey,
          encryptedPrivateKey: await seal(coldKey.privateKey),
          source: 'local',
        },
        hotKey: {
          publicKey: hotKey.publicKey,
          encryptedPrivateKey: await seal(hotKey.privateKey),
        },
        salt,
        originalCreatedAt: now,
      },
    ],
    buddies: [],
    chatKeys: { entries: await seal(chats), salt },
    pools: { entries: await seal(pools), salt },
  })
}
