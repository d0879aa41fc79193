import { errorMessageOf } from '@/base/errors'
import { Listeners } from '@/base/listeners'
import { sleep } from '@/base/sleep'
import { isRecord } from '@/protocol/encoding'
import type { NodeVaultResult } from '../current-node'
import {
  announcementOf,
  type Frame,
  type LinkHello,
  parseLinkHello,
  SESSION_TAG_BASE,
} from '../link/frames'
import { type SealedChannel, verifyNodeKex } from '../link/sealed-channel'
import { createClientIdentity } from './client-keys'
import type { GateRefusal } from './gate'
import { openSession } from './open-session'
import { openVault } from './open-vault'
import { SentMarks } from './sent-marks'
import {
  type Handshake,
  HandshakeSuperseded,
  type NodeAnswer,
  type SessionDeps,
} from './session-types'

const LONGEST_PAUSE_S = 30
/**
 * If the node sends no hello or answer within this time, it counts as hung. An open session is
 * checked by pings.
 */
const SILENCE_LIMIT_MS = 25_000

type VaultView = 'vault' | 'access'

interface Observer {
  view: VaultView
  onState: (state: unknown) => void
}

/** The keys of the link were dropped before a frame could be sealed. */
class ChannelGone extends Error {
  override readonly name = 'ChannelGone'
}

/**
 * An authenticated, encrypted session with the local node. It lives as long as the page: while the
 * link is down or the node is locked, frames wait here.
 */
export class NodeSession {
  readonly #frames = new Listeners<[frame: Frame]>('[nodeFacade] A frame listener failed:')
  readonly #opens = new Listeners<[isAnotherNode: boolean]>('[nodeFacade] An open listener failed:')
  readonly #marks = new SentMarks()
  readonly #pending = new Map<number, (answer: NodeAnswer | undefined) => void>()
  readonly #observers = new Map<number, Observer>()

  /** Rises with each hello and when the link is reset. */
  #handshake = 0
  /** The link that is up, or else the next one. */
  #newestLink = 0
  /** The link whose frames are handled. Behind the newest while those of a closed link remain. */
  #link = 0
  #isSocketOpen = false
  #isOpen = false
  #channel: SealedChannel | undefined
  #hello: LinkHello | undefined
  #queue: Frame[] = []
  /** The tags of the watches sent since the session opened. */
  readonly #watchesSent = new Set<unknown>()
  #lastNodeKey: string | undefined
  #nextTag = SESSION_TAG_BASE
  #vaultTag = 0
  #vaultState: Frame | undefined
  /** The handshake in which the user is asked to open a vault that was closed in an open session. */
  #vaultAttempt: number | undefined
  /** How often the link was given up or an opening refused since a session was open. */
  #failures = 0
  /** Runs while the page waits for a frame of the node. */
  #silence: ReturnType<typeof setTimeout> | undefined
  #sending: Promise<unknown> = Promise.resolve()
  #receiving: Promise<unknown> = Promise.resolve()

