import { getStorageBridge, type StorageBridge } from '@/platform/native/storage'
import type { ChunkFact } from '@/storage/chunk-store'
import type { RetentionRule } from '@/storage/schema'
import type { ReclaimOptions } from './types'

export const CHAT_CLASS_UNKNOWN = 0
export const CHAT_CLASS_GROUP = 1
export const CHAT_CLASS_DIRECT = 2

/** Classifies a chat by how hard its files would be to download again. */
export type ChatClass =
  | typeof CHAT_CLASS_UNKNOWN
  | typeof CHAT_CLASS_GROUP
  | typeof CHAT_CLASS_DIRECT

export interface ChunkInChats extends ChunkFact {
  /** The chats whose files use the chunk. */
  chats: readonly string[]
  /**
   * Whether nobody may be able to send the chunk again: this device sent it, and nobody is known to have fetched
   * it, or the user is in none of the chats any more.
   */
  isLastCopy?: boolean
  /** Whether another device has announced or fetched a file with this chunk, in any of the chats. */
  isElsewhere?: boolean
  /** Whether the user is no longer in any of the chats. */
  isLeft?: boolean
}

export interface ChatPolicy {
  class: ChatClass
  retention?: RetentionRule
}

export type ChatPolicyLookup = (chat: string) => ChatPolicy | undefined

export interface EvictionNeed {
  needBytes: number
  rows: readonly ChunkInChats[]
  policy: ChatPolicyLookup
  /** Returns true for chunks that must never be evicted. */
  pinned?: ((hash: string) => boolean) | undefined
  /** Milliseconds. */
  now?: number | undefined
  /**
   * Chat classes are evicted in order, easiest to download again first; eviction stops after this
   * one. Defaults to group chats, whose chunks other members can supply again.
   */
  upTo?: ChatClass | undefined
}

export interface Eviction {
  picked: { hash: string; size: number; class: ChatClass; usedAt: number }[]
  /** Bytes. */
  freed: number
  /** How many of the needed bytes could not be freed. */
  short: number
}

const DAY = 86_400_000

/**
 * Picks chunks to evict: the easiest class to download again first, then the least recently used.
 */
export function pickEvictionCandidates(need: EvictionNeed): Eviction {
  const { needBytes, rows, policy, pinned, now = Date.now(), upTo = CHAT_CLASS_GROUP } = need
  const candidates = rows
    .filter((row) => !pinned?.(row.hash) && !retentionKeepsFile(row, policy, now))
    .map((row) => {
      const { hash, size, usedAt } = row
      return { hash, size, class: chunkSpaceClass(row, policy), usedAt }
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

/**
 * Returns a chunk's class. What may be the last copy counts as a direct chat's even in groups.
 */
export function chunkSpaceClass(
  { chats, isLastCopy }: Pick<ChunkInChats, 'chats' | 'isLastCopy'>,
  policy: ChatPolicyLookup,
): ChatClass {
  const highest = highestSpaceClass(chats, policy)
  return isLastCopy && highest === CHAT_CLASS_GROUP ? CHAT_CLASS_DIRECT : highest
}

/** Returns the class, among the chats that use a chunk, that is evicted last. */
function highestSpaceClass(chats: readonly string[], policy: ChatPolicyLookup): ChatClass {
  const classes = chats.map((chat) => policy(chat)?.class ?? CHAT_CLASS_UNKNOWN)
  const [highest = CHAT_CLASS_UNKNOWN] = classes.sort((a, b) => evictionRank(b) - evictionRank(a))
  return highest
}

export const retentionKeepsFile = (
  { chats, storedAt }: Pick<ChunkInChats, 'chats' | 'storedAt'>,
  policy: (chat: string) => Pick<ChatPolicy, 'retention'> | undefined,
  now: number,
): boolean =>
  chats.some((chat) => {
    const { forever, days } = policy(chat)?.retention ?? {}
    return forever === true || (days !== undefined && storedAt + days * DAY > now)
  })

/** The eviction order of a class. Lower ranks are evicted first. */
export function evictionRank(chatClass: ChatClass): number {
  if (chatClass === CHAT_CLASS_GROUP) return 0
  return chatClass === CHAT_CLASS_DIRECT ? 1 : 2
}

export const lastClassToEvict = (options?: ReclaimOptions): ChatClass =>
  options?.includeOnlyHere ? CHAT_CLASS_UNKNOWN : CHAT_CLASS_GROUP

export function classOfMembership(count: number): ChatClass {
  if (count <= 0) return CHAT_CLASS_UNKNOWN
  return count <= 2 ? CHAT_CLASS_DIRECT : CHAT_CLASS_GROUP
}

/** Reports a chat's class to the native shell, if the shell stores the chunks. */
export const reportChatClass = (chat: string, memberCount: number): void =>
  notifyBridge((bridge) => bridge.chatClass(chat, classOfMembership(memberCount)))

export function reportChatRetention(chat: string, rule?: RetentionRule): void {
  const { forever, days } = rule ?? {}
  const retention = { ...(forever && { forever }), ...(days !== undefined && { days }) }
  notifyBridge((bridge) => bridge.retention(chat, retention))
}

function notifyBridge(send: (bridge: StorageBridge) => unknown): void {
  const bridge = getStorageBridge()
  // Fire and forget: the shell's bookkeeping must not delay or fail a chat operation.
  if (bridge) void (async () => send(bridge))().catch(() => {})
}
