/*
 * A chat's membership periods must reach a watcher of the local client even when no join or leave
 * follows the chat's creation.
 */
import { expect, it } from 'vitest'
import { ChatClient } from '../../../test/chat-client'
import { contractDeps } from '../../../test/contract'
import { until } from '../../../test/until'
import type { PeriodEntry } from '../../client/contract/types'
import { LocalClient } from '../../client/local/client'

it('tells who was a member once that is worked out, though nobody comes or goes', async () => {
  const anna = await ChatClient.named('anna')
  const chat = await anna.create()
  const contract = new LocalClient(contractDeps(anna.service, () => anna.avatar))
  let periods: readonly PeriodEntry[] = []
  contract.watch('periods', { chat }, (value) => (periods = value.periods))
  // The periods arrive through the callback at some later time, so the check is repeated until the
  // creator's entry is there.
  await until(() => expect(periods).toMatchObject([{ did: anna.did, isCreator: true }]))
})
