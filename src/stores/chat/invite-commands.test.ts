import { expect, it, vi } from 'vitest'
import { resetKeySharingAsker, setKeySharingAsker } from '@/keys/epochs/sharing-consent'
import type { ContractClient } from '@/client/contract/types'
import { setKeySharingPolicy } from '@/keys/epochs/key-sharing'
import { createInvite } from './invite-commands'
import { chatStorePorts } from './ports'

it('does not create an invite when the user declines to share the chat key', async () => {
  const command = vi.fn(async () => ({ ok: true, value: { url: 'link' } }))
  chatStorePorts.fill({ contract: { command } as unknown as ContractClient })
  setKeySharingPolicy(() => true)
  const person = vi.fn(async () => false)
  setKeySharingAsker(person)
  expect(await createInvite({ chat: 'tea' })).toMatchObject({ ok: false, code: 'denied' })
  expect(command).not.toHaveBeenCalled()

  person.mockResolvedValue(true)
  expect(await createInvite({ chat: 'tea' })).toMatchObject({ ok: true })
  expect(command).toHaveBeenCalledWith('invite.create', { chat: 'tea', confirmed: true })
  expect(person).toHaveBeenCalledTimes(2)
  resetKeySharingAsker()
})
