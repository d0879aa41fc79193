const SLICE_MS = 100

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
  recorder.start(SLICE_MS)
  const startedAt = performance.now()
  let stoppedAt: number | undefined

  const stop = (): void => {
    if (recorder.state === 'inactive') return
    stoppedAt = performance.now()
    recorder.stop()
  }
  return {
    blob,
    seconds: () => ((stoppedAt ?? performance.now()) - startedAt) / 1000,
    stop,
    discard() {
      over.abort()
      stop()
    },
  }
}
