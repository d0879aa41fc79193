import { getStorageBridge, type StorageBridge } from '@/platform/storage'
import type { RetentionRule } from '@/storage/schema'

export const CHAT_CLASS_UNKNOWN = 0
export const CHAT_CLASS_GROUP = 1
export const CHAT_CLASS_DIRECT = 2

/** How hard it would be to get a chat's files back. */
export type ChatClass =
  | typeof CHAT_CLASS_UNKNOWN
  | typeof CHAT_CLASS_GROUP
  | typeof CHAT_CLASS_DIRECT

/** A stored piece of a file. Times are milliseconds. */
export interface ChunkFact {
  hash: string
  /** Bytes. */
  size: number
  storedAt: number
  usedAt: number
}

export interface ChunkInChats extends ChunkFact {
  /** The chats whose files use the chunk. */
  chats: readonly string[]
}

export interface ChatPolicy {
  class: ChatClass
  retention?: RetentionRule
}

export type PolicyOf = (chat: string) => ChatPolicy | undefined

export interface EvictionNeed {
  needBytes: number
  rows: readonly ChunkInChats[]
  policy: PolicyOf
  /** Chunks that stay whatever else holds. */
  pinned?: ((hash: string) => boolean) | undefined
  /** Milliseconds. */
  now?: number | undefined
  /** The last class that may go; without it, only what the other members can give back. */
  upTo?: ChatClass | undefined
}

export interface Eviction {
  picked: { hash: string; size: number; class: ChatClass; usedAt: number }[]
  /** Bytes. */
  freed: number
  /** Bytes that are still missing. */
  short: number
}

const DAY = 86_400_000

/** Chooses the chunks that are missed least. */
export function pickEvictionCandidates(need: EvictionNeed): Eviction {
  const { needBytes, rows, policy, pinned, now = Date.now(), upTo = CHAT_CLASS_GROUP } = need
  const candidates = rows
    .filter((row) => !pinned?.(row.hash) && !retentionKeepsFile(row, policy, now))
    .map(({ hash, size, usedAt, chats }) => {
      return { hash, size, class: highestSpaceClass(chats, policy), usedAt }
    })
    .filter((chunk) => evictionRank(chunk.class) <= evictionRank(upTo))
    .sort((a, b) => evictionRank(a.class) - evictionRank(b.class) || a.usedAt - b.usedAt)

  const picked: Eviction['picked'] = []
  let freed = 0
  for (const chunk of candidates) {
    if (freed >= needBytes) break
    picked.push(chunk)
    freed += chunk.size
  }
  return { picked, freed, short: Math.max(0, needBytes - freed) }
}

/** The class of the chat for which a chunk is hardest to get back. */
export function highestSpaceClass(chats: readonly string[], policy: PolicyOf): ChatClass {
  const classes = chats.map((chat) => policy(chat)?.class ?? CHAT_CLASS_UNKNOWN)
  const [highest = CHAT_CLASS_UNKNOWN] = classes.sort((a, b) => evictionRank(b) - evictionRank(a))
  return highest
}

export const retentionKeepsFile = (
  { chats, storedAt }: ChunkInChats,
  policy: PolicyOf,
  now: number,
): boolean =>
  chats.some((chat) => {
    const { forever, days } = policy(chat)?.retention ?? {}
    return forever === true || (days !== undefined && storedAt + days * DAY > now)
  })

/** Lower goes earlier. */
export function evictionRank(chatClass: ChatClass): number {
  if (chatClass === CHAT_CLASS_GROUP) return 0
  return chatClass === CHAT_CLASS_DIRECT ? 1 : 2
}

export function classOfMembership(count: number): ChatClass {
  if (count <= 0) return CHAT_CLASS_UNKNOWN
  return count <= 2 ? CHAT_CLASS_DIRECT : CHAT_CLASS_GROUP
}

/** Tells a shell that keeps the chunks itself. */
export const reportChatClass = (chat: string, memberCount: number): void =>
  tellBridge((bridge) => bridge.chatClass(chat, classOfMembership(memberCount)))

export function reportChatRetention(chat: string, rule?: RetentionRule): void {
  const { forever, days } = rule ?? {}
  const told = { ...(forever && { forever }), ...(days !== undefined && { days }) }
  tellBridge((bridge) => bridge.retention(chat, told))
}

function tellBridge(tell: (bridge: StorageBridge) => unknown): void {
  const bridge = getStorageBridge()
  // The shell's account is its own affair: no chat waits for it or fails with it.
  if (bridge) void (async () => tell(bridge))().catch(() => {})
}
