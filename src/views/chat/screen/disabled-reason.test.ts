/*
 * Checks which message key the composer shows when it is disabled, for a chat, its list row and
 * the route state. The translator passed in returns its key unchanged, so the assertions don't
 * depend on a language. The table covers groups, direct chats and channels; the last test covers
 * somebody who may not post in a group.
 */
import { expect, it } from 'vitest'
import type { ChatRow } from '@/client/contract/types'
import type { OpenChat } from '@/stores/chat'
import { composerDisabledReason } from './disabled-reason'

/**
 * A row that still lacks its genesis, so the hint decides alone. A basic group gives undefined
 * even under 'pool-missing', because that branch returns before the route state is looked at.
 */
const hinted = (form: string, encryption: string) =>
  ({ assemblyMissing: 'genesis', classHint: { form, encryption, invite: 'open' } }) as object

it.each<[object, object, string, string | undefined]>([
  [{}, {}, 'ok', undefined],
  [{ formKnown: false }, {}, 'ok', 'chat.input.disabled_assembling'],
  [{}, hinted('group', 'enhanced'), 'ok', 'chat.input.disabled_assembling'],
  [{}, hinted('channel', 'basic'), 'ok', 'chat_view.channel_viewer'],
  [{}, hinted('group', 'basic'), 'pool-missing', undefined],
  [{}, {}, 'pool-missing', 'chat.input.disabled_pool_missing'],
  [{ type: 'channel' }, {}, 'ok', 'chat_view.channel_viewer'],
  [{ type: 'direct' }, { type: 'direct', peer: 'did:kiv:boris' }, 'ok', undefined],
  [{ type: 'direct' }, { type: 'direct' }, 'ok', 'chat.dm.foreign_chat'],
])(
  'returns why the composer is disabled for chat %o, row %o, route %s',
  (open, listed, routeState, reason) => {
    const chat = { id: 'tea', type: 'group', formKnown: true, ...open } as OpenChat
    const row = { id: 'tea', ...listed } as ChatRow
    // In the hinted channel case the chat itself still has type 'group', so this is true and the
    // reason comes from the hint.
    const mayPost = chat.type !== 'channel'
    expect(composerDisabledReason({ chat, row, routeState, mayPost }, (key) => key)).toBe(reason)
  },
)

it('says that somebody waits to be let in, instead of that the chat is loading', () => {
  const chat = { id: 'tea', type: 'group', formKnown: false } as OpenChat
  const row = { id: 'tea', ...hinted('group', 'basic') } as ChatRow
  // The genesis is missing too, but the check of mayPost comes first and hides the loading
  // message.
  const facts = { chat, row, routeState: 'ok', mayPost: false }
  expect(composerDisabledReason(facts, (key) => key)).toBe('chat.input.disabled_outside')
  // Another device has changed the user's key. Only that device can help this one, and no member.
  const outdated = { ...facts, awaitsOtherDevice: true }
  expect(composerDisabledReason(outdated, (key) => key)).toBe('refusal.hot_key_pending')
})
