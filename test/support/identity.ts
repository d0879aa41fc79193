/*
 * Makes identities for tests in two forms. One is bare base64 key text held in memory, with a
 * proof that ties the hot key to the DID; the other is keys and an avatar row written to a given
 * database. Random keys make each DID new, even when a name is used again.
 */
import './key-ports'
import { generateAvatarKeysV2 } from '@/keys/crypto/did-crypto'
import type { KeyStore } from '@/keys/sealed/key-store'
import type { AvatarRow, KeyDatabase } from '@/keys/rows'
import { putColdKey, putHotKey } from '@/keys/sealed/sealed-keys'
import { deriveAvatarDid, proveDidOwnership } from '@/protocol/crypto/did'
import { uint8ArrayToBase64 } from '@/protocol/encoding'
import type { DidOwnershipProof } from '@/protocol/types'

export interface Base64KeyPair {
  publicKey: string
  privateKey: string
}

export async function newBase64KeyPair(): Promise<Base64KeyPair> {
  const { subtle } = globalThis.crypto
  const algorithm = { name: 'ECDSA', namedCurve: 'P-256' }
  // The keys must be extractable (`true`), or exporting the private key below would be rejected.
  const pair = await subtle.generateKey(algorithm, true, ['sign', 'verify'])
  const text = (bytes: ArrayBuffer) => uint8ArrayToBase64(new Uint8Array(bytes))
  return {
    publicKey: text(await subtle.exportKey('spki', pair.publicKey)),
    privateKey: text(await subtle.exportKey('pkcs8', pair.privateKey)),
  }
}

/** A test identity: a cold key, a hot key, and the DID proof that links them. */
export interface TestIdentity {
  did: string
  cold: Base64KeyPair
  hot: Base64KeyPair
  proof: DidOwnershipProof
}

export async function newIdentity(): Promise<TestIdentity> {
  const [cold, hot] = await Promise.all([newBase64KeyPair(), newBase64KeyPair()])
  // The DID is derived from the cold public key alone, so it has to exist before the proof over it
  // and the hot key can be made.
  const did = await deriveAvatarDid(cold.publicKey)
  const proof = await proveDidOwnership(did, hot.publicKey, cold.privateKey, cold.publicKey)
  return { did, cold, hot, proof }
}

/** Creates an identity with a cold and a hot key, and stores it as the app does. */
export async function makeIdentity(
  db: KeyDatabase,
  name: string,
  store?: KeyStore,
): Promise<AvatarRow> {
  const id = `avatar-${name}`
  const { did, coldKey, hotKey } = await generateAvatarKeysV2(id, name)
  await putColdKey(db, coldKey, store)
  await putHotKey(db, hotKey, store)
  // On an empty database the count is 0, so the first avatar becomes the default and a second does
  // not.
  const avatar: AvatarRow = {
    id,
    localUserId: 'local-test',
    name,
    did,
    coldKeyId: coldKey.id,
    currentHotKeyId: hotKey.id,
    createdAt: new Date(),
    isDefault: (await db.avatars.count()) === 0,
  }
  await db.avatars.put(avatar)
  return avatar
}
