import { asNonEmptyString, omitNullish } from '@/base/values'
import { positiveNumber, textOf } from '@/client/node/readers'
import { fieldsOf, recordsIn } from '@/protocol/encoding'

export interface NodeVaultState {
  hasPin: boolean
  /** The PIN no longer opens anything, after too many wrong attempts. */
  isPinClosed: boolean
  isIdleLockOn: boolean
  /** After how long without activity the node locks. */
  idleMinutes: number
}

export interface NodeAccessClient {
  id: string
  name: string
  /** Whether this is the page itself. */
  isSelf: boolean
  /** Whether it opens the node by a device key, without a password. */
  hasDeviceKey: boolean
  /** When it was last connected, in the device's form. */
  lastSeen?: string
}

const DEFAULT_IDLE_MINUTES = 30

export function readVaultState(state: unknown): NodeVaultState {
  const { pin, pinClosed, idleLock } = fieldsOf(state)
  const { enabled, minutes } = fieldsOf(idleLock)
  return {
    hasPin: pin === true,
    isPinClosed: pinClosed === true,
    isIdleLockOn: enabled === true,
    idleMinutes: positiveNumber(minutes) ?? DEFAULT_IDLE_MINUTES,
  }
}

export const readAccessClients = (state: unknown): NodeAccessClient[] =>
  recordsIn(fieldsOf(state).clients).map(({ id, name, self, device, lastSeenAt }) => ({
    id: textOf(id),
    name: textOf(name),
    isSelf: self === true,
    hasDeviceKey: Boolean(device),
    ...omitNullish({ lastSeen: readTime(lastSeenAt) }),
  }))

function readTime(value: unknown): string | undefined {
  const text = asNonEmptyString(value) ?? positiveNumber(value)
  if (text === undefined) return undefined
  const time = new Date(text)
  return Number.isNaN(time.getTime()) ? String(text) : time.toLocaleString()
}

/** Whether the phone's background service may use the node. Undefined while that is unknown. */
export const isServiceAdmitted = (
  serviceId: string | undefined,
  clients: readonly NodeAccessClient[],
): boolean | undefined =>
  serviceId && clients.length ? clients.some(({ id }) => id === serviceId) : undefined
