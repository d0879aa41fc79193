import { keySharingConfirmed } from '@/keys/epochs/sharing-consent'
import { watchUntil } from '@/client/contract/once'
import type {
  ChatRow,
  CommandAnswer,
  CommandOptions,
  CommandParams,
  CommandValues,
} from '@/client/contract/types'
import { nodeFacade } from '@/client/node/current-node'
import { sleep } from '@/base/sleep'
import { randomSlug } from '@/protocol/events/random-slug'
import { chatContract } from './chat-contract'
import { answerUnlessLost, LATE_WORK_MS } from './node-command'

type Ask<Name extends 'chat.create' | 'invite.create' | 'invite.describe' | 'chat.join'> = (
  params: CommandParams[Name],
  options?: CommandOptions,
) => Promise<CommandAnswer<CommandValues[Name]>>

export const describeInvite: Ask<'invite.describe'> = (...order) =>
  chatContract().command('invite.describe', ...order)
export const joinByInvite: Ask<'chat.join'> = (...order) =>
  chatContract().command('chat.join', ...order)

/**
 * Creates a chat. If a local node restarts before its answer, looks whether the chat is there, and otherwise creates it
 * again. `listed` holds the user's chats so far: one of them may have the same slug.
 */
export async function createChat(
  order: CommandParams['chat.create'],
  options?: CommandOptions,
  listed: readonly Pick<ChatRow, 'id'>[] = [],
): Promise<CommandAnswer<CommandValues['chat.create']>> {
  const node = nodeFacade()
  if (!node) return chatContract().command('chat.create', order, options)
  const answer = await answerUnlessLost(node, 'chat.create', order, options)
  if (answer) return answer
  const isIt = ({ id }: ChatRow) =>
    id.startsWith(`${order.poolSlug}:${order.slug}:`) && !listed.some((chat) => chat.id === id)
  const chats = await watchUntil(node, 'chats', {}, (rows) => rows.some(isIt), LATE_WORK_MS)
  const chatId = chats?.find(isIt)?.id
  return chatId ? { ok: true, value: { chatId } } : createChat(order, options, listed)
}

export const createDirectChat = (
  order: Pick<CommandParams['chat.create'], 'name' | 'poolSlug' | 'creatorAvatarId' | 'targetDid'>,
  options?: CommandOptions,
): Promise<CommandAnswer<CommandValues['chat.create']>> =>
  createChat({ ...order, type: 'direct', slug: randomSlug(), encryptionMode: 'enhanced' }, options)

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
