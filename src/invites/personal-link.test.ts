import { expect, it, vi } from 'vitest'
import { ChatClient } from '@test/support/chat/chat-client'
import { chatWithHostile, HostileMember, inject } from '@test/support/chat/hostile'
import { until } from '@test/support/until'
import { resolveColdPublicKey } from '@/keys/identity/resolve-cold-public-key'
import { buildJoinEnvelope } from '@/protocol/events/builders'
import { InviteService } from './invite-service'
import { readLink } from './link'

it('a personal link admits its recipient, and nobody else who sees it', async () => {
  vi.stubGlobal('location', new URL('https://kiv.example'))
  const { relay, chat, anna, boris } = await chatWithHostile()
  const named = (name: string) => ChatClient.named(name, relay)
  const [clara, eve] = await Promise.all([named('clara'), named('eve')])
  // Anna knows Clara's keys from another chat.
  await anna.admit(clara, await anna.create())
  await until(() => resolveColdPublicKey(anna.db, clara.did))
  const { url } = await new InviteService(anna.service).issuePersonalInvite(chat, clara.did)

  // The link shows Eve the metadata key, which is all that a join event needs.
  const link = readLink(url)
  if (!('invite' in link)) throw new Error('The link carries no invite')
  const { personalFor: _, chatKey: __, inviteToken, ...seen } = link.invite
  await new InviteService(eve.service).joinChatWithInvite(seen, eve.avatar)
  const { coldKeys, hotKeys } = eve.service.keys
  const hotKey = (await hotKeys.publicKey(eve.avatar.id))!
  const didProof = await coldKeys.proveOwnership(eve.avatar.id, eve.did, hotKey)
  const claims = { didProof, inviteToken: inviteToken! }
  const join = buildJoinEnvelope(eve.did, hotKey, undefined, claims)
  await inject(anna, await new HostileMember(eve, chat).seal(join))
  expect((await anna.members(chat)).map(({ did }) => did)).not.toContain(eve.did)

  const invites = new InviteService(clara.service)
  await invites.joinChatWithInvite(await invites.parseInviteLink(url), clara.avatar)
  clara.service.subscribeAndSyncChats([chat])
  await clara.service.ensureIntroduced(clara.avatar, chat)
  await until(async () =>
    expect((await boris.members(chat)).map(({ name }) => name)).toContain('clara'),
  )
})
