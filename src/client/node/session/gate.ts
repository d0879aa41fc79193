import { Listeners } from '@/base/listeners'
import { readLocalStorage, writeLocalStorage } from '@/platform/local-storage'

const PROFILE_SEEN_KEY = 'kiv.node.profileSeen'

/** Why the node has refused an attempt. */
export interface GateRefusal {
  code: string
  /** How long to wait before the next attempt. */
  retryAfterMs?: number
}

interface Refused {
  refusal?: GateRefusal | undefined
}

interface PinState {
  /** Whether a PIN is set. */
  pin: boolean
  /** Whether the PIN no longer opens anything, after too many wrong attempts. */
  pinClosed: boolean
}

/** How far the page has got with its local node. */
export type NodeGateState =
  | { kind: 'connecting' | 'open' | 'node-changed' }
  | ({ kind: 'uninitialized' | 'needs-password' } & Refused)
  | ({ kind: 'unknown-client' | 'locked' } & PinState & Refused)
  | ({ kind: 'sealed'; methods: readonly string[] } & Refused)

export type NodeGateAnswer =
  | { kind: 'init' | 'password' | 'set-password'; password: string }
  | { kind: 'pin'; pin: string }
  | { kind: 'forget' | 'reconnect' | 'wipe' }

/** The states in which the node waits for the user. */
export const PROMPT_KINDS: ReadonlySet<NodeGateState['kind']> = new Set([
  'uninitialized',
  'sealed',
  'locked',
  'unknown-client',
  'node-changed',
  'needs-password',
])

/** The state of the link to the local node, and the question that the node asks the user. */
export class NodeGate {
  #current: NodeGateState = { kind: 'connecting' }
  #waiting: ((answer: NodeGateAnswer | undefined) => void) | undefined
  #profilePresent: boolean | undefined
  readonly #profileRemembered = readLocalStorage(PROFILE_SEEN_KEY) === '1'
  readonly #listeners = new Listeners<[state: NodeGateState]>('[nodeGate] A listener failed:')
  readonly #wipeListeners = new Listeners('[nodeGate] A wipe listener failed:')

  state = (): NodeGateState => this.#current
  isAsking = (): boolean => PROMPT_KINDS.has(this.#current.kind)

  /** Undefined until the node has said whether it holds an identity. */
  hasProfile = (): boolean | undefined => this.#profilePresent
  /** What the node said last, if need be on an earlier visit. */
  profileExpected = (): boolean => this.#profilePresent ?? this.#profileRemembered

  setHasProfile(present: boolean): void {
    writeLocalStorage(PROFILE_SEEN_KEY, present ? '1' : undefined)
    if (present === this.#profilePresent) return
    this.#profilePresent = present
    this.#listeners.emit(this.#current)
  }

  /** Calls the listener now and after each change, also of `hasProfile`. */
  onChange(listener: (state: NodeGateState) => void): () => void {
    const stop = this.#listeners.add(listener)
    listener(this.#current)
    return stop
  }

  set(state: NodeGateState): void {
    this.#current = state
    this.#listeners.emit(state)
  }

  /** Asks the user, and resolves with undefined if the question is withdrawn. */
  ask(state: NodeGateState): Promise<NodeGateAnswer | undefined> {
    this.cancel()
    const answer = new Promise<NodeGateAnswer | undefined>((resolve) => (this.#waiting = resolve))
    this.set(state)
    return answer
  }

  supply = (answer: NodeGateAnswer): void => this.#settle(answer)
  cancel = (): void => this.#settle(undefined)

  /** Calls the listener when the node has erased its account because the user asked for that here. */
  onWiped = (listener: () => void): (() => void) => this.#wipeListeners.add(listener)
  noteWiped = (): void => this.#wipeListeners.emit()

  /** Sets the empty node up under a lock password. Resolves with the reason if that fails. */
  initialize(password: string): Promise<GateRefusal | undefined> {
    const before = this.#current
    if (before.kind === 'open') return Promise.resolve(undefined)
    if (before.kind !== 'uninitialized') return Promise.resolve({ code: before.kind })
    return new Promise((resolve) => {
      const stop = this.#listeners.add((state) => {
        if (state === before || state.kind === 'connecting') return
        stop()
        if (state.kind === 'open') resolve(undefined)
        else resolve(('refusal' in state && state.refusal) || { code: state.kind })
      })
      this.supply({ kind: 'init', password })
    })
  }

  whenOpen(): Promise<void> {
    if (this.#current.kind === 'open') return Promise.resolve()
    return new Promise((resolve) => {
      const stop = this.#listeners.add(({ kind }) => {
        if (kind !== 'open') return
        stop()
        resolve()
      })
    })
  }

  #settle(answer: NodeGateAnswer | undefined): void {
    const resolve = this.#waiting
    this.#waiting = undefined
    resolve?.(answer)
  }
}

export const nodeGate = new NodeGate()
