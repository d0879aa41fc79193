import { base64ToUint8Array, fieldsOf, isRecord } from '@/protocol/encoding'
import { KEX_ALG } from './labels'

export type Frame = Record<string, unknown>

/** The tags of the session's own requests begin here. Those of the client contract begin at 1. */
export const SESSION_TAG_BASE = 2_000_000_000

/** What the node's first frame says about keys and its lock. */
export interface LinkHello {
  /** The state of the node's vault, such as "locked". */
  state: string
  /** Whether the node holds an identity. */
  hasProfile: boolean
  /** The node's long-term key, as base64 SPKI. */
  nodeKey: string
  /** The node's exchange key, signed with its long-term key. */
  kexRaw: Uint8Array<ArrayBuffer>
  kexSig: string
  lock: Frame
}

/** Returns undefined if the node names no usable keys. */
export function parseLinkHello(hello: unknown): LinkHello | undefined {
  const { state, profile, node, kex, lock } = fieldsOf(hello)
  const { key: nodeKey } = fieldsOf(node)
  const { key, sig, alg } = fieldsOf(kex)
  if (typeof nodeKey !== 'string' || typeof key !== 'string' || typeof sig !== 'string')
    return undefined
  if (!nodeKey || !key || !sig || alg !== KEX_ALG) return undefined
  try {
    return {
      state: typeof state === 'string' ? state : '',
      hasProfile: profile === true,
      nodeKey,
      kexRaw: base64ToUint8Array(key),
      kexSig: sig,
      lock: fieldsOf(lock),
    }
  } catch {
    return undefined
  }
}

/** Returns the part of a hello that the client contract reads, or undefined if there is none. */
export function announcementOf(hello: unknown): Frame | undefined {
  const { proto, views, commands, options } = fieldsOf(hello)
  if (!Array.isArray(views) || !views.length) return undefined
  return {
    views,
    ...(typeof proto === 'string' && { proto }),
    ...(Array.isArray(commands) && { commands }),
    ...(isRecord(options) && { options }),
  }
}
