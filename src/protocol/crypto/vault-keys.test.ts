/*
 * Compares vault key derivation with a second one written on Node's crypto, so an error would have
 * to occur in both to go unnoticed. Key pairs are also tested by signing a challenge and verifying
 * the proof with the public half. The last test fixes the identifiers computed from a public key.
 */
import { createECDH, createPrivateKey, hkdfSync } from 'node:crypto'
import { expect, it } from 'vitest'
import { newBase64KeyPair } from '@test/support/identity'
import { verifyText } from './ecdsa'
import { base64ToUint8Array, base64UrlToBase64, uint8ArrayToBase64 } from '../encoding'
import { isGenesisChatId, parseChatId } from '../events/genesis'
import {
  computeMailboxChatId,
  computeVaultPoolId,
  computeVaultSlug,
  createVaultPoolProof,
  deriveVaultKeyPair,
  generateVaultKeyPair,
  isVaultChatId,
  isVaultPoolId,
} from './vault-keys'

/**
 * Order of the P-256 group; valid private scalars run from 1 to ORDER - 1.
 */
const ORDER = BigInt('0xffffffff00000000ffffffffffffffffbce6faada7179e84f3b9cac2fc632551')

/** Computes the expected vault public key, independently of the code under test. */
function expectedPoint(coldPrivateKey: string): string {
  const key = { key: Buffer.from(coldPrivateKey, 'base64'), format: 'der', type: 'pkcs8' } as const
  const cold = Buffer.from(createPrivateKey(key).export({ format: 'jwk' }).d!, 'base64url')
  const seed = Buffer.from(hkdfSync('sha256', cold, 'gim/cradle-fox/z8', 'kiv-vault1', 48))
  // The remainder lies in 0 to ORDER - 2, so adding 1 rules out a zero scalar. Reducing 48 bytes
  // rather than 32 keeps the bias negligible.
  const scalar = (BigInt(`0x${seed.toString('hex')}`) % (ORDER - 1n)) + 1n
  const own = createECDH('prime256v1')
  // toString(16) drops leading zeros, so the scalar is padded back to 32 bytes.
  own.setPrivateKey(scalar.toString(16).padStart(64, '0'), 'hex')
  return own.getPublicKey('hex')
}

const signs = async ({ publicKey, privateKey }: { publicKey: string; privateKey: string }) => {
  // Proofs and vault keys are base64url, so both are converted before going to verifyText.
  const proof = base64UrlToBase64(await createVaultPoolProof('challenge', privateKey))
  return verifyText('challenge', proof, base64UrlToBase64(publicKey))
}

it('derives the same vault key pair from the same cold key', async () => {
  const { privateKey } = await newBase64KeyPair()
  const [first, second] = [
    await deriveVaultKeyPair(privateKey),
    await deriveVaultKeyPair(privateKey),
  ]
  expect(second).toEqual(first)
  const spki = base64ToUint8Array(base64UrlToBase64(first.publicKey))
  // A P-256 SPKI ends with the uncompressed point: one marker byte, then 32 bytes each for x and
  // y, 65 in all.
  expect(Buffer.from(spki.subarray(-65)).toString('hex')).toBe(expectedPoint(privateKey))
  expect(await signs(first)).toBe(true)
})

it('signs with a private key in base64url, padded base64 or unpadded base64', async () => {
  const pair = await generateVaultKeyPair()
  expect(`${pair.publicKey}${pair.privateKey}`).toMatch(/^[\w-]+$/)
  const padded = uint8ArrayToBase64(base64ToUint8Array(base64UrlToBase64(pair.privateKey)))
  for (const privateKey of [pair.privateKey, padded, padded.replace(/=+$/, '')])
    expect(await signs({ ...pair, privateKey })).toBe(true)
})

it('derives the pool id, slug and mailbox chat id from the public key', () => {
  const chatId = computeMailboxChatId('key')
  // The slug takes 16 hex digits of the key's SHA-256 and the ending takes the first 12 of the
  // same hash, hence the repeated 2c70e12b7a06.
  expect(chatId).toBe('__v2c70e12b7a0646f9:knock:2c70e12b7a06')
  expect(parseChatId(chatId)).toMatchObject({ pool: computeVaultSlug('key') })
  expect([isVaultChatId(chatId), isVaultPoolId(chatId), isGenesisChatId(chatId)]).toEqual([
    true,
    false,
    false,
  ])
  expect(isVaultPoolId(computeVaultPoolId('key'))).toBe(true)
})
