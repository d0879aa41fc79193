import { computed, type ComputedRef } from 'vue'
import { isDeepEqual } from '@/base/is-deep-equal'
import { chatState } from '@/chat/chat-state'
import { isPublicChannel } from '@/storage/is-public-channel'
import { type OwnStanding, ownStanding } from '@/chat/membership/own-standing'
import type { ChatRow } from '@/client/contract/types'
import { useChatStore } from '.'
import { identityIn } from './identity-in'
import { isLinkRefused, isReturnRefused } from './is-link-refused'
import { isMemberOf } from './open-chat-row'
import { isReturning } from './own-exit'

export type { OwnStanding }

const REMOVED_SEAT = { isActive: false, leftReason: 'removed' }

/** Returns the user's live standing in a chat: member, reader, left or removed, with their rights. */
export function useOwnStanding(chatId: () => string | undefined): ComputedRef<OwnStanding> {
  const store = useChatStore()
  const { keylessChats, membershipCache } = chatState()

  const latest = computed<{ id: string; standing: OwnStanding }>((last) => {
    const id = chatId() ?? ''
    const before = last?.id === id ? last : undefined
    // A seat is closed up to some seconds before the chat. Until then, the user would seem to wait to be let in.
    if (before && store.isLeaving(id)) return before
    const row = store.rowOf(id)
    const open = store.currentChat?.id === id && store.currentChat.formKnown && store.currentChat
    const myDid = identityIn(id)?.did
    membershipCache.versionOf(id) // Recompute when the members change.
    const roster = membershipCache.get(id)
    const seat = roster?.get(myDid ?? '')
    const hasRejoined = isReturning(id)
    const standing = ownStanding({
      form: row?.type ?? row?.classHint?.form ?? (open ? open.type : undefined),
      isPublic: isPublicChannel(row),
      isLeft: Boolean(row?.leftAt) && !hasRejoined,
      myDid,
      creatorDid: roster?.getCreator(),
      // The list row knows of a removal before the roster has loaded.
      seat: seat ?? (row?.isRemoved && REMOVED_SEAT),
      isKeyless: (keylessChats.has(id) || hasRejoined) && !isReturnRefused(row),
      isShutOut: isLinkRefused(row),
    })
    return before && isDeepEqual(before.standing, standing) ? before : { id, standing }
  })
  return computed(() => latest.value.standing)
}

/**
 * Whether messages can be sent to the chat. A channel's readers may not write there, nor may somebody whom the
 * members have not let in. Reactive.
 */
export function mayPostIn(chat: ChatRow | undefined): boolean {
  if (!chat || !isMemberOf(chat)) return false
  // The list row knows a channel's authors before the members have loaded.
  return chat.type === 'channel' ? !chat.isReadOnly : useOwnStanding(() => chat.id).value.mayPost
}
