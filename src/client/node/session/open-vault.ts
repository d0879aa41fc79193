import { errorMessageOf } from '@/base/errors'
import type { Frame } from '../link/frames'
import type { NodeGateAnswer, GateRefusal } from './gate'
import { type Handshake, HandshakeSuperseded, type NodeAnswer } from './session-types'

/** A refusal with one of these codes names the state that the vault is in. */
export const VAULT_STATES: readonly string[] = ['uninitialized', 'sealed', 'unsealed', 'locked']

export interface VaultFacts {
  state: string
  /** The ephemeral key that the device's own key is sent under. Missing in an open session. */
  epk?: string | undefined
  lock: Frame
}

/**
 * Opens the node's vault with the device's key, or asks the user. Returns false if the node must be
 * asked anew.
 */
export async function openVault(handshake: Handshake, facts: VaultFacts): Promise<boolean> {
  const { lock } = facts
  if (facts.state === 'sealed') {
    const opened = (await tryLegacySeal(handshake, lock)) ?? (await tryDeviceKey(handshake, facts))
    if (opened === true) return true
    return askUntilOpen(
      handshake,
      facts,
      opened === false ? { code: 'device_key_stale' } : undefined,
    )
  }
  return askUntilOpen(handshake, facts, undefined)
}

/** Returns undefined if there is no older seal, or it did not open the vault. */
async function tryLegacySeal(handshake: Handshake, lock: Frame): Promise<true | undefined> {
  const { device, report } = handshake
  if (!lock.legacyDevice || !device?.legacySeal) return undefined
  try {
    const sealKey = await device.legacySeal(lock.legacyDevice)
    if (!sealKey) report('связка ключей ОС не открыла конверт прежней печати')
    else {
      const answer = await handshake.request({ do: 'vault.unseal', sealKey }, 'auto')
      if (answer.ok) return await finish(handshake, answer)
      if (answer.refusal.code === 'unsealed') return true
      report(`ключ прежней печати не отпер узел: ${answer.refusal.code}`)
    }
  } catch (error) {
    if (error instanceof HandshakeSuperseded) throw error
    report(`конверт прежней печати недоступен: ${errorMessageOf(error)}`)
  }
  return undefined
}

/** Returns false if the device's key no longer opens the vault, and undefined if there is none. */
async function tryDeviceKey(
  handshake: Handshake,
  { epk }: VaultFacts,
): Promise<boolean | undefined> {
  const { device, report } = handshake
  if (!epk || !device) return undefined
  try {
    const key = await device.wrapping(epk)
    const answer = await handshake.request({ do: 'vault.unseal', key }, 'auto')
    if (answer.ok) return await finish(handshake, answer)
    // After a restart, another tab may have been faster with the same key.
    if (answer.refusal.code === 'unsealed') return true
    report(`ключ устройства не отпер узел: ${answer.refusal.code}`)
  } catch (error) {
    if (error instanceof HandshakeSuperseded) throw error
    report(`ключ устройства недоступен: ${errorMessageOf(error)}`)
  }
  return false
}

async function askUntilOpen(
  handshake: Handshake,
  { state: first, lock }: VaultFacts,
  firstRefusal: GateRefusal | undefined,
): Promise<boolean> {
  const { gate, keys, ask } = handshake
  const methods = Array.isArray(lock.methods) ? lock.methods.map(String) : []
  let state = first
  let refusal = firstRefusal
  let pinClosed = lock.pinClosed === true
  while (state === 'sealed' || state === 'locked') {
    // The PIN stays closed when a wrong password is refused afterwards.
    pinClosed ||= refusal?.code === 'pin_closed'
    const answer = await ask(
      state === 'sealed'
        ? { kind: 'sealed', methods, refusal }
        : { kind: 'locked', pin: lock.pin === true, pinClosed, refusal },
    )
    if (answer.kind === 'reconnect') {
      handshake.reconnect()
      return false
    }
    const frame = attemptFrame(state, answer)
    if (!frame) continue
    if (frame.do !== 'vault.wipe') gate.set({ kind: 'connecting' })
    const result = await handshake.request(frame)
    if (frame.do === 'vault.wipe' && result.ok) {
      await keys.forget()
      gate.set({ kind: 'connecting' })
      gate.noteWiped()
      return false
    }
    if (result.ok) return finish(handshake, result)

    ;({ refusal } = result)
    if (!VAULT_STATES.includes(refusal.code)) continue
    state = refusal.code
    refusal = undefined
  }
  if (state !== 'uninitialized') return true
  await keys.forget()
  gate.set({ kind: 'connecting' })
  return false
}

/** Returns undefined for an answer that does not fit the question. */
function attemptFrame(state: 'sealed' | 'locked', answer: NodeGateAnswer): Frame | undefined {
  const attempt = state === 'sealed' ? 'vault.unseal' : 'vault.unlock'
  if (answer.kind === 'wipe') return { do: 'vault.wipe' }
  if (answer.kind === 'password') return { do: attempt, password: answer.password }
  return answer.kind === 'pin' && state === 'locked' ? { do: attempt, pin: answer.pin } : undefined
}

/** A vault that opens without a password gets one now. */
async function finish(handshake: Handshake, opened: NodeAnswer & { ok: true }): Promise<true> {
  const { state, methods } = opened.result
  const needsPassword =
    state === 'unsealed' &&
    Array.isArray(methods) &&
    methods.length > 0 &&
    !methods.includes('password')
  let refusal: GateRefusal | undefined
  while (needsPassword) {
    const answer = await handshake.ask({ kind: 'needs-password', refusal })
    if (answer.kind !== 'set-password') continue
    const result = await handshake.request({ do: 'vault.password', newPassword: answer.password })
    if (result.ok || VAULT_STATES.includes(result.refusal.code)) break
    ;({ refusal } = result)
  }
  return true
}
