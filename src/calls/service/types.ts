import type { LinkQuality, LinkTrouble } from '../mesh/types'

export type CallMedia = 'audio' | 'video'

export type CallPhase =
  | 'idle'
  | 'ringing_out'
  | 'ringing_in'
  | 'answering'
  | 'active'
  /** The user takes part from another tab or another device. */
  | 'elsewhere'
  /** The connection was lost, and the call is being redialled. */
  | 'reconnecting'

/** One device of one member in the running call. Replaced by a new object when it changes. */
export interface CallParticipant {
  readonly did: string
  readonly device: string | undefined
  /** Identifies the device in the call: the DID, "#" and the device id. */
  readonly spot: string
  /** Whether this is the user, on this device or another. */
  readonly isSelf: boolean
  readonly isThisDevice: boolean
  readonly name: string
  /** All times are in milliseconds. */
  readonly joinedAt: number
  /** The time of the last heartbeat. Changes in place, without a notice. */
  lastSeen: number
  readonly state: RTCPeerConnectionState
  readonly stateSince: number
  readonly muted: boolean
  readonly listenOnly: boolean
  readonly quality?: LinkQuality | undefined
  readonly trouble?: LinkTrouble | undefined
}

export interface RemoteStream {
  /** The spot that sends the stream. */
  did: string
  stream: MediaStream
}

export interface CallActions {
  canCall: boolean
  canAnswer: boolean
  canDecline: boolean
  canHangUp: boolean
  canStopReconnecting: boolean
}

/** Everything that the screens show of one chat's call. */
export interface CallView {
  chatId: string
  phase: CallPhase
  /** In the phase "idle", this is a call that the user has declined and others are still in. */
  cid?: string | undefined
  media: CallMedia
  startedAt?: number | undefined
  answering?: { since: number; waitingFor: 'mic' | 'mesh' } | undefined
  /** Empty while this page is not in the call. */
  participants: readonly CallParticipant[]
  /** The DIDs of those who have been heard in a call that this page is not in. */
  heard?: readonly string[] | undefined
  /** Whether that is everybody in it. Others may not have been heard yet. */
  hasHeardAll?: boolean | undefined
  remoteStreams: readonly RemoteStream[]
  muted: boolean
  /** Whether this device takes part without a microphone. */
  listenOnly?: boolean | undefined
  /** Who has made the call, or undefined if that is not known yet. If the call does not ring, anybody who is in it. */
  caller?: { did: string; name: string } | undefined
  /** Whether the call runs without ringing. */
  joinable?: boolean | undefined
  /** False until a heartbeat confirms the offer. Until then, nothing rings. */
  live?: boolean | undefined
  /** With "elsewhere": whether the call is in another tab of this browser. */
  elsewhereTab?: boolean | undefined
  /**
   * Set while a call that was cut off is being restored, also while the others' phones ring for that. `cid` is the id
   * of the call that was cut off.
   */
  reconnect?: { cid: string; since: number; until: number } | undefined
  /**
   * Why the last attempt to call failed ("no-mic", "no-media"), or why there are no calls at all
   * ("no-signalling", "no-calls"). A local node has further reasons.
   */
  unavailable?: string | undefined
  actions: CallActions
}

export interface CallOverview {
  active: CallView | null
  /** The call that the user is in in another tab. It ends there once this tab starts or answers another. */
  inOtherTab?: CallView | undefined
  /** Calls that others started and that can be answered or joined, the newest first. */
  incoming: readonly CallView[]
  reconnecting: CallView | null
}

/** A call seen in a chat that this page is not in. */
export interface ObservedCall {
  readonly chatId: string
  readonly cid: string
  readonly from: string
  readonly fromDevice?: string | undefined
  readonly fromName: string
  /** Set while the call's offer has not been read. The person in `from` may then be somebody who answered the call. */
  readonly isCallerUnknown?: boolean | undefined
  /** Set until somebody else in the call has been heard. Changes in place while the user is answering. */
  hasCallerLeft?: boolean | undefined
  readonly media: CallMedia
  /** When the call began, as far as known. */
  readonly at: number
  /** The time of the last sign of it. Changes in place, without a notice. */
  lastSeen: number
  /** The time of the last sign of the caller. Changes in place, too. */
  callerSeen: number
  /**
   * Whether somebody has answered or left it. Then it only rings on as long as anybody is heard in it. Changes in place,
   * too.
   */
  endsInSilence?: boolean
  /** Rises with each record, so that the newest can be found. */
  readonly seq: number
  readonly live?: boolean | undefined
  readonly ongoing?: boolean | undefined
  /**
   * If it was begun to restore a call that was cut off, and nobody has answered: whom it calls back. Only they are told of
   * it. Changes in place, without a notice.
   */
  redialTo?: readonly string[] | undefined
  /** Who has made the call, if their own announcement was heard while it rang. */
  readonly offeredBy?: string | undefined
  /** Set if the user takes part from another tab or another device. */
  readonly own?: 'tab' | 'device' | undefined
  /**
   * The user's choices in the other tab or on the other device that is in this call. Updated without notifying listeners.
   */
  kept?: KeptChoices | undefined
  /** Whether the user's own call in the other tab still rings. Updated without notifying listeners, too. */
  isUnanswered?: boolean | undefined
}

/** The user's choices, kept when they switch to another call or continue a call in another tab or on another device. */
export interface KeptChoices {
  readonly listenOnly: boolean
  readonly isMuted: boolean
  readonly hasCamera: boolean
}

export interface JoinOptions {
  listenOnly?: boolean | undefined
}

type Subscribe<Args extends unknown[]> = (listener: (...args: Args) => void) => () => void

/**
 * The page's calls, as the screens use them. Every getter and view is reactive. Devices and volumes
 * are in `CallAudio`.
 */
export interface CallService {
  readonly version: number
  /** What this page sends. */
  readonly localStream: MediaStream | null

  viewFor(chatId: string): CallView
  /** Changes only with this chat's phase, so that a long list of chats can read it. */
  phaseOf(chatId: string): CallPhase
  overview(): CallOverview
  observedCall(chatId: string): ObservedCall | null

  readonly onStateChanged: Subscribe<[]>
  /** A call has started to ring here, or it has turned out who the caller is. */
  readonly onIncoming: Subscribe<[ObservedCall]>
  readonly onDeclined: Subscribe<[chatId: string, reason: string]>
  readonly onUnanswered: Subscribe<[chatId: string]>
  readonly onReconnecting: Subscribe<[chatId: string]>
  readonly onPeerReturned: Subscribe<[chatId: string, did: string]>
  /** Emitted when the call already has the maximum number of participants, so we cannot join. */
  readonly onFull: Subscribe<[chatId: string]>
  /** The microphone has gone during a call, and no other works. The user is muted from then on. */
  readonly onMicrophoneLost: Subscribe<[chatId: string]>
  /** A call has ended without a connection to anybody who was in it. */
  readonly onUnreached: Subscribe<[chatId: string, trouble: LinkTrouble]>

  /** Accepts or joins the chat's call if there is one, and otherwise starts one. */
  call(chatId: string, media?: CallMedia): Promise<void>
  /**
   * Resolves to the id of the new call. It is undefined if the call was given up meanwhile, or if
   * another member's call in the chat was joined in its place.
   */
  startCall(chatId: string, media?: CallMedia, options?: JoinOptions): Promise<string | undefined>
  acceptCall(chatId: string, options?: JoinOptions): Promise<void>
  declineCall(chatId: string, reason?: string): void
  leaveCall(): Promise<void>
  stopReconnecting(): void
  setMuted(on: boolean): void
}
