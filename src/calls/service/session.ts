import type { SealedEvent } from '@/chat/send/sealing'
import { spotOf } from '@/protocol/events/calls'
import type { ProtocolEvent } from '@/protocol/types'
import type { LocalStreamHandle } from '../audio/types'
import type { LinkTrouble, Mesh } from '../mesh/types'
import { GREETING_MS, JOINT_ENTRY_MS } from './call-timing'
import type { CallMedia, CallParticipant, KeptChoices, ObservedCall } from './types'

/** How the user has answered or joined a call. */
export interface Answer {
  readonly call: ObservedCall
  /** Whether a new call takes its place if it turns out to be over. */
  readonly orNew: boolean
}

/** The time in which people have talked in a call, in milliseconds. */
export interface Talk {
  readonly from: number
  readonly to: number
}

/** A call that was cut off while others took part in it. */
export interface InterruptedCall {
  readonly chatId: string
  readonly cid: string
  readonly media: CallMedia
  /** Our DID in the call. */
  readonly did: string
  /** Whom the attempts to restore it call: those who have neither hung up nor declined. */
  peers: readonly string[]
  /** Everybody who took part. */
  readonly roster: readonly string[]
  readonly talk: Talk
  /** When we noticed that it was cut off. */
  readonly at: number
  /** When the attempts to restore it end. */
  readonly until: number
  lastAttemptAt: number
  /** The id of the last attempt to restore it that nobody has answered. */
  lastAttempt?: string
  /**
   * Whether the microphone was refused. From then on, nothing asks for it again before the user returns
   * to the call themselves.
   */
  needsUser?: boolean
  /** The spots to which a connection had worked. */
  readonly reached: ReadonlySet<string>
  /** How the user took part, which a redial must keep. */
  readonly kept: KeptChoices
  /** Whether another device or tab of ours was in it, and logs its end. */
  readonly isTakenOver?: boolean
  /** Removes the note that is kept of the call on disk. */
  readonly dropNote: (() => void) | undefined
}

/**
 * A call that we left before others did. The last one out logs the summary, but if all hang up
 * at the same moment, each of them sees somebody else who is still there.
 */
export interface LeftCall {
  readonly chatId: string
  readonly cid: string
  readonly summary: ProtocolEvent | SealedEvent
  /** The spots that are still in the call, and when each was last heard. */
  readonly others: Map<string, number>
  /** When at least two devices were last heard in the call, since we left it. */
  lastHeard?: number
  /** From when on (epoch ms) the call counts as over, if nobody is heard in it until then. */
  overAt: number
}

/**
 * A call that the user has declined or left, was in elsewhere, or may not join as a reader. The chat's `CallCompany` tells
 * whether others are in it.
 */
export interface CallOfOthers extends Pick<ObservedCall, 'cid' | 'media' | 'at' | 'own'> {
  /** In milliseconds. Only if they have declined it. */
  readonly declinedAt?: number
}

/** Who is in a chat's latest call, as far as this page hears. */
export interface CallCompany {
  readonly cid: string
  /** Since when (epoch ms) this page has listened to it without a gap. */
  readonly since: number
  /** When each device was last heard, by spot. */
  readonly heardAt: Map<string, number>
}

export interface SessionOptions {
  chatId: string
  cid: string
  media: CallMedia
  /** Our DID for the whole call. */
  did: string
  device: string
  startedAt: number
  /** Undefined if this device starts the call. */
  answer: Answer | undefined
  listenOnly: boolean
  isMuted: boolean
  microphone: LocalStreamHandle | undefined
  /** The call that was cut off and that this one restores. */
  restores: InterruptedCall | undefined
  /** Whether the chat has other people. Without any, the user's own devices can still call each other. */
  hasPeers: boolean
  turn: number
}

/** The call that this page is in, with everything that has to be released after it. */
export class CallSession {
  readonly chatId: string
  readonly cid: string
  readonly media: CallMedia
  readonly did: string
  readonly device: string
  readonly spot: string
  readonly startedAt: number
  readonly enteredAt = Date.now()
  readonly answer: Answer | undefined
  /** Whether this device has started the call, or has taken it over from another tab before anybody answered. */
  readonly isInitiator: boolean
  readonly listenOnly: boolean
  readonly everyone: Set<string>
  readonly participants = new Map<string, CallParticipant>()
  readonly streams = new Map<string, MediaStream>()
  /**
   * Those who have hung up or declined, and have not been heard in the call since. If it is cut off, they are not called
   * back.
   */
  readonly leavers = new Set<string>()
  /** The members who have declined the call. */
  readonly decliners = new Set<string>()
  readonly restores: InterruptedCall | undefined
  /**
   * Orders the user's devices if they have moved the call between them: the one with the highest turn keeps it, and the
   * others leave. 0 if no other device had been in the call before this one.
   */
  readonly turn: number
  /** Whether the chat had other people when this device entered the call. */
  readonly hadPeers: boolean
  /** The spots to which a connection has worked, in this call or in the one that it restores. */
  readonly reached: Set<string>

