import { keySharingConfirmed } from '@/keys/epochs/sharing-consent'
import type {
  CommandAnswer,
  CommandOptions,
  CommandParams,
  CommandValues,
} from '@/client/contract/types'
import { chatContract } from './chat-contract'

type Ask<Name extends 'chat.create' | 'invite.create' | 'invite.describe' | 'chat.join'> = (
  params: CommandParams[Name],
  options?: CommandOptions,
) => Promise<CommandAnswer<CommandValues[Name]>>

export const createChat: Ask<'chat.create'> = (...order) =>
  chatContract().command('chat.create', ...order)
export const describeInvite: Ask<'invite.describe'> = (...order) =>
  chatContract().command('invite.describe', ...order)
export const joinByInvite: Ask<'chat.join'> = (...order) =>
  chatContract().command('chat.join', ...order)

/**
 * Creates an invite, first asking for confirmation if the user wants that before a chat key is
 * shared.
 */
export const createInvite: Ask<'invite.create'> = async (params, ...options) => {
  const confirmed = params.confirmed ?? (await keySharingConfirmed('invite', params.chat))
  if (!confirmed) return { ok: false, code: 'denied', message: 'Выдача ключа чата не подтверждена' }
  return chatContract().command('invite.create', { ...params, confirmed }, ...options)
}
