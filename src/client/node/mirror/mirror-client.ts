import {
  commandDeadline,
  CONTRACT_COMMANDS,
  DEFAULT_COMMAND_DEADLINE_MS,
  REPEATABLE_COMMANDS,
} from '../../contract/tables'
import type {
  CommandAnswer,
  CommandName,
  CommandParams,
  CommandValues,
  NodeClient,
  NodeCommandOptions,
  Refusal,
  StopWatch,
  ViewName,
} from '../../contract/types'
import { Listeners } from '@/base/listeners'
import { errorMessageOf } from '@/base/errors'
import { fieldsOf } from '@/protocol/encoding'
import { CommandRefused, type NodeParams } from '../commands/command-outcome'
import { commandParams } from '../commands/command-params'
import { commandValue } from '../commands/command-values'
import { type NodeRecord, textOf } from '../readers'
import { type NodeAnnouncement, parseNodeHello } from './announcement'
import { refusalOf } from './error-codes'
import { MirrorWatches } from './mirror-watches'

const LINK_CHECK_MS = 5000

/** How the client reaches the node: the session, which encrypts frames and holds them back. */
export interface FrameTransport {
  send(frame: NodeRecord): void
  /** Resolves once the frame has left, was refused or was given up. */
  whenSent(tag: number): Promise<void>
  /** Drops a command whose frame is still held back. Returns false if there is none. */
  takeBack(tag: number): boolean
  /** Gives the link up and connects again. */
  drop(): void
  onFrame(listener: (frame: NodeRecord) => void): () => void
  onOpen(listener: (isAnotherNode: boolean) => void): () => void
}