  constructor(private readonly deps: SessionDeps) {
    const { inner, gate } = deps
    inner.onFrame((frame) => {
      clearTimeout(this.#silence)
      this.#receive(() => this.#takeFrame(frame))
    })
    inner.onOpen(() => {
      this.#isSocketOpen = true
      this.#expectFrame()
    })
    inner.onClose(() => {
      // From now on frames are queued, but those that had arrived are still handled: the answer to a
      // wipe comes just before the node closes the link.
      this.#isSocketOpen = false
      clearTimeout(this.#silence)
      const next = this.#newestLink + 1
      this.#receive(() => this.#reset(next))
      this.#newestLink = next
    })
    gate.onChange(() => {
      if (gate.isAsking()) this.#refuseQueuedCommands()
    })
  }

  /** Sends a frame of the client contract, now or when the session is open. */
  send(frame: Frame): void {
    if (this.deps.gate.isAsking() && isCommand(frame)) return this.#refuse(frame)
    if (!this.#canSend()) return void this.#queue.push(frame)
    if ('watch' in frame) this.#watchesSent.add(frame.tag)
    this.#seal(frame).then(
      () => this.#marks.mark(frame),
      (error: unknown) => {
        if (error instanceof ChannelGone) {
          this.#queue.push(frame)
          return this.#report('кадр ждёт нового соединения: ключи канала сняты')
        }
        this.#marks.mark(frame)
        this.#report(`кадр не ушёл: ${errorMessageOf(error)}`)
      },
    )
  }

  takeBack(tag: number): boolean {
    const waiting = this.#queue.find((frame) => isCommand(frame) && frame.tag === tag)
    if (!waiting) return false
    this.#queue = this.#queue.filter((frame) => frame !== waiting)
    this.#marks.mark(waiting)
    return true
  }

  whenSent = (tag: number): Promise<void> => this.#marks.whenSent(tag)
  onFrame = (listener: (frame: Frame) => void): (() => void) => this.#frames.add(listener)
  /** Calls the listener each time the session opens, also after the node was unlocked. */
  onOpen = (listener: (isAnotherNode: boolean) => void): (() => void) => this.#opens.add(listener)

  /** Gives the link up and connects again. */
  drop = (): void => {
    const pauseMs = this.#isOpen ? 0 : this.#nextPause()
    this.#isSocketOpen = false
    clearTimeout(this.#silence)
    this.#reset(++this.#newestLink)
    this.deps.inner.drop(pauseMs)
  }

  /** Runs a command of the node's lock, which also works while the node is locked. */
  async vault(command: string, params: object): Promise<NodeVaultResult> {
    if (!this.#channel) return { ok: false, code: 'not_connected' }
    const answer = await this.#request({ do: command, ...params }, 'user')
    if (!answer) return { ok: false, code: 'not_connected' }
    return answer.ok ? answer : { ok: false, ...answer.refusal }
  }

  observe(view: VaultView, onState: (state: unknown) => void): () => void {
    const tag = this.#nextTag++
    this.#observers.set(tag, { view, onState })
    if (view === 'vault') {
      if (this.#vaultState) onState(this.#vaultState)
    } else if (this.#isOpen) this.#sealQuietly({ watch: view, tag, origin: 'user' })
    return () => {
      this.#observers.delete(tag)
      if (view !== 'vault' && this.#isOpen) this.#sealQuietly({ unwatch: tag })
    }
  }

  // ── Sending ──

  #isLinkUp = (): boolean => this.#isSocketOpen && this.#link === this.#newestLink

  #canSend = (): boolean =>
    this.#isOpen && this.#isLinkUp() && this.deps.gate.state().kind === 'open'

  /** All sealed frames leave through one chain, in the order of their counters. */
  #seal(frame: Frame): Promise<void> {
    const channel = this.#channel
    const sent = this.#sending.then(async () => {
      if (!channel || channel !== this.#channel || !this.#isLinkUp()) throw new ChannelGone()
      const enc = await channel.seal(frame)
      if (channel !== this.#channel || !this.#isLinkUp()) throw new ChannelGone()
      this.deps.inner.send({ enc })
    })
    this.#sending = sent.catch(() => {})
    return sent
  }

  /** For frames that the next session sends again anyway. */
  #sealQuietly = (frame: Frame): void => void this.#seal(frame).catch(() => {})

  /** Resolves with undefined if the link goes before the answer comes. */
  #request(frame: Frame, origin: 'user' | 'auto'): Promise<NodeAnswer | undefined> {
    const tag = this.#nextTag++
    const answer = this.#awaitAnswer(tag)
    this.#seal({ tag, origin, ...frame }).catch(() => this.#answer(tag, undefined))
    return answer
  }

  #awaitAnswer = (tag: number): Promise<NodeAnswer | undefined> =>
    new Promise((resolve) => this.#pending.set(tag, resolve))

  #answer(tag: number, answer: NodeAnswer | undefined): boolean {
    const resolve = this.#pending.get(tag)
    this.#pending.delete(tag)
    resolve?.(answer)
    return resolve !== undefined
  }

  #refuse(frame: Frame): void {
    this.#marks.mark(frame)
    this.#frames.emit({ err: frame.tag, code: 'sealed', message: 'Узел закрыт: нужен пароль' })
  }

  #refuseQueuedCommands(): void {
    const commands = this.#queue.filter(isCommand)
    if (!commands.length) return
    this.#queue = this.#queue.filter((frame) => !isCommand(frame))
    for (const frame of commands) this.#refuse(frame)
  }

  /** Sends what has waited, except for the watches that the open listeners have just sent again. */
  #flushQueue(isAnotherNode: boolean): void {
    const frames = this.#queue
    this.#queue = []
    this.#watchesSent.clear()
    this.#opens.emit(isAnotherNode)
    for (const frame of frames)
      if (!('watch' in frame && this.#watchesSent.has(frame.tag))) this.send(frame)
  }

  // ── Receiving ──

  /** Handles one thing at a time, in the order of arrival, and skips what an older link brought. */
  #receive(handle: () => unknown): void {
    const link = this.#newestLink
    this.#receiving = this.#receiving.then(async () => {
      if (link !== this.#link) return
      try {
        await handle()
      } catch (error) {
        this.#report(`кадр узла не обработан: ${errorMessageOf(error)}`)
      }
    })
  }

  async #takeFrame(received: unknown): Promise<void> {
    if (!isRecord(received)) return
    if (typeof received.enc !== 'string') {
      if (this.#channel) return this.#giveUp('узел ответил открытым кадром в собранном канале')
      if ('hello' in received) this.#takeHello(received.hello)
      return
    }
    if (!this.#channel) return this.#giveUp('шифрованный кадр до обмена ключами')
    let frame: unknown
    const channel = this.#channel
    try {
      frame = await channel.open(received.enc)
    } catch {
      return this.#giveUp('кадр узла не расшифровался')
    }
    if (isRecord(frame) && channel === this.#channel) this.#takeOpened(frame)
  }

  #takeOpened(frame: Frame): void {
    const tag = Number(frame.ok ?? frame.err)
    if (('ok' in frame || 'err' in frame) && this.#answer(tag, answerOf(frame))) return
    if ('view' in frame) {
      const viewTag = Number(frame.view)
      const state = isRecord(frame.state) ? frame.state : {}
      if (viewTag === this.#vaultTag) return this.#takeVaultState(state)
      const observer = this.#observers.get(viewTag)
      if (observer) return observer.onState(state)
    }
    if (this.#isOpen) this.#frames.emit(frame)
  }

  #takeHello(frame: unknown): void {
    const hello = parseLinkHello(frame)
    if (!hello)
      return this.#report('узел не назвал свой ключ: этот клиент говорит с узлом docs/134 и новее')
    this.#hello = hello
    const announcement = announcementOf(frame)
    if (announcement) this.#frames.emit({ hello: announcement })
    this.deps.gate.setHasProfile(hello.hasProfile)
    void this.#run('рукопожатие не состоялось', ++this.#handshake, (handshake) =>
      this.#shakeHands(handshake),
    )
  }

  // ── The link ──

  #report = (text: string): void => this.deps.onRefused(text)

  #reset(nextLink: number): void {
    this.#link = nextLink
    this.#handshake++
    this.#channel = undefined
    this.#isOpen = false
    for (const tag of this.#pending.keys()) this.#answer(tag, undefined)
    const { gate } = this.deps
    gate.cancel()
    gate.set({ kind: 'connecting' })
  }

  #giveUp(reason: string): void {
    this.#report(reason)
    this.drop()
  }

  #expectFrame(): void {
    clearTimeout(this.#silence)
    this.#silence = setTimeout(
      () => this.#giveUp('узел не ответил на рукопожатие'),
      this.deps.silenceLimitMs ?? SILENCE_LIMIT_MS,
    )
  }

  #nextPause = (): number => Math.min(2 ** this.#failures++, LONGEST_PAUSE_S) * 1000

  // ── The handshake ──

  async #run(
    failure: string,
    generation: number,
    steps: (handshake: Handshake) => Promise<void>,
  ): Promise<void> {
    const check = (): void => {
      if (generation !== this.#handshake) throw new HandshakeSuperseded()
    }
    const settled = (answer: NodeAnswer | undefined): NodeAnswer => {
      check()
      if (!answer) throw new HandshakeSuperseded()
      return answer
    }
    const expectAnswer = (): void => {
      check()
      // The keys of a closed link mean nothing to the next one.
      if (!this.#isLinkUp()) throw new HandshakeSuperseded()
      this.#expectFrame()
    }
    const { gate, keys, device, clientName, inner } = this.deps
    try {
      await steps({
        gate,
        keys,
        device,
        ...(clientName && { clientName }),
        hello: this.#hello!,
        report: this.#report,
        check,
        ask: async (question) => {
          const given = await gate.ask(question)
          check()
          // Another question has taken its place.
          if (!given) throw new HandshakeSuperseded()
          return given
        },
        request: async (frame, origin = 'user') => {
          expectAnswer()
          return settled(await this.#request(frame, origin))
        },
        open: async (channel, proof) => {
          const sealed = await channel.seal(proof)
          expectAnswer()
          const answer = this.#awaitAnswer(0)
          inner.send({ do: 'session.open', tag: 0, key: channel.publicKey, proof: sealed })
          this.#channel = channel
          const result = settled(await answer)
          // After a refusal the next attempt travels in the open, under new keys.
          if (!result.ok) this.#channel = undefined
          return result
        },
        reconnect: this.drop,
        pause: async ({ retryAfterMs }: GateRefusal) => {
          await sleep(retryAfterMs ?? this.#nextPause())
          check()
        },
      })
    } catch (error) {
      if (!(error instanceof HandshakeSuperseded))
        this.#report(`${failure}: ${errorMessageOf(error)}`)
    }
  }

  async #shakeHands(handshake: Handshake): Promise<void> {
    const { gate, keys, hello, ask, check } = handshake
    if (!(await verifyNodeKex(hello.nodeKey, hello.kexRaw, hello.kexSig))) {
      this.#report('подпись узла над обменом не сошлась')
      return gate.set({ kind: 'connecting' })
    }
    let identity = await keys.load()
    check()
    if (identity?.nodeKey && identity.nodeKey !== hello.nodeKey) {
      const answer = await ask({ kind: 'node-changed' })
      if (answer.kind !== 'forget') return
      await keys.forget()
      identity = undefined
    }
    if (!identity) {
      identity = await createClientIdentity()
      await keys.save(identity)
    }
    const opened = await openSession(handshake, identity)
    if (!opened) return
    const { result, password } = opened
    const id = typeof result.client === 'string' ? result.client : (identity.id ?? '')
    // Nothing is written for a node that is known already: on a full disk, it must open all the same.
    if (id !== identity.id || hello.nodeKey !== identity.nodeKey)
      await keys.save({ ...identity, id, nodeKey: hello.nodeKey })
    check()
    if (password) await this.#vouchForService(handshake, password)

    // Another tab may open the vault while this one asks the user.
    if (result.state !== 'unsealed') this.#watchVault()
    const { epk } = isRecord(result.device) ? result.device : {}
    const isVaultOpen = await openVault(handshake, {
      state: typeof result.state === 'string' ? result.state : '',
      epk: typeof epk === 'string' ? epk : undefined,
      lock: hello.lock,
    })
    check()
    if (isVaultOpen) this.#declareOpen(hello.nodeKey)
  }

  /** The password that the user has just typed also lets the phone's background service in. */
  async #vouchForService({ request }: Handshake, password: string): Promise<void> {
    try {
      const service = await this.deps.vouchForService?.()
      if (!service) return
      const { key, name } = service
      const answer = await request({ do: 'access.grant', password, key, name })
      if (answer.ok) return await this.deps.serviceIsIn?.()
      const { refusal, message } = answer
      console.warn('[facadeSession] узел не впустил службу:', refusal.code, message)
    } catch (error) {
      if (error instanceof HandshakeSuperseded) throw error
      console.warn('[facadeSession] за службу поручиться не вышло:', error)
    }
  }

  #watchVault(): void {
    this.#vaultTag = this.#nextTag++
    this.#sealQuietly({ watch: 'vault', tag: this.#vaultTag, origin: 'auto' })
  }

  #declareOpen(nodeKey: string): void {
    this.#watchVault()
    for (const [tag, { view }] of this.#observers)
      if (view !== 'vault') this.#sealQuietly({ watch: view, tag, origin: 'auto' })

    const isAnotherNode = this.#lastNodeKey !== undefined && this.#lastNodeKey !== nodeKey
    this.#lastNodeKey = nodeKey
    if (isAnotherNode) this.#forgetQueue()
    this.#failures = 0
    this.#isOpen = true
    this.#resume(isAnotherNode)
  }

  #resume(isAnotherNode = false): void {
    this.deps.gate.set({ kind: 'open' })
    this.#flushQueue(isAnotherNode)
  }

  #forgetQueue(): void {
    const frames = this.#queue
    this.#queue = []
    for (const frame of frames) this.#marks.mark(frame)
    if (frames.length)
      this.#report(`узел сменился: ${frames.length} кадр(ов) прежнего узла не отправлено`)
  }

