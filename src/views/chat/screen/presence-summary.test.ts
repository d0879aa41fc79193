/*
 * Checks the summary for a chat of three in which the user is always 'here', so heard is at least
 * 1 and total is always 3.
 */
import { expect, it } from 'vitest'
import type { PresenceEntry } from '@/client/contract/types'
import { presenceSummary } from './presence-summary'

// In a direct chat the bot never decides closest: with the bot 'away' and the peer unknown there
// is no summary. It still counts in the numbers, so 'here' and 'away' give heard 3 but only
// 'connected'.
it.each<[boolean, PresenceEntry['state'], PresenceEntry['state'], object | undefined]>([
  [false, 'unknown', 'unknown', { kind: 'n_of_m_heard', heard: 1, total: 3, closest: undefined }],
  [false, 'unknown', 'away', { kind: 'n_of_m_heard', heard: 2, total: 3, closest: 'away' }],
  [true, 'away', 'unknown', undefined],
  [true, 'here', 'away', { kind: 'connected', heard: 3, total: 3, closest: 'away' }],
  [true, 'unknown', 'here', { kind: 'in_chat', heard: 2, total: 3, closest: 'here' }],
])(
  'summarises presence (direct: %s) with the bot %s and the peer %s',
  (isDirect, bot, peer, summary) => {
    const members = [
      { avatarDid: 'me', presence: 'here' as const },
      { avatarDid: 'bot', presence: bot },
      { avatarDid: 'peer', presence: peer },
    ]
    expect(presenceSummary(members, 'me', { isDirect, peer: 'peer' })).toEqual(summary)
  },
)
