import { computed, shallowReactive } from 'vue'
import type { VideoNoteShape } from '../../notes/shapes'
import type { RecordMode } from './press'
import type { VideoNoteResult } from './capture/video-note-recorder'
import type { VoiceResult } from './capture/voice-recorder'

export type RecordingResult = VoiceResult | VideoNoteResult

/** The chat in which a recording began. It may be gone or renamed when the recording ends. */
export interface RecordingChat {
  id: string
  title: string
}

/** Where a recording goes. Noted when it starts: another chat may be on screen when it ends. */
export interface RecordingTarget {
  chat: RecordingChat
  /** The frame of a video note. */
  shape: VideoNoteShape
  /** Called before a recording is sent. */
  onSend: () => void
  reportError: (text: string) => void
  /** Whether the user is in the chat but may not write there now. Reactive. */
  isReadOnly: () => boolean
}

export interface RecordingState {
  phase: 'starting' | 'running' | 'stopping' | 'ready'
  /** Whether the recording goes on without the finger. */
  isLocked: boolean
  /** The length in seconds. For a video note, that of the current piece. */
  elapsed: number
  pieceNumber: number
  /** The camera's picture, while it is recorded. */
  preview?: MediaStream | undefined
  isMirrored: boolean
  /** Set when the recording is ready. */
  result?: RecordingResult
}

/** A voice message or video note on its way from the record button into its chat. */
export interface Recording {
  readonly mode: RecordMode
  readonly target: RecordingTarget
  /** Reactive. */
  readonly state: Readonly<RecordingState>
  /** Whether the recording has ended and is not sent yet. */
  isWaiting: () => boolean
  /** Returns the newest levels of the microphone, from 0 to 255. */
  latestLevels: (count: number) => number[]
  /** Lets the recording go on without the finger. */
  lock: () => void
  flipCamera: () => Promise<void>
  /** Ends the recording, and keeps it until the user sends it or throws it away. */
  stop: () => Promise<void>
  /** Takes how long the record button was held, if letting go of it sends the recording. */
  send: (heldMs?: number) => Promise<void>
  /** Throws the recording away. */
  cancel: () => void
}

/** The page's recordings until they are sent or thrown away. The one in the making comes first. */
export const unsentRecordings = shallowReactive<Recording[]>([])

export const currentRecording = computed(() => unsentRecordings.at(0))

/**
 * Returns the recording that a chat's composer shows. One that waits for the right to write in its chat is shown only
 * there, so that the user can write in the others. Reactive.
 */
export const recordingShownIn = (chatId: string): Recording | undefined =>
  unsentRecordings.find(
    ({ isWaiting, target }) => !isWaiting() || target.chat.id === chatId || !target.isReadOnly(),
  )
