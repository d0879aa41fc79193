/*
 * Works out a contact's key history after a key change without writing anything; the caller stores
 * the returned fields.
 */
import { type Contact, newContactKey } from './contact'

type KeyFields = Pick<Contact, 'publicKeys' | 'currentPublicKeyId' | 'lastKnownKeys'>

/** Returns a contact's key fields after `publicKey` has become its current key. */
export function withCurrentKey(
  { publicKeys, lastKnownKeys }: Contact,
  publicKey: string,
  rotationSignature?: string,
): KeyFields {
  const previous = publicKeys.find(({ isCurrent }) => isCurrent)
  const known = publicKeys.find((key) => key.publicKey === publicKey)
  const current = known
    ? { ...known, lastSeen: new Date(), isCurrent: true }
    : {
        ...newContactKey(publicKey),
        ...(previous && { rotatedFromKeyId: previous.id }),
        ...(rotationSignature && { rotationSignature }),
      }
  // With A current and B older, choosing B again reuses B's entry in place, while a new key C is
  // appended and points back to A.
  const others = publicKeys.map((key) => (key === known ? current : { ...key, isCurrent: false }))
  return {
    publicKeys: known ? others : [...others, current],
    currentPublicKeyId: current.id,
    lastKnownKeys: { ...lastKnownKeys, hotPublicKey: publicKey },
  }
}
