import { createCipheriv, createDecipheriv } from 'node:crypto'

const ALGORITHM = 'aes-256-gcm'
const TAG_BYTES = 16

/** The node's end of a sealed channel. Each direction has its own key and counts its frames. */
export class NodeChannel {
  #sent = 0n
  #received = 0n

  constructor(
    readonly fromPage: Buffer,
    readonly toPage: Buffer,
  ) {}

  seal(value: unknown): string {
    const cipher = createCipheriv(ALGORITHM, this.toPage, ivOf(this.#sent++))
    const sealed = [cipher.update(JSON.stringify(value), 'utf8'), cipher.final()]
    return Buffer.concat([...sealed, cipher.getAuthTag()]).toString('base64')
  }

  /** Throws unless this is the next frame, unchanged. */
  open(text: string): unknown {
    const sealed = Buffer.from(text, 'base64')
    if (sealed.length < TAG_BYTES) throw new Error('a sealed frame is too short')
    const cipher = createDecipheriv(ALGORITHM, this.fromPage, ivOf(this.#received))
    cipher.setAuthTag(sealed.subarray(-TAG_BYTES))
    const opened = [cipher.update(sealed.subarray(0, -TAG_BYTES)), cipher.final()]
    this.#received++
    return JSON.parse(Buffer.concat(opened).toString())
  }
}

function ivOf(count: bigint): Buffer {
  const iv = Buffer.alloc(12)
  iv.writeBigUInt64BE(count, 4)
  return iv
}
