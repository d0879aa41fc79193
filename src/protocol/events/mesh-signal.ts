/** What two devices in a call exchange to set up their connection: a CS event's `sd` field. */
export type MeshSignal =
  | { k: 'offer' | 'answer'; sdp: string }
  | { k: 'candidate'; c: MeshCandidate }

export interface MeshCandidate {
  candidate: string
  sdpMid: string | null
  sdpMLineIndex: number | null
  usernameFragment: string | null
}

/** Returns undefined if the value is not a well-formed signal. */
export function readMeshSignal(value: unknown): MeshSignal | undefined {
  const { k, sdp, c }: Record<string, unknown> = Object(value)
  if (k === 'offer' || k === 'answer') return typeof sdp === 'string' ? { k, sdp } : undefined
  const { candidate, ...fields }: Record<string, unknown> = Object(c)
  if (k !== 'candidate' || typeof candidate !== 'string') return undefined
  const { sdpMid, sdpMLineIndex, usernameFragment } = fields
  return {
    k,
    c: {
      candidate,
      sdpMid: typeof sdpMid === 'string' ? sdpMid : null,
      sdpMLineIndex: Number.isInteger(sdpMLineIndex) ? Number(sdpMLineIndex) : null,
      usernameFragment: typeof usernameFragment === 'string' ? usernameFragment : null,
    },
  }
}
