/*
 * Translates what the screen knows about a chat and the user into the facts that the protocol's
 * publishing rule judges. Without an own DID the answer is no, before the rule is asked.
 */
import { mayPublishDurable } from '@/protocol/trust/rules'

export interface CanPostInput {
  form: 'channel' | 'group' | 'direct'
  myDid?: string | undefined
  creatorDid?: string | undefined
  targetDid?: string | undefined
  /**
   * A seat that leaves out isActive counts as active; false alone makes it inactive.
   */
  seat?: { roles: readonly string[]; isActive?: boolean } | undefined
}

/** Whether the user is allowed to post in a chat. */
export const canPostInChat = ({
  form,
  myDid,
  creatorDid,
  targetDid,
  seat,
}: CanPostInput): boolean =>
  Boolean(myDid) &&
  mayPublishDurable(form, {
    senderDid: myDid,
    creatorDid,
    targetDid,
    hasActiveSeat: Boolean(seat) && seat?.isActive !== false,
    seatRoles: seat?.roles,
  })

export const isPoolMissing = (routeState: string | undefined): boolean =>
  routeState === 'pool-missing'
