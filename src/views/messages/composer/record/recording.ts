import { shallowReactive, shallowReadonly, watch } from 'vue'
import { combineStops } from '@/base/combine-stops'
import { KeyedQueue } from '@/base/keyed-queue'
import { translate } from '@/locales'
import { askBeforeLeaving } from '@/shell/ask-before-leaving'
import { noteUnsent, whileSendingFiles } from '@/shell/files-in-flight'
import { showOutcome } from '@/shell/dialogs/toast'
import { screenState } from '@/stores/screen-state'
import {
  currentRecording,
  type Recording,
  type RecordingResult,
  recordingShownIn,
  type RecordingState,
  type RecordingTarget,
  unsentRecordings,
} from './current-recording'
import { mayUseCamera, mayUseMicrophone } from './capture/devices'
import { withDuration } from './capture/fix-duration'
import type { RecordMode } from './press'
import {
  VideoNoteRecorder,
  type VideoNoteRefusal,
  videoNoteRefusalCode,
} from './capture/video-note-recorder'
import { sendRecording } from './send-recording'
import { MIN_VOICE_S, VoiceRecorder } from './capture/voice-recorder'

/**
 * Shortest press after which a failed voice message is reported. A shorter one is taken for an accidental
 * tap.
 */
const SPOKEN_MS = 1000

/** Sends one recording at a time to each chat, so that the pieces of a note stay in order. */
const outbox = new KeyedQueue()

watch(
  () => [...unsentRecordings],
  (recordings, _, onCleanup) => {
    if (recordings.length) onCleanup(guardUnsent(...recordings))
  },
)

const guardUnsent = (...recordings: Recording[]) =>
  combineStops(askBeforeLeaving(), noteUnsent(recordings.map(({ mode }) => nameOf(mode))))

const nameOf = (mode: RecordMode): string =>
  translate(mode === 'voice' ? 'message.preview.voice' : 'message.preview.video_note')

/**
 * A voice message or video note on its way from the record button into its chat. The composer shows
 * the current one.
 */
