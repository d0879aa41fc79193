// A file's id is a version 8 UUID: 48 random bits, followed by a hash of those bits and the sender's
// DID. Without that, a member could announce her own file under the id of somebody else's, and
// devices that received hers first would show it in the other's message.

import { bytesToHex, getRandomValues, sha256Hex } from '../encoding'
import { FILE_ID_CONTEXT } from '../labels'

const NONCE_BYTES = 6
const SENDER_BOUND_ID = /^([\da-f]{8})-([\da-f]{4})-8[\da-f]{3}-[\da-f]{4}-[\da-f]{12}$/

/** Returns a new file id that only `senderDid` can announce. */
export const createFileId = (senderDid: string): string =>
  deriveFileId(senderDid, bytesToHex(getRandomValues(new Uint8Array(NONCE_BYTES))))

/** Whether a member may announce a file under this id. Ids of any other form are open to all. */
export function mayAnnounceFileId(senderDid: string, fileId: string): boolean {
  const match = SENDER_BOUND_ID.exec(fileId)
  return !match || deriveFileId(senderDid, match.slice(1).join('')) === fileId
}

function deriveFileId(senderDid: string, nonce: string): string {
  const hash = sha256Hex(`${FILE_ID_CONTEXT}:${nonce}:${senderDid}`)
  const variant = (8 | (parseInt(hash[3]!, 16) & 3)).toString(16)
  const hex = `${nonce}8${hash.slice(0, 3)}${variant}${hash.slice(4, 19)}`
  return hex.replace(/^(.{8})(.{4})(.{4})(.{4})/, '$1-$2-$3-$4-')
}