  /** When the others were told of us. */
  announcedAt = 0
  isMuted: boolean
  mesh: Mesh | undefined
  /** Resolves once the call has been offered to the chat. */
  offering: Promise<void> | undefined
  /** Another call of the same chat with a greater id, and when it was first heard of. */
  rival: { cid: string; since: number } | undefined
  /** Replaces the note that is kept of the call on disk, or removes it if called without a new one. */
  writeNote: ((note?: unknown) => void) | undefined
  /** The end of our call for the case that the page is closed before anybody answers. */
  lastEnd: SealedEvent | undefined
  /** Whether somebody else has logged the end of the call while this device was in it. */
  isEndLogged = false
  /** When a member reported that the call is full, in milliseconds. Undefined if none has. */
  fullSince: number | undefined
  /** Why the last connection failed. */
  trouble: LinkTrouble | undefined

  /** When the first connection in the call worked, ours or that of others, and when our last one was lost. */
  #talkSince: number | undefined
  #talkUntil: number | undefined
  #microphone: LocalStreamHandle | undefined
  readonly #timers = new Set<ReturnType<typeof setTimeout>>()

  constructor(options: SessionOptions) {
    this.chatId = options.chatId
    this.cid = options.cid
    this.media = options.media
    this.did = options.did
    this.device = options.device
    this.spot = spotOf(options.did, options.device)
    this.startedAt = options.startedAt
    this.answer = options.answer
    this.isInitiator = !options.answer || options.answer.call.isUnanswered === true
    this.listenOnly = options.listenOnly
    this.everyone = new Set([options.did])
    this.isMuted = options.isMuted
    this.restores = options.restores
    this.turn = options.turn
    this.hadPeers = options.hasPeers
    this.reached = new Set(options.restores?.reached)
    this.#microphone = options.microphone
  }

  get microphone(): LocalStreamHandle | undefined {
    return this.#microphone
  }

  get others(): CallParticipant[] {
    return [...this.participants.values()].filter(({ spot }) => spot !== this.spot)
  }

  /**
   * The talk so far, without the time in which the call rang, or in which the others had vanished already.
   * Until it is known when the talk began, this is the time since the call began.
   */
  get talk(): Talk {
    const isConnected = this.others.some(({ state }) => state === 'connected')
    const to = (isConnected ? undefined : this.#talkUntil) ?? Date.now()
    return { from: this.#talkSince ?? this.startedAt, to }
  }

  /** How long people have talked, in whole seconds. Undefined if that is not known. */
  get secondsTalked(): number | undefined {
    // Rounded down, or the beginning would move back each time that the participants tell it to each other.
    return this.#talkSince && Math.floor((Date.now() - this.#talkSince) / 1000)
  }

  /**
   * Notes that people have talked since this time. The earliest one counts, so that all participants show and log the
   * same length. Returns whether it is news.
   */
  noteTalk(since: number): boolean {
    const earliest = Math.max(Math.min(since, this.#talkSince ?? since), this.startedAt)
    if (earliest === this.#talkSince) return false
    this.#talkSince = earliest
    return true
  }

  /**
   * The people whom this call is meant to bring back, as long as nobody has answered it. The other members of
   * the chat are not told of it.
   */
  get addressees(): readonly string[] | undefined {
    return this.isInitiator && this.everyone.size === 1 ? this.restores?.peers : undefined
  }

  /**
   * How long others may take to greet us. Whoever has heard the call's offer has heard everybody who entered before, so
   * only those can still be missing who enter at this moment.
   */
  get greetingMs(): number {
    return this.answer?.call.offeredBy ? JOINT_ENTRY_MS : GREETING_MS
  }

  get choices(): KeptChoices {
    const hasCamera = Boolean(this.#microphone?.stream.getVideoTracks().length)
    return { listenOnly: this.listenOnly, isMuted: this.isMuted, hasCamera }
  }

  /** Changes a participant. Returns whether anything is different now. */
  update(spot: string, patch: Partial<CallParticipant>): boolean {
    const known = this.participants.get(spot)
    if (!known) return false
    const fields = Object.keys(patch) as (keyof CallParticipant)[]
    if (fields.every((field) => known[field] === patch[field])) return false
    this.#noteLoss(spot)
    this.participants.set(spot, { ...known, ...patch })
    return true
  }

  /** Returns whether the spot was a participant. */
  remove(spot: string): boolean {
    this.#noteLoss(spot)
    this.streams.delete(spot)
    return this.participants.delete(spot)
  }

  /** Notes until when a participant was connected, before that can change. */
  #noteLoss(spot: string): void {
    if (spot !== this.spot && this.participants.get(spot)?.state === 'connected')
      this.#talkUntil = Date.now()
  }

  /** Hands the open microphone over to the call that takes this one's place. */
  takeMicrophone(): LocalStreamHandle | undefined {
    const microphone = this.#microphone
    this.#microphone = undefined
    return microphone
  }

  after(ms: number, task: () => void): void {
    const timer = setTimeout(() => {
      this.#timers.delete(timer)
      task()
    }, ms)
    this.#timers.add(timer)
  }

  close(): void {
    for (const timer of this.#timers) clearTimeout(timer)
    this.writeNote?.()
    this.mesh?.close()
    this.#microphone?.stop()
  }
}
