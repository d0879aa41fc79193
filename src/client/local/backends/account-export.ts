/*
 * Turns the export command into a call of exportAccount, giving it the database, two local signers
 * and a callback that creates invite links. The contract's did is first mapped to a row id, and a
 * wrong cold key password becomes a refusal code.
 */
import type { ChatService } from '@/chat/chat-service'
import { generateInviteLink } from '@/invites/issue-invite'
import { createLocalColdKeySigner } from '@/keys/identity/local-cold-key'
import { createLocalHotKeySigner } from '@/keys/identity/local-hot-key'
import { WrongColdKeyPasswordError } from '@/keys/sealed/sealing'
import type { CommandParams, ExportedAccount } from '../../contract/types'
import { CommandError } from '../refusals'

/** Implements the command that writes the account file. */
export const accountExport = (chats: ChatService) => ({
  async exportAccount({
    password,
    vaultPassword,
    avatar: did,
  }: CommandParams['account.export']): Promise<ExportedAccount> {
    const { db, keys } = chats
    // A did without a row is passed on unchanged, and a missing one stays undefined.
    const avatarId = did && ((await db.avatars.where({ did }).first())?.id ?? did)
    const { exportAccount } = await import('@/account/file/export-account')
    try {
      const { file, missing } = await exportAccount(
        {
          db,
          cold: createLocalColdKeySigner(db, keys.keyStore),
          hot: createLocalHotKeySigner(db, keys.keyStore),
          async inviteOwnDevice(chatId) {
            return (await generateInviteLink(chats, chatId, { purpose: 'own-copy' })).url
          },
        },
        { password, vaultPassword, avatarId },
      )
      // With nothing missing, the length 0 is spread, which adds no `missing` field.
      return { file, ...(missing.length && { missing }) }
    } catch (error) {
      // Other errors are rethrown as the same object.
      throw error instanceof WrongColdKeyPasswordError
        ? new CommandError('bad-password', error.message)
        : error
    }
  },
})
