import type { VideoNoteShape } from '../../../notes/shapes'
import { onTrackLost, stopTracks } from './devices'
import { type FacingMode, openCameraFacing, openNoteCamera } from './note-camera'
import { type Recorder, type RecorderEvents, REPORT_PERIOD_MS, roundToTenths } from './recorder'
import { NOTE_SIDE, SquareStage } from './square-stage'
import { pickVideoNoteMime } from './support'
import { startTake, type Take } from './take'

/** A longer note is sent in pieces of this length, in seconds. */
export const PIECE_S = 60
const MIN_NOTE_S = 1
const VIDEO_BITS_PER_SECOND = 1_000_000

export interface VideoNoteResult {
  blob: Blob
  /** In seconds. */
  duration: number
  mimeType: string
  width: number
  height: number
  /** A JPEG in base64. */
  thumb?: string | undefined
  shape: VideoNoteShape
}

/** "tail-short" is for the rest of a recording whose earlier pieces have been sent. */
export type VideoNoteRefusal = 'too-short' | 'tail-short' | 'broken'

export class VideoNoteRefusalError extends Error {
  override readonly name = 'VideoNoteRefusalError'

  constructor(
    readonly refusal: VideoNoteRefusal,
    readonly reason?: unknown,
  ) {
    super(refusal)
  }
}

export const videoNoteRefusalCode = (error: unknown): VideoNoteRefusal =>
  error instanceof VideoNoteRefusalError ? error.refusal : 'broken'

export interface VideoNoteRecorderEvents extends RecorderEvents {
  /** Receives each piece of a minute while the recording goes on. The pieces arrive in order. */
  onPiece: (piece: Promise<VideoNoteResult>) => void
}

interface Piece {
  take: Take
  /** Set when the next piece begins. */
  thumb?: string | undefined
}

/**
 * Records a video note: the centre square of the camera's picture, with sound. Every minute one
 * piece ends and the next begins.
 */
export class VideoNoteRecorder implements Recorder<VideoNoteResult> {
  facingMode: FacingMode = 'user'
  #isOver = false
  #isAwaited = false
  #camera: MediaStream | undefined
  #stage: SquareStage | undefined
  #recorded: MediaStream | undefined
  #piece: Piece | undefined
  #result: Promise<VideoNoteResult> | undefined
  #mimeType = ''
  #piecesSent = 0
  #timer: ReturnType<typeof setInterval> | undefined

  constructor(
    private readonly shape: VideoNoteShape,
    private readonly events: VideoNoteRecorderEvents,
  ) {}

  /** The camera's own picture, once the camera is open. */
  get previewStream(): MediaStream | undefined {
    return this.#camera
  }

