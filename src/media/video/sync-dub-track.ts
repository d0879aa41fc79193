const DUB_DRIFT_OK_S = 0.04
const DUB_DRIFT_JUMP_S = 0.25
/** How much faster or slower a dub plays until it is in step again. */
const DUB_RATE_NUDGE = 0.03

interface DubOptions {
  /** The browser wants a press before the dub may sound. The video has been paused. */
  onBlocked?: () => void
}

export interface DubSync {
  start(): void
  stop(): void
  /** How many seconds the dub is ahead of the video. */
  drift(): number
}

/** Keeps another sound in step with a muted video. */
export function syncDubTrack(
  video: HTMLMediaElement,
  dub: HTMLMediaElement,
  { onBlocked }: DubOptions = {},
): DubSync {
  let listening: AbortController | undefined
  /** Whether the user wants the video to play. It also rests while either side lacks data. */
  let wantsPlaying = false
  /** The pauses of the video that were not the user's. */
  let ownPauses = 0

  const drift = () => dub.currentTime - video.currentTime
  const followTime = () => (dub.currentTime = video.currentTime)
  const followRate = () => (dub.playbackRate = video.playbackRate)

  function correct(): void {
    const ahead = drift()
    const distance = Math.abs(ahead)
    if (distance > DUB_DRIFT_JUMP_S) followTime()
    if (distance > DUB_DRIFT_JUMP_S || distance <= DUB_DRIFT_OK_S) return void followRate()
    dub.playbackRate = video.playbackRate * (1 - Math.sign(ahead) * DUB_RATE_NUDGE)
  }

  function resume(): void {
    // A dub that is over has no more data to wait for.
    const areReady = [video, dub].every(({ readyState, ended }) => readyState >= 3 || ended)
    if (!wantsPlaying || !areReady) return
    if (Math.abs(drift()) > DUB_DRIFT_OK_S) followTime()
    followRate()
    // A failed start is made up for by the next "canplay".
    video.play().catch(() => {})
    // Playing a dub that is over would start it from the beginning.
    if (video.currentTime >= dub.duration) return
    dub.play().catch((error: unknown) => {
      if (!(error instanceof Error) || error.name !== 'NotAllowedError' || !listening) return
      wantsPlaying = false
      video.pause()
      onBlocked?.()
    })
  }

  /** One side waits for data, so the other one waits as well. */
  function stall(): void {
    if (!wantsPlaying) return
    if (!video.paused) {
      ownPauses++
      video.pause()
    }
    dub.pause()
  }

  function rest(): void {
    wantsPlaying = false
    dub.pause()
  }

  function start(): void {
    if (listening) return
    listening = new AbortController()
    const { signal } = listening
    const on = (element: HTMLMediaElement, event: string, react: () => void) =>
      element.addEventListener(event, react, { signal })
    wantsPlaying = !video.paused
    on(video, 'play', () => {
      wantsPlaying = true
      resume()
    })
    on(video, 'pause', () => {
      if (ownPauses) ownPauses--
      else rest()
    })
    on(video, 'seeking', () => dub.pause())
    on(video, 'seeked', () => {
      followTime()
      resume()
    })
    on(video, 'ratechange', () => {
      followRate()
      correct()
    })
    on(video, 'timeupdate', correct)
    on(video, 'ended', rest)
    on(dub, 'ended', followRate)
    for (const element of [video, dub]) {
      on(element, 'waiting', stall)
      on(element, 'canplay', resume)
    }
    resume()
    correct()
  }

  return {
    start,
    stop() {
      listening?.abort()
      listening = undefined
      wantsPlaying = false
      ownPauses = 0
      followRate()
    },
    drift,
  }
}
