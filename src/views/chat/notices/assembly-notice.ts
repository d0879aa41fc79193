/** Members who are online usually send what is missing within this time. */
export const ASSEMBLY_PATIENCE_MS = 5000
/** A chat that is assembled within this time never shows that it was not. */
export const QUICK_ASSEMBLY_MS = 3000
/** By then, any member who is online and can help a guest with an outdated link has done so. */
export const KEY_HELP_MS = 40_000

export interface AssemblyFacts {
  /** What has not arrived yet, if anything: "genesis", "creator_join", "messages" or earlier "history". */
  missing: string | undefined
  /** How long the chat has been on screen without it, while connected and with no history being applied. */
  waitedMs: number
  /** How long the chat has been on screen in all. */
  shownMs?: number
  /** How long we have been hearing members use a key that we lack, if we do. */
  keylessMs: number | undefined
  /** Whether the person who invited us is known to be online. */
  isInviterOnline: boolean
  /**
   * Whether a member can still let us in by the link that we have. One who can may be offline now, and a closed
   * chat may be opened again.
   */
  mayBeLetIn?: boolean
  /** Whether only a personal invite lets us in, because the chat was closed to links like ours. */
  needsPersonalInvite?: boolean
  /** Whether we were removed, and the members refuse the older invite by which we want to come back. */
  isTurnedAway?: boolean
  /** Whether our new hot key has yet to arrive from another of our devices. */
  awaitsOtherDevice?: boolean
}

/** Returns the text key of what a chat is waiting for, or undefined if it may still arrive at once. */
export function assemblyNotice({
  missing,
  waitedMs,
  shownMs = waitedMs,
  keylessMs,
  isInviterOnline,
  mayBeLetIn,
  needsPersonalInvite,
  isTurnedAway,
  awaitsOtherDevice,
}: AssemblyFacts): string | undefined {
  // Until then, the members refuse to send us anything.
  if (awaitsOtherDevice)
    return waitedMs < ASSEMBLY_PATIENCE_MS ? undefined : 'refusal.hot_key_pending'
  if (isTurnedAway) return needsPersonalInvite ? 'chat.assembly.closed' : 'invite.refused_expired'
  if (needsPersonalInvite && waitedMs >= ASSEMBLY_PATIENCE_MS) return 'chat.assembly.closed'
  const lockedOut = mayBeLetIn ? 'chat.assembly.letting_in_late' : 'invite.refused_expired'
  if (missing !== 'creator_join' && keylessMs !== undefined)
    return keylessMs < KEY_HELP_MS ? 'chat.assembly.letting_in' : lockedOut
  if (waitedMs < ASSEMBLY_PATIENCE_MS) {
    const isAssembling = missing === 'genesis' || missing === 'creator_join'
    return isAssembling && shownMs >= QUICK_ASSEMBLY_MS ? 'chat.sidebar.assembling' : undefined
  }
  // Nothing is missing but our seat, which an older link does not give while the chat is closed.
  if (!missing) return lockedOut
  if (missing === 'creator_join') return 'chat.assembly.creator_join'
  if (missing === 'history') return 'chat.assembly.history'
  if (missing === 'messages') return isInviterOnline ? undefined : 'chat.assembly.messages'
  // Members refuse the history of a closed chat to a guest whose link is older, without saying so.
  const mayBeRefused = isInviterOnline || waitedMs >= KEY_HELP_MS
  return mayBeRefused ? 'chat.assembly.genesis_late' : 'chat.assembly.genesis'
}