/** The client for a local node. It keeps nothing but the last state of each watched view. */
export class MirrorClient implements NodeClient {
  readonly contract = 'kiv-client/1'
  #nextTag = 1
  #announced: NodeAnnouncement | undefined
  readonly #announcements = new Listeners('[MirrorClient] An announcement listener failed:')
  readonly #reopenings = new Listeners('[MirrorClient] A reopen listener failed:')
  readonly #pending = new Map<number, (frame: NodeRecord) => void>()
  readonly #unknownShapes = new Set<string>()
  readonly #stops: readonly StopWatch[]
  readonly #watches = new MirrorWatches({
    send: (frame) => this.transport.send(frame),
    takeTag: () => this.#nextTag++,
    supports: (view) => this.supports(view),
    supportsViewOption: (view, option) => this.supportsViewOption(view, option),
  })

  constructor(private readonly transport: FrameTransport) {
    this.#stops = [
      transport.onFrame((frame) => this.#receive(frame)),
      transport.onOpen(() => {
        this.#unknownShapes.clear()
        this.#watches.resubscribe()
        // Its listeners send the current settings. Lost commands are sent again first, since they may hold older ones.
        queueMicrotask(() => this.#reopenings.emit())
      }),
    ]
  }

  // ── What the node can do. Before its hello, everything counts as possible. ──

  supports = (name: ViewName | CommandName): boolean => {
    const offered = isCommand(name) ? this.#announced?.commands : this.#announced?.views
    return offered?.has(name) ?? true
  }
  supportsOption = (command: CommandName, option: string): boolean =>
    this.#announced?.options.get(command)?.has(option) ?? false
  supportsViewOption = (view: ViewName, option: string): boolean =>
    this.#announced?.options.get(view)?.has(option) ?? false

  onAnnounced(listener: () => void): StopWatch {
    if (this.#announced) listener()
    return this.#announcements.add(listener)
  }

  onReopen = (listener: () => void): StopWatch => this.#reopenings.add(listener)

  // ── Views and commands ──

  watch: NodeClient['watch'] = (...watched) => this.#watches.watch(...watched)

  async command<Name extends CommandName>(
    name: Name,
    params: CommandParams[Name],
    { origin = 'user', ...following }: NodeCommandOptions = {},
  ): Promise<CommandAnswer<CommandValues[Name]>> {
    if (!isCommand(name) || !this.supports(name))
      return { ok: false, code: 'unsupported', message: `Узел не умеет ${name}` }
    let nodeParams: NodeParams
    try {
      nodeParams = commandParams[name](params, this.supportsOption)
    } catch (error) {
      const code = error instanceof CommandRefused ? error.code : 'bad-params'
      return { ok: false, code, message: errorMessageOf(error) ?? '' }
    }
    // An import of a large account takes long, and giving up early would report it as failed.
    const limitMs =
      name === 'account.import' ? undefined : (commandDeadline(name) ?? DEFAULT_COMMAND_DEADLINE_MS)
    const frame = { do: CONTRACT_COMMANDS[name], ...nodeParams, origin }
    const isRepeatable = REPEATABLE_COMMANDS.has(name)
    const answer = await this.#ask(frame, limitMs, { ...following, isRepeatable })
    if (!answer) return timeout(limitMs)
    return 'err' in answer
      ? refusalOf(answer)
      : { ok: true, value: commandValue[name](fieldsOf(answer.result)) }
  }

  /** Asks the node for a sign of life, and reconnects if there is none. */
  async checkLink(withinMs = LINK_CHECK_MS): Promise<'alive' | 'dead' | 'unknown'> {
    if (!this.#announced?.commands.has('ping')) return 'unknown'
    if (await this.#ask({ do: 'ping', origin: 'auto' }, withinMs)) return 'alive'
    console.warn(
      `[MirrorClient] узел молчит ${withinMs} мс на проверку связи — рву соединение, поднимаюсь заново`,
    )
    this.transport.drop()
    return 'dead'
  }

  close(): void {
    for (const stop of this.#stops) stop()
    this.#watches.clear()
    this.#pending.clear()
  }

  /** Resolves with undefined if no answer comes in time, counted from when the frame has left. */
  async #ask(
    frame: NodeRecord,
    limitMs: number | undefined,
    following: Omit<NodeCommandOptions, 'origin'> & { isRepeatable?: boolean } = {},
  ): Promise<NodeRecord | undefined> {
    const { onAnswerLost, signal, isRepeatable } = following
    const tag = this.#nextTag++
    const cancelled = { err: tag, code: 'cancelled', message: 'Команда отозвана' }
    if (signal?.aborted) return cancelled
    let timer: ReturnType<typeof setTimeout> | undefined
    let stopFollowing: StopWatch | undefined
    const answer = new Promise<NodeRecord | undefined>((resolve) => {
      this.#pending.set(tag, resolve)
      signal?.addEventListener('abort', () => this.transport.takeBack(tag) && resolve(cancelled))
      void this.transport.whenSent(tag).then(() => {
        if (!this.#pending.has(tag)) return
        if (limitMs !== undefined) timer = setTimeout(() => resolve(undefined), limitMs)
        stopFollowing = this.transport.onOpen((isAnotherNode) => {
          // The user has connected to a different node, which must not receive this command.
          if (isAnotherNode) return resolve(undefined)
          if (isRepeatable) {
            stopFollowing?.()
            // This runs before the queued commands are sent, so that a later choice of the user replaces this one.
            return resolve(this.#ask(frame, limitMs, following))
          }
          onAnswerLost?.()
          // Without a deadline of its own, a command ends with the link.
          if (limitMs === undefined) resolve(undefined)
        })
      })
    })
    this.transport.send({ ...frame, tag })
    try {
      return await answer
    } finally {
      clearTimeout(timer)
      stopFollowing?.()
      this.#pending.delete(tag)
    }
  }

  // ── Frames from the node ──

  #receive(frame: NodeRecord): void {
    if ('hello' in frame) return this.#takeHello(fieldsOf(frame.hello))
    if ('view' in frame) return this.#watches.takeSnapshot(Number(frame.view), frame)
    if ('patch' in frame) return this.#watches.takePatch(Number(frame.patch), frame)
    if ('ok' in frame || 'err' in frame) {
      const tag = Number(frame.ok ?? frame.err)
      const settle = this.#pending.get(tag)
      if (settle) return settle(frame)
      const view = 'err' in frame && this.#watches.viewOf(tag)
      if (view)
        return console.error(
          `[MirrorClient] вид ${view}: узел отказал на подписку (${textOf(frame.code) || 'без кода'}): ${textOf(frame.message)}`,
        )
    }
    this.#nameUnknown(frame)
  }

  #takeHello(hello: NodeRecord): void {
    this.#announced = parseNodeHello(hello) ?? this.#announced
    if (!this.#announced) return
    this.#announcements.emit()
  }

  #nameUnknown(frame: NodeRecord): void {
    const fields = Object.keys(frame).sort().join(', ')
    if (this.#unknownShapes.has(fields)) return
    this.#unknownShapes.add(fields)
    console.warn(`[MirrorClient] узел прислал кадр, которого этот клиент не знает: поля ${fields}`)
  }
}

const isCommand = (name: string): name is CommandName => Object.hasOwn(CONTRACT_COMMANDS, name)

const timeout = (limitMs: number | undefined): Refusal => ({
  ok: false,
  code: 'timeout',
  message: limitMs === undefined ? 'Связь с узлом прервалась' : `Нет ответа за ${limitMs} мс`,
})
