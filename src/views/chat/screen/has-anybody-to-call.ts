import type { ChatRow } from '@/client/contract/types'
import { hasOtherDevices } from '@/collections/personal/other-devices'
import { keeperDids } from '@/knocks/keepers/keeper-dids'
import { mayPublishDurable } from '@/protocol/trust/rules'
import { identityIn } from '@/stores/chat/identity-in'
import { screenState } from '@/stores/screen-state'
import { missingPeer } from './missing-peer'

/**
 * Whether somebody else, or another device of the user, can answer a call in the chat. Also true until its
 * members are known.
 */
export function hasAnybodyToCall(chat: ChatRow | undefined): boolean {
  if (!chat || chat.type === 'direct') return !missingPeer(chat)
  const { id, type } = chat
  const { membershipCache } = screenState()
  membershipCache.versionOf(id)
  const roster = membershipCache.isLoaded(id) && membershipCache.get(id)
  if (!roster || !type || (type === 'group' && hasOtherDevices.value)) return true
  const [myDid, creatorDid] = [identityIn(id)?.did, roster.getCreator()]
  // History bots answer no calls, and the readers of a channel take no part in them. Without a key, somebody has
  // not joined yet.
  return roster.getActive().some(({ did: senderDid, hotPublicKey, roles: seatRoles }) => {
    const seat = { senderDid, creatorDid, hasActiveSeat: true, seatRoles }
    const isPerson = senderDid !== myDid && !keeperDids.value.has(senderDid)
    return isPerson && Boolean(hotPublicKey) && mayPublishDurable(type, seat)
  })
}
