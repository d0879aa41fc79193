import { afterEach, expect, it } from 'vitest'
import { chatState } from '@/chat/chat-state'
import type { ChatRow } from '@/client/contract/types'
import type { OpenChat } from '@/stores/chat'
import { composerDisabledReason } from './disabled-reason'

const { membershipCache } = chatState()
afterEach(() => void membershipCache.delete('tea'))

const leftAt = new Date(1)
const inDays = (days: number) => new Date(Date.now() + days * 86_400_000 + 60_000)
const hinted = (form: string, encryption: string) =>
  ({ assemblyMissing: 'genesis', classHint: { form, encryption, invite: 'open' } }) as object

it.each<[object, object, string, string | undefined]>([
  [{}, {}, 'ok', undefined],
  [{}, { leftAt }, 'pool-missing', 'chat.input.disabled_left'],
  [{}, { leftAt, purgeAt: inDays(0) }, 'ok', 'chat.input.disabled_left_today'],
  [{}, { leftAt, purgeAt: inDays(3) }, 'ok', 'chat.input.disabled_left_days 3'],
  [{ formKnown: false }, {}, 'ok', 'chat.input.disabled_assembling'],
  [{}, hinted('group', 'enhanced'), 'ok', 'chat.input.disabled_assembling'],
  [{}, hinted('channel', 'basic'), 'ok', 'chat_view.channel_viewer'],
  [{}, hinted('group', 'basic'), 'pool-missing', undefined],
  [{}, {}, 'pool-missing', 'chat.input.disabled_pool_missing'],
  [{ type: 'channel' }, {}, 'ok', 'chat_view.channel_viewer'],
])(
  'returns why the composer is disabled for chat %o, row %o, route %s',
  (open, listed, routeState, reason) => {
    const chat = { id: 'tea', type: 'group', formKnown: true, ...open } as OpenChat
    const row = { id: 'tea', ...listed } as ChatRow
    const t = (key: string, _?: object, plural?: number) => [key, plural].filter(Boolean).join(' ')
    expect(composerDisabledReason({ chat, row, routeState, myDid: 'did:anna' }, t)).toBe(reason)
  },
)

it('enables the composer in a channel only for the creator and admins', () => {
  const chat = { id: 'tea', type: 'channel', formKnown: true } as OpenChat
  const roster = membershipCache.getOrCreate('tea')
  const member = (did: string, role: string) =>
    roster.addMember({ did, joinedAt: leftAt, roles: [role], isCreator: role === 'creator' })
  member('did:anna', 'creator')
  member('did:boris', 'admin')
  member('did:clara', 'member')
  const reasons = ['did:anna', 'did:boris', 'did:clara', undefined].map((myDid) =>
    composerDisabledReason({ chat, row: undefined, routeState: 'ok', myDid }, (key) => key),
  )
  const viewer = 'chat_view.channel_viewer'
  expect(reasons).toEqual([undefined, undefined, viewer, viewer])
})
