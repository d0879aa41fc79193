/*
 * Forwards chat creation, invites and joining to the chat contract, which is fetched anew on each
 * call. Answers, refusals included, go back to the caller unchanged.
 */
import type { CommandAnswer, CommandParams, CommandValues } from '../../client/contract/types'
import { chatContract } from './contract'

/**
 * Binds params and answer to the same command name.
 */
type Ask<Name extends 'chat.create' | 'invite.create' | 'invite.describe' | 'chat.join'> = (
  params: CommandParams[Name],
) => Promise<CommandAnswer<CommandValues[Name]>>

export const createChat: Ask<'chat.create'> = (params) =>
  chatContract().command('chat.create', params)
export const createInvite: Ask<'invite.create'> = (params) =>
  chatContract().command('invite.create', params)
export const describeInvite: Ask<'invite.describe'> = (params) =>
  chatContract().command('invite.describe', params)
export const joinByInvite: Ask<'chat.join'> = (params) =>
  chatContract().command('chat.join', params)
