import { expect, it, vi } from 'vitest'
import { groupOf, untilJoined } from '@test/support/chat/group'
import { invite } from '@test/support/chat/joining'
import { testRelay } from '@test/support/relay/relay-client'
import { parseInviteToken } from '@/protocol/contact/invites'
import { noteOpenedLink } from './introduction'

it.each([
  { when: 'as he joins', isSeatedLate: true },
  { when: 'before he joins', isSeatedLate: false },
])(
  'comes back by a new link if a join from before a removal is applied $when',
  async ({ isSeatedLate }) => {
    const relay = await testRelay()
    const { chat, all } = await groupOf(relay, ['anna', 'boris'], {
      encryptionMode: 'basic',
      inviteMode: 'open',
    })
    const [anna, boris] = all
    relay.client('boris').cut({ outMs: Infinity })
    await anna.service.removeParticipant(chat, boris.did)
    const { inviteToken, inviterDid, keys } = await invite(anna.service, anna.avatar, chat)
    await boris.service.keys.chatKeys.importDualKeys(chat, keys!.metaKey, keys!.contentKey)
    const linkMadeAt = parseInviteToken(inviteToken)!.ts
    await boris.db.chats.update(chat, { inviteToken, inviterDid, linkMadeAt })
    noteOpenedLink(boris.service, chat)
    // He has no seat yet when he opens the link.
    if (isSeatedLate) vi.spyOn(boris.db, 'getJoinedIntroduction').mockResolvedValueOnce(undefined)
    await boris.service.ensureIntroduced(boris.avatar, chat)

    relay.client('boris').cut()
    await untilJoined(chat, [anna, boris])
    expect(await anna.members(chat)).toHaveLength(2)
  },
)
