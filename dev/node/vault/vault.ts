import { randomBytes } from 'node:crypto'
import { isFrame, Refused, textOf, type Frame } from '../frame'
import { NodeKey } from '../link/node-keys'
import { AccessList, type StoredClient } from './access-list'
import { Attempts } from './attempts'
import type { DeviceKey } from './device-key'
import { hashSecret, isSecret, type SecretHash } from './secret'

export type VaultState = 'uninitialized' | 'sealed' | 'locked' | 'unsealed'

/** What survives a restart. Secrets are hashed, and nothing is encrypted. */
export interface StoredVault {
  nodeKey: string
  isSetUp: boolean
  clients: StoredClient[]
  pinMisses: number
  idleLock: { enabled: boolean; minutes: number }
  password?: SecretHash
  pin?: SecretHash
  /** Set while the keychain entry of an older version can open the vault. */
  legacy?: { envelope: string; sealKey: SecretHash }
}

export interface VaultDeps {
  /** Called after each change, to store the vault and to tell its watchers. */
  onChange(): void
  /** Called with the id of a client whose access has ended. */
  onRevoked(client: string): void
}

const MIN_PASSWORD_LENGTH = 8
const IDLE_MINUTES = 30

/**
 * The lock of the node: its state, the ways to open it, and who may connect. Refusals are thrown as
 * `Refused`. Nothing behind this lock is encrypted.
 */
export class Vault {
  readonly key: NodeKey
  readonly access: AccessList
  state: VaultState
  /** Whether a client that the node does not know may connect to a sealed vault. */
  acceptsOrphans = false
  readonly #attempts = new Attempts()
  readonly #deps: VaultDeps
  #idleLock: StoredVault['idleLock']
  #password: SecretHash | undefined
  #pin: SecretHash | undefined
  #legacy: StoredVault['legacy']
  #idleTimer: NodeJS.Timeout | undefined

  constructor(deps: VaultDeps, stored?: StoredVault) {
    this.#deps = deps
    this.key = new NodeKey(stored?.nodeKey)
    this.access = new AccessList(stored?.clients ?? [])
    this.state = stored?.isSetUp ? 'sealed' : 'uninitialized'
    this.#attempts.pinMisses = stored?.pinMisses ?? 0
    this.#idleLock = stored?.idleLock ?? { enabled: false, minutes: IDLE_MINUTES }
    this.#password = stored?.password
    this.#pin = stored?.pin
    this.#legacy = stored?.legacy
  }

