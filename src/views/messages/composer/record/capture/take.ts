import { sleep } from '@/base/sleep'

const SLICE_MS = 100
/** How long a stopped take waits for the encoder's first data. */
const ENCODER_WAIT_MS = 10_000

/** One run of a media recorder. */
export interface Take {
  /**
   * The recorded bytes, once the take was stopped or all its tracks have ended. Never settles after
   * `discard`.
   */
  readonly blob: Promise<Blob>
  /** Returns the length so far in seconds. It stands still once the take was stopped. */
  seconds: () => number
  stop: () => void
  discard: () => void
}

/** Records a stream. `onData` is called after each piece of data has arrived. */
export function startTake(
  stream: MediaStream,
  options: MediaRecorderOptions & { mimeType: string },
  onData?: () => void,
): Take {
  const recorder = new MediaRecorder(stream, options)
  const over = new AbortController()
  const { signal } = over
  const chunks: Blob[] = []
  const blob = new Promise<Blob>((resolve, reject) => {
    const keep = ({ data }: BlobEvent): void => {
      if (data.size) chunks.push(data)
      onData?.()
    }
    const fail = (event: Event): void =>
      reject(new Error('MediaRecorder error', { cause: 'error' in event ? event.error : event }))
    recorder.addEventListener('dataavailable', keep, { signal })
    recorder.addEventListener('error', fail, { signal })
    recorder.addEventListener('stop', () => resolve(new Blob(chunks, { type: options.mimeType })), {
      signal,
    })
  })
  // Chromium fires this when every track has been encoded for the first time, which takes a busy
  // device a second or more. A recorder that is stopped earlier leaves the picture out.
  const encoding = new Promise((resolve) =>
    recorder.addEventListener('start', resolve, { once: true }),
  )
  recorder.start(SLICE_MS)
  const startedAt = performance.now()
  let stoppedAt: number | undefined

  const end = (): void => {
    if (recorder.state !== 'inactive') recorder.stop()
  }
  const stop = (): void => {
    if (recorder.state === 'inactive' || stoppedAt !== undefined) return
    stoppedAt = performance.now()
    void Promise.race([encoding, sleep(ENCODER_WAIT_MS)]).then(end)
  }
  return {
    blob,
    seconds: () => ((stoppedAt ?? performance.now()) - startedAt) / 1000,
    stop,
    discard() {
      over.abort()
      end()
    },
  }
}
