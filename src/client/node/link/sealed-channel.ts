import { base64ToUint8Array, getCrypto, uint8ArrayToBase64, utf8 } from '@/protocol/encoding'
import { CLIENT_SIGN_LABEL, KEX_SIGN_LABEL, LINK_LABEL_TO_NODE, LINK_LABEL_TO_PAGE } from './labels'

type Bytes = Uint8Array<ArrayBuffer>

const CURVE = { name: 'ECDH', namedCurve: 'P-256' }
const SIGNATURE = { name: 'ECDSA', hash: 'SHA-256' }

/**
 * Encrypts the frames of one session with the node. Each direction has a key and a frame counter, so
 * a frame that is changed, repeated or left out does not open.
 */
export class SealedChannel {
  #sendSeq = 0
  #recvSeq = 0

  constructor(
    /** The page's own exchange key, as base64 and as bytes. */
    readonly publicKey: string,
    readonly publicRaw: Bytes,
    private readonly toNode: CryptoKey,
    private readonly fromNode: CryptoKey,
  ) {}

  /** Sealed frames must leave in the order of these calls. */
  async seal(value: unknown): Promise<string> {
    const iv = counterIv(this.#sendSeq++)
    const text = utf8(JSON.stringify(value))
    const sealed = await getCrypto().subtle.encrypt({ name: 'AES-GCM', iv }, this.toNode, text)
    return uint8ArrayToBase64(new Uint8Array(sealed))
  }

  /** Rejects if the text is not the node's next frame. Calls must not overlap. */
  async open(text: string): Promise<unknown> {
    const algorithm = { name: 'AES-GCM', iv: counterIv(this.#recvSeq) }
    const bytes = base64ToUint8Array(text)
    const opened = await getCrypto().subtle.decrypt(algorithm, this.fromNode, bytes)
    this.#recvSeq++
    return JSON.parse(new TextDecoder().decode(opened))
  }
}

/** Agrees on fresh keys with the node, for one attempt to open a session. */
export async function deriveLinkChannel(nodeKex: Bytes): Promise<SealedChannel> {
  const { subtle } = getCrypto()
  const own = await subtle.generateKey(CURVE, false, ['deriveBits'])
  const theirs = await subtle.importKey('raw', nodeKex, CURVE, false, [])
  const shared = await subtle.deriveBits({ name: 'ECDH', public: theirs }, own.privateKey, 256)
  const secret = await subtle.importKey('raw', shared, 'HKDF', false, ['deriveKey'])
  const deriveKey = (label: string, usage: 'encrypt' | 'decrypt') =>
    subtle.deriveKey(
      { name: 'HKDF', hash: 'SHA-256', salt: new Uint8Array(), info: utf8(label) },
      secret,
      { name: 'AES-GCM', length: 256 },
      false,
      [usage],
    )
  const publicRaw = new Uint8Array(await subtle.exportKey('raw', own.publicKey))
  return new SealedChannel(
    uint8ArrayToBase64(publicRaw),
    publicRaw,
    await deriveKey(LINK_LABEL_TO_NODE, 'encrypt'),
    await deriveKey(LINK_LABEL_TO_PAGE, 'decrypt'),
  )
}

/** Four zero bytes, then the counter as a 64-bit big-endian number. */
export function counterIv(counter: number): Bytes {
  const iv = new Uint8Array(12)
  new DataView(iv.buffer).setBigUint64(4, BigInt(counter))
  return iv
}

/** Whether the node's long-term key has signed its exchange key. Never rejects. */
export async function verifyNodeKex(
  nodeKey: string,
  kexRaw: Bytes,
  signature: string,
): Promise<boolean> {
  const { subtle } = getCrypto()
  const algorithm = { name: 'ECDSA', namedCurve: 'P-256' }
  try {
    const bytes = base64ToUint8Array(nodeKey)
    const key = await subtle.importKey('spki', bytes, algorithm, false, ['verify'])
    const signed = joinBytes(utf8(KEX_SIGN_LABEL), kexRaw)
    return await subtle.verify(SIGNATURE, key, base64ToUint8Array(signature), signed)
  } catch {
    return false
  }
}

/** Proves who the page is, for this exchange of keys only. */
export async function signClientKex(
  privateKey: CryptoKey,
  nodeKex: Bytes,
  ownKex: Bytes,
): Promise<string> {
  const signed = joinBytes(utf8(CLIENT_SIGN_LABEL), nodeKex, ownKex)
  const signature = await getCrypto().subtle.sign(SIGNATURE, privateKey, signed)
  return uint8ArrayToBase64(new Uint8Array(signature))
}

function joinBytes(...parts: Uint8Array[]): Bytes {
  const joined = new Uint8Array(parts.reduce((length, part) => length + part.length, 0))
  let at = 0
  for (const part of parts) {
    joined.set(part, at)
    at += part.length
  }
  return joined
}
