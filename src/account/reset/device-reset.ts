import { errorMessageOf } from '@/base/errors'

export type ResetStep = 'node' | 'device' | 'window'

export type ResetReason =
  | 'busy'
  | 'unavailable'
  | 'bad-password'
  | 'password-required'
  | 'wait'
  | 'data-left'
  | 'timeout'

export interface ResetRefusal {
  type: 'refused'
  step: ResetStep
  reason: ResetReason
  detail?: string
  /** How long the local node refuses passwords. */
  retryAfterMs?: number
}

export type DeviceResetResult = ResetRefusal | { type: 'done' }
export type DeviceResetEvent =
  | { type: 'started' }
  | { type: 'step'; step: ResetStep }
  | DeviceResetResult

export interface DeviceResetPorts {
  /** The local node's vault. Absent in a page that has no node. */
  node?:
    | {
        wipe(
          password: string,
        ): Promise<{ ok: true } | { ok: false; code: string; retryAfterMs?: number }>
      }
    | undefined
  /** What the native shell stores. */
  device?: { reset(): Promise<void> } | undefined
  window: {
    /** Closes the page's databases, so that they can be deleted. */
    release: () => void | Promise<void>
    wipe: () => Promise<void>
  }
}

export interface DeviceReset {
  /** Resolves with the final event, and never rejects. During a run, it returns that run. */
  run(password: string, onEvent?: (event: DeviceResetEvent) => void): Promise<DeviceResetResult>
}

const NODE_REASONS = new Map<string, ResetReason>([
  ['bad_password', 'bad-password'],
  ['password_required', 'password-required'],
  ['wait', 'wait'],
  ['data_left', 'data-left'],
  ['timeout', 'timeout'],
])

export const resetRefusalReason = (nodeCode: string): ResetReason =>
  NODE_REASONS.get(nodeCode) ?? 'unavailable'

/**
 * Erases the node's vault, the native shell's data and the page's storage, in that order. It stops
 * at the first part that refuses, so data is left only there and in the parts after it.
 */
export function createDeviceReset({ node, device, window }: DeviceResetPorts): DeviceReset {
  let running: Promise<DeviceResetResult> | undefined

  async function wipeNode(password: string): Promise<ResetRefusal | undefined> {
    const answer = await node?.wipe(password)
    if (!answer || answer.ok) return undefined
    const { code, retryAfterMs } = answer
    const reason = resetRefusalReason(code)
    return { type: 'refused', step: 'node', reason, ...(retryAfterMs && { retryAfterMs }) }
  }

  async function runStages(
    password: string,
    emit: (event: DeviceResetEvent) => void,
  ): Promise<DeviceResetResult> {
    emit({ type: 'started' })
    const released = await attempt('window', 'busy', window.release)
    if (released) return released
    const stages = [
      ['node', 'unavailable', () => wipeNode(password)],
      ['device', 'data-left', () => device?.reset()],
      ['window', 'data-left', window.wipe],
    ] as const
    for (const [step, reasonOfError, erase] of stages) {
      const refusal = await attempt(step, reasonOfError, erase)
      if (refusal) return refusal
      emit({ type: 'step', step })
    }
    return { type: 'done' }
  }

  return {
    run(password, emit = () => {}) {
      running ??= runStages(password, emit).then((result) => {
        running = undefined
        emit(result)
        return result
      })
      return running
    },
  }
}

async function attempt(
  step: ResetStep,
  reasonOfError: ResetReason,
  work: () => ResetRefusal | undefined | void | Promise<ResetRefusal | undefined | void>,
): Promise<ResetRefusal | undefined> {
  try {
    return (await work()) ?? undefined
  } catch (error) {
    const detail = errorMessageOf(error) ?? String(error)
    return { type: 'refused', step, reason: reasonOfError, detail }
  }
}