  async start(): Promise<void> {
    const mimeType = pickVideoNoteMime()
    if (!mimeType) throw new Error('MediaRecorder not supported')
    this.#mimeType = mimeType
    const camera = await openNoteCamera()
    if (this.#isOver) return stopTracks(camera)
    this.#camera = camera
    try {
      this.#stage = new SquareStage(camera)
      await this.#stage.whenBright()
      if (this.#isOver) return
      const sound = camera.getAudioTracks().slice(0, 1)
      this.#recorded = new MediaStream([...this.#stage.capture().getVideoTracks(), ...sound])
      this.#startPiece(this.#recorded)
    } catch (error) {
      this.#close()
      throw error
    }
    onTrackLost(camera, () => this.#piece?.take.stop())
    this.#timer = setInterval(() => this.#reportTime(), REPORT_PERIOD_MS)
  }

  async stop(): Promise<VideoNoteResult> {
    if (!this.#result) throw new VideoNoteRefusalError('broken', 'stop без записи')
    this.#isAwaited = true
    this.#piece?.take.stop()
    return this.#result
  }

  cancel(): void {
    this.#piece?.take.discard()
    this.#close()
  }

  /** Changes between the front and the rear camera while the recording goes on. */
  async flipCamera(): Promise<void> {
    const current = this.#camera
    if (!current || !this.#piece) return
    const other = this.facingMode === 'user' ? 'environment' : 'user'
    try {
      const facingMode = await this.#openInstead(other, current)
      if (this.#isOver) return
      this.facingMode = facingMode
      this.#stage?.show(current, facingMode === 'user')
    } catch (error) {
      // Without any camera, what was recorded so far stands ready.
      if (!current.getVideoTracks().length) this.#piece?.take.stop()
      throw error
    }
  }

  /** Puts another camera into the stream, or the same one again. Returns which one it is. */
  async #openInstead(wanted: FacingMode, stream: MediaStream): Promise<FacingMode> {
    try {
      this.#replaceVideo(stream, await openCameraFacing(wanted))
      return wanted
    } catch (error) {
      if (!(error instanceof Error) || error.name !== 'NotReadableError') throw error
    }
    // Some phones open only one camera at a time.
    this.#replaceVideo(stream)
    for (const facing of [wanted, this.facingMode])
      try {
        this.#replaceVideo(stream, await openCameraFacing(facing))
        return facing
      } catch (error) {
        console.warn('[VideoNote] The camera did not open:', facing, error)
      }
    throw new Error('No camera opened')
  }

  #replaceVideo(stream: MediaStream, camera?: MediaStream): void {
    if (this.#isOver) return stopTracks(camera)
    for (const track of stream.getVideoTracks()) {
      track.stop()
      stream.removeTrack(track)
    }
    if (!camera) return
    for (const track of camera.getVideoTracks()) stream.addTrack(track)
    onTrackLost(camera, () => this.#piece?.take.stop())
  }

  #startPiece(recorded: MediaStream): void {
    const options = { mimeType: this.#mimeType, videoBitsPerSecond: VIDEO_BITS_PER_SECOND }
    const take = startTake(recorded, options, () => this.#cutIfDue())
    this.#piece = { take }
    this.#result = this.#finish(this.#piece)
    this.#result.catch(() => {}) // `stop` reports the failure.
  }

  #reportTime(): void {
    if (this.#piece) this.events.onTime(this.#piece.take.seconds())
    this.#cutIfDue()
  }

  /** Runs on a timer and on new data: hidden pages have slow timers, and MP4 data comes seldom. */
  #cutIfDue(): void {
    const piece = this.#piece
    const result = this.#result
    if (!piece || !result || !this.#recorded || this.#isAwaited) return
    if (piece.take.seconds() < PIECE_S) return
    piece.thumb = this.#stage?.thumbnail
    this.#stage?.nextThumbnail()
    // The next piece starts before this one ends, so that nothing is lost between them.
    this.#startPiece(this.#recorded)
    piece.take.stop()
    this.#piecesSent++
    this.events.onPiece(result)
  }

  async #finish(piece: Piece): Promise<VideoNoteResult> {
    const blob = await piece.take.blob.catch((error: unknown) => {
      this.#endWith(piece)
      throw new VideoNoteRefusalError('broken', error)
    })
    const duration = piece.take.seconds()
    const thumb = piece.thumb ?? this.#stage?.thumbnail
    const isLast = this.#endWith(piece)
    if (isLast && duration < MIN_NOTE_S)
      throw new VideoNoteRefusalError(this.#piecesSent ? 'tail-short' : 'too-short')
    const { shape } = this
    const size = { width: NOTE_SIDE, height: NOTE_SIDE }
    return {
      blob,
      duration: roundToTenths(duration),
      mimeType: this.#mimeType,
      ...size,
      thumb,
      shape,
    }
  }

  /** Ends the recording if no other piece has followed this one. Returns whether it has ended. */
  #endWith(piece: Piece): boolean {
    if (piece !== this.#piece) return false
    this.#close()
    if (!this.#isAwaited) this.events.onAutoStop()
    return true
  }

  #close(): void {
    this.#isOver = true
    clearInterval(this.#timer)
    stopTracks(this.#camera)
    this.#stage?.close()
    this.#camera = this.#stage = this.#recorded = this.#piece = undefined
  }
}