export class ComposerRecording implements Recording {
  readonly #state = shallowReactive<RecordingState>({
    phase: 'starting',
    isLocked: false,
    elapsed: 0,
    pieceNumber: 1,
    isMirrored: true,
  })
  readonly state = shallowReadonly(this.#state)
  readonly #recorder: VoiceRecorder | VideoNoteRecorder
  #stopActivity: (() => void) | undefined
  #heldMs = 0

  constructor(
    readonly mode: RecordMode,
    readonly target: RecordingTarget,
  ) {
    const events = {
      onTime: (seconds: number) => void (this.#state.elapsed = seconds),
      onAutoStop: () => void this.stop(),
    }
    this.#recorder =
      mode === 'voice'
        ? new VoiceRecorder(events)
        : new VideoNoteRecorder(target.shape, {
            ...events,
            onPiece: (piece) => this.#sendPiece(piece),
          })
  }

  /**
   * Starts recording in place of one that has not ended yet. Returns false if this one does not run,
   * after telling the user why unless it was cancelled.
   */
  async start(): Promise<boolean> {
    if (!currentRecording.value?.isWaiting()) currentRecording.value?.cancel()
    // A recording that waits to be sent must not be lost. The cancelled one may have made room for it.
    if (recordingShownIn(this.target.chat.id)) return false
    unsentRecordings.unshift(this)
    let refusal: 'denied' | 'failed' | undefined
    try {
      const mayRecord = this.mode === 'voice' ? mayUseMicrophone : mayUseCamera
      if (!(await mayRecord())) refusal = 'denied'
      else if (this.#isUnsent()) await this.#recorder.start()
    } catch (error) {
      console.error('[MessageInput] запись не началась', error)
      refusal = 'failed'
    }
    if (!this.#isUnsent()) {
      // It was cancelled while the microphone or camera was opening.
      this.#recorder.cancel()
      return false
    }
    if (refusal) {
      this.#leave()
      this.#explain(refusal)
      return false
    }
    this.#state.phase = 'running'
    this.#showCamera()
    const activity = this.mode === 'voice' ? 'recording' : 'note'
    this.#stopActivity = screenState().activityService.sustain(this.target.chat.id, activity)
    return true
  }

  lock(): void {
    this.#state.isLocked = true
  }

  cancel(): void {
    this.#recorder.cancel()
    this.#leave()
  }

  isWaiting = (): boolean => this.#state.phase === 'stopping' || this.#state.phase === 'ready'

  async stop(): Promise<void> {
    if (this.isWaiting()) return
    if (this.#state.phase === 'starting') return this.cancel()
    this.#state.phase = 'stopping'
    const result = await this.#finish()
    if (!this.#isUnsent()) return
    if (result) this.#keep(result)
    else this.#leave()
  }

  async send(heldMs = 0): Promise<void> {
    if (!this.#isUnsent()) return
    this.#heldMs = heldMs
    if (this.#state.phase === 'starting') {
      this.cancel()
      // A voice message has no "Send" button yet.
      if (this.mode === 'note') this.#explain('failed')
      return
    }
    this.#leave()
    // A busy device may need a second or more to finish the recording.
    const stopGuarding = guardUnsent(this)
    const result = this.#state.result ?? (await this.#finish())
    stopGuarding()
    if (result) await this.#deliver(result)
  }

  async flipCamera(): Promise<void> {
    if (!(this.#recorder instanceof VideoNoteRecorder)) return
    await this.#recorder
      .flipCamera()
      .catch((error: unknown) => console.warn('[VideoNote] The camera was not changed:', error))
    if (this.#state.phase === 'running') this.#showCamera()
  }

  latestLevels = (count: number): number[] =>
    this.#recorder instanceof VoiceRecorder ? this.#recorder.latestLevels(count) : []

  #isUnsent = (): boolean => unsentRecordings.includes(this)

  #showCamera(): void {
    if (!(this.#recorder instanceof VideoNoteRecorder)) return
    // A new stream makes the preview show the new track after a change of cameras.
    this.#state.preview = new MediaStream(this.#recorder.previewStream?.getVideoTracks() ?? [])
    this.#state.isMirrored = this.#recorder.facingMode === 'user'
  }

  /** Returns nothing if there is no recording, after telling the user why. */
  async #finish(): Promise<RecordingResult | undefined> {
    this.#stopActivity?.()
    // Such a note was let go before its camera was ready. The time runs on while the recorder stops.
    const hadNoTime = !this.#state.elapsed
    try {
      return await withDuration<RecordingResult>(await this.#recorder.stop())
    } catch (error) {
      const refusal = videoNoteRefusalCode(error)
      this.#explain(hadNoTime && refusal === 'too-short' ? 'failed' : refusal)
      return undefined
    }
  }

  #sendPiece(piece: Promise<RecordingResult>): void {
    this.#state.pieceNumber++
    this.#deliver(piece.then(withDuration)).catch((error: unknown) =>
      this.#explain(videoNoteRefusalCode(error)),
    )
  }

  async #deliver(finished: RecordingResult | Promise<RecordingResult>): Promise<void> {
    const { chat, onSend } = this.target
    const stopAsking = askBeforeLeaving()
    // Enqueued before it is finished, so that no piece overtakes another.
    const send = (onTaken: (unsent: string[]) => void) =>
      outbox.run(chat.id, async () => {
        const result = await finished
        onSend()
        return sendRecording(result, chat, () => onTaken([]))
      })
    const sending = whileSendingFiles(chat.id, [nameOf(this.mode)], send)
    const isSent = await sending.finally(stopAsking)
    if (isSent) return
    const again = new ComposerRecording(this.mode, this.target)
    again.#keep(await finished)
    unsentRecordings.push(again)
  }

  #keep(result: RecordingResult): void {
    Object.assign(this.#state, { result, elapsed: result.duration, phase: 'ready' })
  }

  /** Removes this recording, so that the next one that failed to send can be shown. */
  #leave(): void {
    this.#stopActivity?.()
    if (this.#isUnsent()) unsentRecordings.splice(unsentRecordings.indexOf(this), 1)
  }

  #explain(refusal: 'denied' | 'failed' | VideoNoteRefusal): void {
    const { reportError } = this.target
    const isStart = refusal === 'denied' || refusal === 'failed'
    if (this.mode === 'voice') {
      if (isStart) reportError(translate('chat.input.error_mic_denied'))
      // A short one was only a slip of the finger, unless the microphone opened too late for it.
      else if (this.#heldMs >= SPOKEN_MS || this.#state.elapsed >= MIN_VOICE_S)
        reportError(translate('chat_view.voice_failed'))
    } else if (refusal === 'denied') {
      const message = translate('video_note.camera_denied')
      showOutcome('danger', message)
    } else if (refusal === 'tail-short') {
      console.info('[Видеосообщение] хвост после реза короче секунды — не отправлен')
    } else {
      reportError(translate(REFUSAL_KEYS[refusal]))
    }
  }
}

const REFUSAL_KEYS = {
  failed: 'video_note.failed',
  'too-short': 'video_note.refusal.too_short',
  broken: 'video_note.refusal.broken',
}
