import { keySharingConfirmed } from '@/keys/epochs/sharing-consent'
import type { CommandAnswer, CommandParams, CommandValues } from '@/client/contract/types'
import { chatContract } from './chat-contract'

type Ask<Name extends 'chat.create' | 'invite.create' | 'invite.describe' | 'chat.join'> = (
  params: CommandParams[Name],
) => Promise<CommandAnswer<CommandValues[Name]>>

export const createChat: Ask<'chat.create'> = (params) =>
  chatContract().command('chat.create', params)
export const describeInvite: Ask<'invite.describe'> = (params) =>
  chatContract().command('invite.describe', params)
export const joinByInvite: Ask<'chat.join'> = (params) =>
  chatContract().command('chat.join', params)

/**
 * Creates an invite, first asking for confirmation if the user wants that before a chat key is
 * shared.
 */
export const createInvite: Ask<'invite.create'> = async (params) => {
  const confirmed = params.confirmed ?? (await keySharingConfirmed('invite', params.chat))
  if (!confirmed) return { ok: false, code: 'denied', message: 'Выдача ключа чата не подтверждена' }
  return chatContract().command('invite.create', { ...params, confirmed })
}
