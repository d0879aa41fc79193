import {
  createECDH,
  createPrivateKey,
  createPublicKey,
  generateKeyPairSync,
  hkdfSync,
  sign,
  verify,
  type KeyObject,
} from 'node:crypto'
import {
  CLIENT_SIGN_LABEL,
  KEX_ALG,
  KEX_SIGN_LABEL,
  LINK_LABEL_TO_NODE,
  LINK_LABEL_TO_PAGE,
} from '@/client/node/link/labels'
import { NodeChannel } from './node-channel'

// WebCrypto writes an ECDSA signature as r and s side by side, which Node calls by this name.
const dsaEncoding = 'ieee-p1363'

/** The node's long-term key. The page remembers its public half. */
export class NodeKey {
  readonly publicKey: string
  readonly #key: KeyObject

  /** Reads a key that `export` wrote, or makes a new one. */
  constructor(stored?: string) {
    this.#key = stored
      ? createPrivateKey(stored)
      : generateKeyPairSync('ec', { namedCurve: 'P-256' }).privateKey
    this.publicKey = createPublicKey(this.#key)
      .export({ type: 'spki', format: 'der' })
      .toString('base64')
  }

  export(): string {
    return this.#key.export({ type: 'pkcs8', format: 'pem' }).toString()
  }

  sign(data: Buffer): string {
    return sign('sha256', data, { key: this.#key, dsaEncoding }).toString('base64')
  }
}

/** The key that the node offers on one connection, from which each opening derives a channel. */
export class ExchangeKey {
  readonly #ecdh = createECDH('prime256v1')
  readonly #raw = this.#ecdh.generateKeys()

  /** The member "kex" of the hello. */
  offer(node: NodeKey): { key: string; sig: string; alg: string } {
    const sig = node.sign(Buffer.concat([Buffer.from(KEX_SIGN_LABEL), this.#raw]))
    return { key: this.#raw.toString('base64'), sig, alg: KEX_ALG }
  }

  /** Throws if the client's key is not a point of the curve. */
  derive(clientKey: string): NodeChannel {
    const secret = this.#ecdh.computeSecret(Buffer.from(clientKey, 'base64'))
    const key = (label: string) => Buffer.from(hkdfSync('sha256', secret, '', label, 32))
    return new NodeChannel(key(LINK_LABEL_TO_NODE), key(LINK_LABEL_TO_PAGE))
  }

  /** Whether the owner of `publicKey` made this opening on this connection. */
  isSignedBy(publicKey: string, clientKey: string, signature: string): boolean {
    const signed = [Buffer.from(CLIENT_SIGN_LABEL), this.#raw, Buffer.from(clientKey, 'base64')]
    try {
      const key = createPublicKey({
        key: Buffer.from(publicKey, 'base64'),
        type: 'spki',
        format: 'der',
      })
      const raw = Buffer.from(signature, 'base64')
      return verify('sha256', Buffer.concat(signed), { key, dsaEncoding }, raw)
    } catch {
      return false
    }
  }
}
