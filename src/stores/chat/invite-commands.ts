import { keySharingConfirmed } from '@/keys/epochs/sharing-consent'
import type {
  CommandAnswer,
  CommandOptions,
  CommandParams,
  CommandValues,
} from '@/client/contract/types'
import { nodeFacade } from '@/client/node/current-node'
import { sleep } from '@/base/sleep'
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

/** How long a local node may take to learn of a contact that the page has just saved. */
const CONTACT_ARRIVES_MS = 5000
const RETRY_PAUSE_MS = 300

/**
 * Creates an invite after the user has agreed to share the chat's key. A local node refuses a personal invite until it
 * has that person's key, which may still be on its way with the contact.
 */
export const createConfirmedInvite: Ask<'invite.create'> = async (params, ...options) => {
  const order = { ...params, confirmed: true }
  const deadline = Date.now() + CONTACT_ARRIVES_MS
  for (;;) {
    const answer = await chatContract().command('invite.create', order, ...options)
    const mayLackKey =
      nodeFacade() && params.personalFor && !answer.ok && answer.code === 'internal'
    if (!mayLackKey || Date.now() > deadline) return answer
    await sleep(RETRY_PAUSE_MS)
  }
}

/**
 * Creates an invite, first asking for confirmation if the user wants that before a chat key is
 * shared.
 */
export const createInvite: Ask<'invite.create'> = async (params, ...options) => {
  const confirmed = params.confirmed ?? (await keySharingConfirmed('invite', params.chat))
  if (!confirmed) return { ok: false, code: 'denied', message: 'Выдача ключа чата не подтверждена' }
  return createConfirmedInvite(params, ...options)
}
