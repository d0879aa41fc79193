/*
 * Follows one invite request through a held node while the person first declines and then agrees
 * to share the chat key. Declining must give a `denied` answer before any command reaches the
 * node.
 */
import { expect, it, vi } from 'vitest'
import { resetKeySharingAsker, setKeySharingAsker } from '@/chat/rotation/sharing'
import type { NodeClient } from '@/client/contract/types'
import { holdNode } from '@/client/node/current'
import { setKeySharingPolicy } from '@/keys/epochs/key-sharing'
import { createInvite } from './joining'

it('asks for no link when the person does not want to hand out the key', async () => {
  const command = vi.fn(async () => ({ ok: true, value: { url: 'link' } }))
  holdNode({ command } as unknown as NodeClient, null)
  setKeySharingPolicy(() => true)
  const person = vi.fn(async () => false)
  setKeySharingAsker(person)
  expect(await createInvite({ chat: 'tea' })).toMatchObject({ ok: false, code: 'denied' })
  expect(command).not.toHaveBeenCalled()

  person.mockResolvedValue(true)
  expect(await createInvite({ chat: 'tea' })).toMatchObject({ ok: true })
  // The caller passes no `confirmed`, so its presence here shows that the person's consent travels
  // with the command.
  expect(command).toHaveBeenCalledWith('invite.create', { chat: 'tea', confirmed: true })
  expect(person).toHaveBeenCalledTimes(2)
  resetKeySharingAsker()
  holdNode(null, null)
})
