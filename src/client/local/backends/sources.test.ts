import { expect, it, vi } from 'vitest'
import { ChatClient } from '@test/support/chat/chat-client'
import { contractDeps } from '@test/support/chat/contract'
import { until } from '@test/support/until'
import type { PeriodEntry } from '../../contract/types'
import { LocalClient } from '../local-client'
import type { AvatarRow } from '@/storage/schema'
import { engineSources } from './sources'

it('delivers membership periods once they are computed, even without a membership change', async () => {
  const anna = await ChatClient.named('anna')
  const chat = await anna.create()
  const contract = new LocalClient(contractDeps(anna.service, () => anna.avatar))
  let periods: readonly PeriodEntry[] = []
  contract.watch('periods', { chat }, (value) => (periods = value.periods))
  await until(() => expect(periods).toMatchObject([{ did: anna.did, isCreator: true }]))
})

it('signals an identity change when the user switches, but not when they are renamed', async () => {
  const anna = await ChatClient.named('anna')
  let reader: AvatarRow | null = null
  let emitChange = () => {}
  const { chats } = engineSources(anna.service, {
    current: () => reader,
    onChanged(listener) {
      emitChange = listener
      return () => {}
    },
  })
  const changed = vi.fn()
  chats?.onIdentityChanged?.(changed)
  const become = (next: AvatarRow | null) => {
    reader = next
    emitChange()
    return changed.mock.calls.length
  }
  expect(become(anna.avatar)).toBe(1)
  expect(become({ ...anna.avatar, name: 'Anna K.' })).toBe(1)
  expect(become(null)).toBe(2)
})
