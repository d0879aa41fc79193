import { inGroups } from '@/base/in-groups'
import { opaqueId } from '@/protocol/encoding'
import { buildValueEvent, type ValueFields } from '@/protocol/events/collection-events'
import { nowMicroseconds } from '@/protocol/time'
import type { TransportEnvelope } from '@/protocol/types'
import type { OfflineMember } from './offline-member'

/** Returns the fields of a new record for the owner's collection "pins". */
export function newPin(owner: string): ValueFields {
  const id = opaqueId()
  const body = { t: { y: 'message', i: id }, s: { t: nowMicroseconds() } }
  return { owner, name: 'pins', key: `message:${id}`, body }
}

/** Signs and encrypts `count` new pins of a member, without storing them. */
export async function sealPins(
  { service, avatar: { did } }: OfflineMember,
  chatId: string,
  count: number,
): Promise<TransportEnvelope[]> {
  const seal = () =>
    service.sealOwnTransport(
      buildValueEvent(did, newPin(did)),
      chatId,
      opaqueId(),
      nowMicroseconds(),
    )
  const envelopes: TransportEnvelope[] = []
  for (const group of inGroups(Array.from({ length: count }), 100))
    envelopes.push(...(await Promise.all(group.map(seal))))
  return envelopes
}
