/*
 * Answers whether a person may write by handing the chat's form, its people and the person's seat
 * to the protocol's rule for durable messages. Without an own DID the answer is no, whatever the
 * rule says.
 */
import { mayPublishDurable } from '@/protocol/trust/rules'

export interface PostingFacts {
  form: 'channel' | 'group' | 'direct'
  myDid?: string | undefined
  creatorDid?: string | undefined
  targetDid?: string | undefined
  /**
   * A seat that leaves out isActive counts as active; only an explicit false ends it.
   */
  seat?: { roles: readonly string[]; isActive?: boolean } | undefined
}

/** Whether the person may write in a chat. */
export const canPostInChat = ({
  form,
  myDid,
  creatorDid,
  targetDid,
  seat,
}: PostingFacts): boolean =>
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
