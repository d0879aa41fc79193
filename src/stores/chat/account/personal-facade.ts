/*
 * Passes the profile and collection views of the contract on to listeners, and turns writes into
 * commands. Whether the account can be written to, what was removed and whether it has caught up
 * is asked of the account storage instead.
 */
import type { AccountStorage } from '@/chat/devices/account-storage'
import type { ContractClient } from '@/client/contract/types'
import type { PersonalFacade } from '@/collections/personal/hooks'
import { watchView } from '../watch-view'

/** Adapts the client contract to what `PersonalState` asks of it. */
export const personalFacade = (
  contract: ContractClient,
  account: Pick<AccountStorage, 'canWrite' | 'isCaughtUp' | 'removals' | 'onRemovals'>,
): PersonalFacade => ({
  watchProfile: (listener) =>
    watchView(contract, 'profile', {}, ({ self, storageChat: chat, syncEnabled }) =>
      listener({
        target: self && chat ? { chat, owner: self.id } : undefined,
        syncing: syncEnabled,
        isCaughtUp: account.isCaughtUp(),
      }),
    ),
  watchCollection: (target, name, listener) =>
    watchView(contract, 'collection', { ...target, name }, ({ values }) => listener(values)),
  canWrite: (target) => account.canWrite(target),
  removals: (target, name) => account.removals({ ...target, name }),
  watchRemovals: (target, name, listener) => account.onRemovals({ ...target, name }, listener),
  async write(target, { body, origin, ...record }) {
    // Without a body, the command carries neither pointer nor state. The origin is kept out of the
    // parameters because it travels as an option.
    const params = { ...target, ...record, ...(body && { pointer: body.t, state: body.s }) }
    // A refusal arrives as an answer, so it has to be thrown for the caller to notice it.
    const answer = await contract.command('collection.write', params, { origin })
    if (!answer.ok) throw new Error(`${answer.code}: ${answer.message}`)
  },
})
