import type { PresenceEntry } from '@/client/contract/types'

export interface PresenceSummary {
  /** The part of the text key after "chat.presence.". */
  kind: 'in_chat' | 'connected' | 'n_of_m_heard'
  heard: number
  total: number
  /**
   * 'here' if another member has this chat open, 'away' if others are only connected, and undefined if
   * nobody else is connected.
   */
  closest: 'here' | 'away' | undefined
}

/** Summarises who is connected, for the chat header. Undefined if there is nothing to say. */
export function presenceSummary(
  members: readonly { avatarDid: string; presence: PresenceEntry['state'] }[],
  myDid: string | null,
  { isDirect, peer }: { isDirect: boolean; peer?: string | undefined },
): PresenceSummary | undefined {
  const heard = members.filter(({ presence }) => presence !== 'unknown')
  // A history bot may have a seat in a direct chat too.
  const isOther = (did: string) => did !== myDid && (!isDirect || !peer || did === peer)
  const others = heard.filter(({ avatarDid }) => isOther(avatarDid))
  const closest = (['here', 'away'] as const).find((state) =>
    others.some(({ presence }) => presence === state),
  )
  const counts = { heard: heard.length, total: members.length, closest }
  if (!isDirect) return members.length ? { kind: 'n_of_m_heard', ...counts } : undefined
  return closest && { kind: closest === 'here' ? 'in_chat' : 'connected', ...counts }
}