  // ── The vault of an open session ──

  #takeVaultState(state: Frame): void {
    this.#vaultState = state
    for (const { view, onState } of this.#observers.values()) if (view === 'vault') onState(state)
    const { gate } = this.deps
    if (state.state === 'unsealed') {
      // Another tab has unlocked it, so this one need not ask any more.
      if (gate.state().kind === 'locked' || gate.state().kind === 'sealed') {
        if (!this.#isOpen) return gate.supply({ kind: 'reconnect' })
        this.#handshake++
        gate.cancel()
        this.#resume()
      }
      return
    }
    if (!this.#isOpen || (state.state !== 'locked' && state.state !== 'sealed')) return
    // The state also comes again while an attempt of the user is on its way.
    const generation = this.#handshake
    if (this.#vaultAttempt === generation) return
    this.#vaultAttempt = generation
    const lockState = state.state
    // Nothing may leave while the device's own key is being tried.
    if (lockState === 'sealed') gate.set({ kind: 'connecting' })
    void this.#run('узел не открылся', generation, async (handshake) => {
      const lock = { ...state, methods: this.#methodsOf(state) }
      if (!(await openVault(handshake, { state: lockState, lock }))) return
      handshake.check()
      if (gate.state().kind !== 'open') this.#resume()
    }).finally(() => {
      if (this.#vaultAttempt === generation) this.#vaultAttempt = undefined
    })
  }

  /** How the vault can be opened. There is always the password, or the user could only erase it. */
  #methodsOf({ methods }: Frame): unknown {
    const known = methods ?? this.#hello?.lock.methods
    return Array.isArray(known) && known.length ? known : ['password']
  }
}

const isCommand = (frame: Frame): boolean =>
  typeof frame.do === 'string' && typeof frame.tag === 'number'

function answerOf(frame: Frame): NodeAnswer {
  if ('ok' in frame) return { ok: true, result: isRecord(frame.result) ? frame.result : {} }
  const { code, message, retryAfterMs } = frame
  return {
    ok: false,
    message: typeof message === 'string' ? message : '',
    refusal: {
      code: typeof code === 'string' && code ? code : 'refused',
      ...(typeof retryAfterMs === 'number' && retryAfterMs > 0 && { retryAfterMs }),
    },
  }
}
