import { omitNullish } from '@/base/values'
import { errorMessageOf } from '@/base/errors'
import type { Frame } from '../link/frames'
import { deriveLinkChannel, signClientKex } from '../link/sealed-channel'
import type { ClientIdentity } from './client-keys'
import type { GateRefusal } from './gate'
import type { Handshake } from './session-types'

interface OpenedSession {
  /** The node's answer to the opening. */
  result: Frame
  /** The lock password, if the user has just typed it. */
  password?: string | undefined
}

type Proof =
  | { method: 'orphan' }
  | { method: 'init' | 'password'; password: string }
  | { method: 'pin'; pin: string }

/**
 * Introduces the page to the node, and asks the user if the node does not know it. Resolves once the
 * node accepts, or with undefined if the node must be asked anew.
 */
export async function openSession(
  handshake: Handshake,
  identity: ClientIdentity,
): Promise<OpenedSession | undefined> {
  const { gate, keys, hello, check } = handshake
  let refusal: GateRefusal | undefined
  let wasRefused = false
  for (;;) {
    const isKnown = Boolean(identity.id) && !wasRefused
    const proof = isKnown ? undefined : await chooseProof(handshake, refusal)
    check()
    if (!isKnown && !proof) continue

    const channel = await deriveLinkChannel(hello.kexRaw)
    const sealed = proof
      ? await introduction(handshake, identity, proof)
      : {
          method: 'client',
          id: identity.id,
          sig: await signClientKex(identity.keys.privateKey, hello.kexRaw, channel.publicRaw),
        }
    check()
    gate.set({ kind: 'connecting' })
    const answer = await handshake.open(channel, sealed)
    check()
    if (answer.ok)
      return {
        result: answer.result,
        password: proof && 'password' in proof ? proof.password : undefined,
      }

    wasRefused = true
    ;({ refusal } = answer)
    if (refusal.code === 'unknown_client' || refusal.code === 'bad_signature') {
      delete identity.id
      await keys.save(identity)
      refusal = undefined
    } else if (refusal.code === 'initialized') {
      // Another tab or device was faster. This hello still calls the node empty, so get a new one.
      gate.set({ kind: 'uninitialized', refusal })
      handshake.reconnect()
      return undefined
    } else if (proof?.method === 'orphan') await handshake.pause(refusal)
    check()
  }
}

/** Returns undefined if the user's answer does not fit the question. */
async function chooseProof(
  { ask, hello: { state, lock } }: Handshake,
  refusal: GateRefusal | undefined,
): Promise<Proof | undefined> {
  if (state === 'uninitialized') {
    const answer = await ask({ kind: 'uninitialized', refusal })
    return answer.kind === 'init' ? { method: 'init', password: answer.password } : undefined
  }
  if (lock.orphan === true) return { method: 'orphan' }
  const answer = await ask({
    kind: 'unknown-client',
    pin: lock.pin === true,
    pinClosed: lock.pinClosed === true,
    refusal,
  })
  if (answer.kind === 'password') return { method: 'password', password: answer.password }
  return answer.kind === 'pin' ? { method: 'pin', pin: answer.pin } : undefined
}

/** Adds the page's card to a proof, so that the node can recognise it from now on. */
async function introduction(
  { clientName = 'KIV', device, report }: Handshake,
  { publicKey }: ClientIdentity,
  proof: Proof,
): Promise<Frame> {
  const readDeviceKey = async () => {
    try {
      return await device?.publicKey()
    } catch (error) {
      report(`ключ устройства недоступен: ${errorMessageOf(error)}`)
      return undefined
    }
  }
  const deviceKey = proof.method === 'pin' ? undefined : await readDeviceKey()
  const client = omitNullish({ name: clientName, key: publicKey, device: deviceKey || undefined })
  return { ...proof, client }
}
