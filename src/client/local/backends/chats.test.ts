import { beforeEach, expect, it, vi } from 'vitest'
import { ChatClient } from '@test/support/chat/chat-client'
import { testRelay } from '@test/support/relay/relay-client'
import { until } from '@test/support/until'
import { LocalClient } from '../local-client'
import { chatCommands } from './chats'

beforeEach(() => {
  vi.stubGlobal('location', new URL('https://kiv.example'))
  return () => void vi.unstubAllGlobals()
})

const contractOf = ({ service }: ChatClient) => new LocalClient({ commands: chatCommands(service) })

it('joins by invite link, with and without a password, on a relay the guest does not know yet', async () => {
  const relay = await testRelay()
  const anna = await ChatClient.named('anna', relay)
  const boris = await ChatClient.named('boris')
  const [annas, borises] = [contractOf(anna), contractOf(boris)]
  const created = await annas.command('chat.create', {
    name: 'Чай 100%',
    poolSlug: 'dev',
    creatorAvatarId: anna.avatar.id,
    encryptionMode: 'basic',
    inviteMode: 'open',
  })
  const chat = created.ok ? created.value.chatId : ''

  for (const password of ['', 'tea']) {
    const sealing = password && { password }
    const invited = await annas.command('invite.create', { chat, confirmed: true, ...sealing })
    const link = invited.ok ? invited.value.url : ''
    if (password) {
      const sealed = { personal: false, needsPassword: true, carriesKeys: false }
      expect(await borises.command('invite.describe', { link })).toMatchObject({ value: sealed })
      expect(await borises.command('invite.describe', { link, password: 'x' })).toMatchObject({
        code: 'internal',
        message: 'Invalid password',
      })
    }
    const described = { chatName: 'Чай 100%', inviterDid: anna.did, carriesKeys: true }
    expect(await borises.command('invite.describe', { link, ...sealing })).toMatchObject({
      value: described,
    })
    const joining = { link, avatarId: boris.avatar.id, ...sealing }
    expect(await borises.command('chat.join', joining)).toMatchObject({ value: { chatId: chat } })
  }

  const { id, name, did } = boris.avatar
  await boris.service.opening.openChat(chat, id, name, did)
  await boris.service.ensureIntroduced(boris.avatar, chat)
  await until(async () => {
    expect(await anna.members(chat)).toHaveLength(2)
    expect(await boris.members(chat)).toEqual(await anna.members(chat))
  })
})

it('refuses a personal invite without a known key instead of creating an open link', async () => {
  const anna = await ChatClient.named('anna')
  const chat = await anna.create({ encryptionMode: 'basic', inviteMode: 'open' })
  for (const personalFor of ['did:kiv:boris', '']) {
    const params = { chat, personalFor, confirmed: true }
    expect(await contractOf(anna).command('invite.create', params)).toMatchObject({ ok: false })
  }
  expect(await anna.db.invites.count()).toBe(0)
  expect(await anna.members(chat)).toHaveLength(1)
})
