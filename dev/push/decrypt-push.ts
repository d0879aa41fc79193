import { createDecipheriv, createPublicKey, type ECDH, hkdfSync, verify } from 'node:crypto'

/** What a browser keeps to itself about a subscription. */
export interface PushSecrets {
  ecdh: ECDH
  auth: Buffer
}

/** Decrypts a push message in the encoding "aes128gcm" (RFC 8291). */
export function decryptPush(body: Buffer, { ecdh, auth }: PushSecrets): string {
  const salt = body.subarray(0, 16)
  const keyEnd = 21 + body[20]!
  const senderKey = body.subarray(21, keyEnd)
  const derive = (key: Buffer, salted: Buffer, info: Buffer | string, length: number) =>
    Buffer.from(hkdfSync('sha256', key, salted, info, length))

  const info = Buffer.concat([Buffer.from('WebPush: info\0'), ecdh.getPublicKey(), senderKey])
  const secret = derive(ecdh.computeSecret(senderKey), auth, info, 32)
  const key = derive(secret, salt, 'Content-Encoding: aes128gcm\0', 16)
  const nonce = derive(secret, salt, 'Content-Encoding: nonce\0', 12)
  const decipher = createDecipheriv('aes-128-gcm', key, nonce).setAuthTag(body.subarray(-16))
  const padded = Buffer.concat([decipher.update(body.subarray(keyEnd, -16)), decipher.final()])
  // The text ends in a delimiter and any number of zeros.
  return padded.subarray(0, padded.lastIndexOf(2)).toString()
}

/**
 * Whether the header "Authorization" is signed by the key that the subscription was made for, and
 * meant for this push service (RFC 8292).
 */
export function isSignedBy(serverKey: Buffer, authorization: string, origin: string): boolean {
  const [, token = '', key = ''] = /^vapid t=([^,]+), ?k=(.+)$/.exec(authorization) ?? []
  if (!Buffer.from(key, 'base64url').equals(serverKey)) return false
  const [head, claims = '', signature = ''] = token.split('.')
  const [x, y] = [serverKey.subarray(1, 33), serverKey.subarray(33)]
  const jwk = { kty: 'EC', crv: 'P-256', x: x.toString('base64url'), y: y.toString('base64url') }
  const publicKey = createPublicKey({ key: jwk, format: 'jwk' })
  const { aud, exp } = JSON.parse(Buffer.from(claims, 'base64url').toString())
  return (
    aud === origin &&
    exp > Date.now() / 1000 &&
    verify(
      'sha256',
      Buffer.from(`${head}.${claims}`),
      { key: publicKey, dsaEncoding: 'ieee-p1363' },
      Buffer.from(signature, 'base64url'),
    )
  )
}