  export(): StoredVault {
    return {
      nodeKey: this.key.export(),
      isSetUp: this.state !== 'uninitialized',
      clients: this.access.clients,
      pinMisses: this.#attempts.pinMisses,
      idleLock: this.#idleLock,
      ...(this.#password && { password: this.#password }),
      ...(this.#pin && { pin: this.#pin }),
      ...(this.#legacy && { legacy: this.#legacy }),
    }
  }

  get methods(): string[] {
    return [
      ...(this.#password ? ['password'] : []),
      ...(this.access.clients.some(({ challenge }) => challenge) ? ['device'] : []),
      ...(this.#legacy ? ['legacy'] : []),
    ]
  }

  /** The state of the view "vault". */
  get view(): Frame {
    const { state, methods } = this
    return { state, methods, ...this.#pinFlags, idleLock: this.#idleLock }
  }

  /** The member "lock" of the hello. */
  get lock(): Frame {
    const orphan = this.acceptsOrphans && this.state === 'sealed'
    const legacy = this.state === 'sealed' && this.#legacy
    const { methods } = this
    return {
      orphan,
      methods,
      ...this.#pinFlags,
      ...(legacy && { legacyDevice: legacy.envelope }),
    }
  }

  get #pinFlags() {
    return { pin: this.#pin !== undefined, pinClosed: this.#attempts.isPinClosed }
  }

  /**
   * Lets a client in by its proof, and returns its id. `isSignedBy` tells whether the owner of a
   * public key signed this opening.
   */
  admit(proof: Frame, isSignedBy: (publicKey: string) => boolean): string {
    if (proof.method === 'client') {
      const client = this.access.find(proof.id)
      if (!client) throw new Refused('unknown_client')
      if (!isSignedBy(client.key)) throw new Refused('bad_signature')
      return this.#seen(client)
    }
    const card = proof.client
    if (!isFrame(card) || !textOf(card.key)) throw new Refused('bad_request', 'no client card')
    this.#checkProof(proof)
    const client = this.access.admit(card)
    if (this.state === 'unsealed') this.access.challengeDevices()
    return this.#seen(client)
  }

  #checkProof(proof: Frame): void {
    if (proof.method === 'init') {
      if (this.state !== 'uninitialized') throw new Refused('initialized')
      this.#password = hashNewPassword(proof.password)
      return this.#open()
    }
    if (this.state === 'uninitialized') throw new Refused('uninitialized')
    if (proof.method === 'password') {
      this.#checkPassword(proof.password)
      return this.#open()
    }
    if (proof.method === 'pin') {
      this.#checkPin(proof.pin)
      // The PIN proves who is asking, but cannot open a vault that was closed by a restart.
      if (this.state === 'locked') this.#open()
      return
    }
    if (proof.method !== 'orphan' || this.lock.orphan !== true) throw new Refused('bad_proof')
    this.acceptsOrphans = false
  }

  #seen(client: StoredClient): string {
    client.lastSeenAt = new Date().toISOString()
    this.#deps.onChange()
    return client.id
  }

  /** Carries out a command "vault.…" or "access.…", except for the wipe. */
  command(name: string, params: Frame, client: string): Frame {
    const run = this.#commands[name]
    if (!run) throw new Refused('unknown_command')
    run(params, client)
    this.#deps.onChange()
    return { state: this.state, methods: this.methods }
  }

  readonly #commands: Record<string, (params: Frame, client: string) => void> = {
    'vault.unseal': (params, client) => {
      this.#require('sealed')
      if (textOf(params.sealKey)) {
        if (!this.#legacy || !isSecret(textOf(params.sealKey), this.#legacy.sealKey))
          throw new Refused('bad_proof')
      } else if (textOf(params.key)) {
        if (!this.access.opensByDevice(client, textOf(params.key))) throw new Refused('bad_proof')
      } else this.#checkPassword(params.password)
      this.#open()
    },
    'vault.unlock': (params) => {
      this.#require('locked')
      if (params.pin === undefined) this.#checkPassword(params.password)
      else this.#checkPin(params.pin)
      this.#open()
    },
    'vault.lock': () => {
      this.#require('unsealed')
      this.close('locked')
    },
    'vault.password': ({ password, newPassword }) => {
      this.#require('unsealed')
      if (this.#password) this.#checkPassword(password)
      this.#password = hashNewPassword(newPassword)
    },
    'vault.pin': ({ password, pin }) => {
      this.#require('unsealed')
      this.#checkPassword(password)
      if (pin !== '' && !/^\d{4}$/.test(textOf(pin))) throw new Refused('bad_request')
      this.#pin = pin === '' ? undefined : hashSecret(textOf(pin))
      // Without a PIN, a locked node would ask for the whole password after each pause.
      if (!this.#pin) this.#idleLock = { ...this.#idleLock, enabled: false }
      this.touch()
    },
    'vault.idleLock': ({ enabled, minutes, password }) => {
      this.#require('unsealed')
      if (typeof enabled !== 'boolean' || typeof minutes !== 'number' || !(minutes > 0))
        throw new Refused('bad_request')
      const now = this.#idleLock
      const weakens = now.enabled && (!enabled || minutes > now.minutes)
      if (weakens) this.#checkPassword(password)
      if (enabled && !this.#pin) throw new Refused('no_pin')
      this.#idleLock = { enabled, minutes }
      this.touch()
    },
    'access.grant': ({ password, key, name }) => {
      this.#require('unsealed')
      this.#checkPassword(password)
      if (!textOf(key)) throw new Refused('bad_request')
      this.access.admit({ key, name })
    },
    'access.revoke': ({ password, client }) => {
      this.#require('unsealed')
      this.#checkPassword(password)
      if (!this.access.remove(client)) throw new Refused('not_found')
      this.#deps.onRevoked(textOf(client))
    },
  }

  /** Throws unless the vault may be wiped: while it is open, that takes the lock password. */
  checkWipe(password: unknown): void {
    if (this.state === 'unsealed' || password !== undefined) this.#checkPassword(password)
  }

  /** Tells the vault that its user did something, which restarts the idle lock. */
  touch(): void {
    clearTimeout(this.#idleTimer)
    if (this.state !== 'unsealed' || !this.#idleLock.enabled) return
    this.#idleTimer = setTimeout(() => this.close('locked'), this.#idleLock.minutes * 60_000)
    this.#idleTimer.unref()
  }

  close(state: 'locked' | 'sealed'): void {
    if (this.state === 'uninitialized') return
    clearTimeout(this.#idleTimer)
    this.state = state
    this.#deps.onChange()
  }

  #open(): void {
    this.state = 'unsealed'
    this.access.challengeDevices()
    this.touch()
  }

  #require(state: VaultState): void {
    if (this.state !== state) throw new Refused(this.state)
  }

  #checkPassword(password: unknown): void {
    this.#attempts.checkPassword(password, this.#password)
  }

  #checkPin(pin: unknown): void {
    try {
      this.#attempts.checkPin(pin, this.#pin)
    } finally {
      this.#deps.onChange() // The misses must outlive a restart.
    }
  }

  /** Takes the password away, as in a vault that only ever opened by a device's key. */
  removePassword(): void {
    this.#password = undefined
    this.#deps.onChange()
  }

  /** Turns this into a vault of an older version: no password, no clients, one keychain entry. */
  makeLegacy(device: DeviceKey): void {
    const sealKey = randomBytes(32).toString('base64')
    this.#legacy = { envelope: device.sealLegacy(sealKey), sealKey: hashSecret(sealKey) }
    this.#password = undefined
    this.access.clients.length = 0
    this.acceptsOrphans = true
    this.close('sealed')
  }
}

function hashNewPassword(password: unknown): SecretHash {
  if (typeof password !== 'string') throw new Refused('password_required')
  if (Array.from(password).length < MIN_PASSWORD_LENGTH) throw new Refused('weak_password')
  return hashSecret(password)
}
