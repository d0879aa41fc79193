import type { PresenceEntry } from '@/client/contract/types'

export interface PresenceSummary {
  /** The part of the text key after "chat.presence.". */
  kind: 'in_chat' | 'connected' | 'n_of_m_heard'
  heard: number
  total: number
  /** Whether anybody but the user is connected. */
  isOnline: boolean
}

/** Summarises who is connected, for the chat header. Undefined if there is nothing to say. */
export function presenceSummary(
  members: readonly { avatarDid: string; presence: PresenceEntry['state'] }[],
  myDid: string | null,
  { isDirect, peer }: { isDirect: boolean; peer?: string | undefined },
): PresenceSummary | undefined {
  const heard = members.filter(({ presence }) => presence !== 'unknown')
  const others = heard.filter(({ avatarDid }) => avatarDid !== myDid)
  const counts = { heard: heard.length, total: members.length }
  if (!isDirect)
    return members.length
      ? { kind: 'n_of_m_heard', ...counts, isOnline: others.length > 0 }
      : undefined
  // A history bot may have a seat in a direct chat too.
  const other = others.find(({ avatarDid }) => !peer || avatarDid === peer)
  return (
    other && {
      kind: other.presence === 'here' ? 'in_chat' : 'connected',
      ...counts,
      isOnline: true,
    }
  )
}
