import { generateDID } from '../crypto/did-crypto'
import type { KeyDatabase } from '../rows'

/** Thrown if nothing can be encrypted to a person, because neither a contact nor a shared chat has their key. */
export class UnknownColdKeyError extends Error {
  override readonly name = 'UnknownColdKeyError'
  readonly code = 'unknown-recipient'
}

/**
 * Finds a DID's cold public key in contacts or seats. The DID must derive from the key, because
 * callers encrypt to it.
 */
export async function resolveColdPublicKey(
  { contacts, chatIntroductions }: Pick<KeyDatabase, 'contacts' | 'chatIntroductions'>,
  did: string,
): Promise<string> {
  const contact = await contacts.where({ avatarDid: did }).first()
  if (contact?.coldPublicKey) {
    if ((await generateDID(contact.coldPublicKey)) === did) return contact.coldPublicKey
    throw new Error(`Contact cold key does not match DID: ${did}`)
  }
  const seats = await chatIntroductions.where({ avatarDid: did }).toArray()
  const keys = new Set(seats.flatMap((seat) => (seat.isActive && seat.coldPublicKey) || []))
  for (const key of keys) if ((await generateDID(key)) === did) return key
  throw new UnknownColdKeyError(
    `Cold key unknown for DID: ${did}. Add the contact by their key (business card) or wait for their join event.`,
  )
}
