import type { ProtocolEvent } from '../../protocol/types'

export type ActivityKind = 'typing' | 'recording' | 'note' | 'sticker' | 'uploading'

export interface ActivityDependencies {
  sendEnvelope?(event: ProtocolEvent, chatId: string): Promise<unknown>
  /** Tells a local node instead. */
  announce?(activity: { chat: string; kind: ActivityKind; active: boolean }): unknown
  getCurrentDid(): string | undefined
  isEnabled?(): boolean
}

export interface MemberActivity {
  senderDid: string
  senderName: string
  activity: ActivityKind
  /** Milliseconds. */
  updatedAt: number
}

const notBuilt = (): never => {
  throw new Error('[ActivityService] Not built yet')
}

/** What people are doing in a chat right now. */
export class ActivityService {
  readonly SEND_THROTTLE_MS = 3000
  readonly EXPIRY_MS = 5000
  readonly TYPING_IDLE_MS = 4000
  init: (dependencies: ActivityDependencies) => void = notBuilt
  isInitialized: () => boolean = notBuilt
  sendActivity: (chatId: string, kind: ActivityKind) => void = notBuilt
  sendStop: (chatId: string, kind?: ActivityKind) => void = notBuilt
  clearChat: (chatId: string) => void = notBuilt
  setBusy: (chatId: string, busy: readonly { did: string; name: string; kind: string }[]) => void =
    notBuilt
  clearAll: () => void = notBuilt
  handleIncoming: (
    chatId: string,
    senderDid: string,
    senderName: string,
    kind: string,
    on: boolean,
  ) => void = notBuilt
  getActivities: (chatId: string) => MemberActivity[] = notBuilt
  getVersion: (chatId: string) => number = notBuilt
  clear: () => void = notBuilt
}
