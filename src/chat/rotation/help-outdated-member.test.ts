import { expect, it, vi } from 'vitest'
import { ChatClient } from '@test/support/chat/chat-client'
import { chatWithHostile, HostileMember, inject, loggedEnvelope } from '@test/support/chat/hostile'
import { useVirtualTime } from '@test/support/virtual-time'
import { until } from '@test/support/until'
import { sleep } from '@/base/sleep'
import { InviteService } from '@/invites/invite-service'
import { storedEventOf } from '../membership/membership-storage'
import { helpOutdatedMember } from './help-outdated-member'

it('helps a guest whose link is older than the key, and who requested history before he joined', async () => {
  vi.stubGlobal('location', new URL('https://kiv.example'))
  useVirtualTime()
  const { relay, chat, anna, boris, mallory } = await chatWithHostile()
  const vera = mallory.client
  const { url } = await new InviteService(anna.service).generateInviteLink(chat)
  await anna.service.removeParticipant(chat, boris.did)
  await sleep(5000)
  // Only Vera can help, and only with what reaches her here.
  for (const name of ['anna', 'clara']) relay.client(name).cut({ outMs: Infinity })

  const clara = await ChatClient.named('clara')
  const invites = new InviteService(clara.service)
  await invites.joinChatWithInvite(await invites.parseInviteLink(url), clara.avatar)
  await clara.service.ensureIntroduced(clara.avatar, chat)
  const [join] = await clara.db.eventsOfTypes(chat, ['J'])
  const request = { T: 'CRQ', S: clara.did, D: 'phone', since: 0 }
  const sent = vi.spyOn(vera.service.wsAdapter, 'sendTransportEnvelopeNoAck')
  const sealed = await new HostileMember(clara, chat).seal(request)
  const { chatKeys } = vera.service.keys
  const signed = (await storedEventOf(chat, JSON.stringify(sealed), chatKeys))!
  const helping = helpOutdatedMember(vera.service, sealed, signed)
  await sleep(5000)
  await inject(vera, await loggedEnvelope(clara, join!.id))

  const [genesis] = await anna.db.eventsOfTypes(chat, ['G'])
  await helping
  await until(() => expect(sent.mock.calls.map(([{ id }]) => id)).toContain(genesis!.id))
})
