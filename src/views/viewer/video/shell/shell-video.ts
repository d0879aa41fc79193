/*
 * Runs a video in the shell's native player and keeps the page's picture of it up to date. `start`
 * subscribes to the player's events, sets up the watchers and hands over the URL; events then pass
 * through `#react`, which folds them into `state`, saves the position, refreshes the tracks and
 * publishes to the system's media controls. The shell has one player that songs use too, so
 * commands and events depend on who owns it at the moment. `#close` undoes the setup once, and
 * `stop` additionally saves the position and gives the URL back.
 */
import { useEventListener, useResizeObserver } from '@vueuse/core'
import { computed, effectScope, onScopeDispose, type Ref, shallowRef, watch } from 'vue'
import { artworkSource } from '@/media/now-playing/artwork'
import {
  setExternalCommandHandler,
  setExternalNowPlaying,
} from '@/media/now-playing/publish-now-playing'
import {
  pauseShellPlayer,
  placeShellSurface,
  resumeShellPlayer,
  seekShellPlayer,
  setShellRate,
  setShellVolume,
  showInShellPlayer,
  stopShellPlayer,
  zoomShellPicture,
} from '@/media/shell/shell-operations'
import { isPhoneShellPlayer, shellPlayer, shellSendsFrames } from '@/media/shell/shell-player'
import {
  releaseShellPlayer,
  shellPlayerOwner,
  takeShellPlayer,
  onShellPlayerOwnerChange,
} from '@/media/shell/shell-player-owner'
import {
  initialShellVideoState,
  reduceShellVideoState,
  shellVideoStartMs,
} from '@/media/shell/shell-video-state'
import { type PendingSeek, shownShellPosition } from '@/media/shell/shown-shell-position'
import {
  sameShellZoom,
  setShellSurfaceProvider,
  shellZoomFor,
  zoomedStageRect,
} from '@/media/shell/surface'
import type { ShellEventKind, ShellPlayerEvents, ShellRect, ShellZoom } from '@/media/shell/types'
import { followPlayerOutput } from '@/media/sound/follow-player-output'
import { mediaVolume } from '@/media/sound/media-volume'
import { FramePipeline } from '@/media/video/frames/frame-pipeline'
import type { ShellVideoShowing, ViewerContext, ViewerItem } from '../../types'
import { ShellTrackSelection } from './shell-tracks'

const EVENTS = ['buffering', 'frame', 'position', 'playing', 'ended', 'error', 'tracks'] as const
type VideoEvent = (typeof EVENTS)[number]

const POSITION_SAVE_STEP_S = 5
/** How far a video has to get past a failure before its bytes are fetched anew again. */
const RETRY_MARGIN_MS = 1000

/** Makes every layer of the page transparent, so that the shell's picture shows through. */
const ROOT_CLASS = 'kiv-shell-video'

interface ShellVideoDeps {
  viewer: ViewerContext
  item: ViewerItem
  /** Ends the showing in the viewer. */
  leave: () => void
}

/**
 * Counts starts across all instances, so that a start which was overtaken while waiting can tell
 * that a newer one exists.
 */
let latestStart = 0

/** One showing of a video in the shell's native player. */
export class ShellVideo implements ShellVideoShowing {
  readonly fileId: string
  readonly state = shallowRef(initialShellVideoState())
  readonly speed = shallowRef(1)
  readonly tracks: ShellTrackSelection
  readonly frames: FramePipeline | undefined
  readonly isBehindPage: Readonly<Ref<boolean>>
  readonly #isShown = shallowRef(false)
  /**
   * Detached, so it does not end with the component that happens to be active. `#close` has to
   * stop it.
   */
  readonly #scope = effectScope(true)
  #removers: { remove(): unknown }[] = []
  /**
   * The place the player was told to go to. Positions reported before it arrives are corrected by
   * `#settleSeek`.
   */
  #pendingSeek: PendingSeek | undefined
  #savedAtS = 0
  #failedAtMs: number | undefined
  #zoom: ShellZoom | null = null
  /**
   * Kept after the start, because `#resume` has to hand the video over again when a song has taken
   * the player.
   */
  #url = ''
  /**
   * Whether a URL is on loan. It is false while `#retry` waits for a new one, so that `stop` does
   * not release twice.
   */
  #hasUrl = true
  #isOver = false

  constructor(private readonly deps: ShellVideoDeps) {
    const { item, viewer } = deps
    this.fileId = item.fileId
    this.tracks = new ShellTrackSelection(item, viewer.inputs)
    // Frames that the pipeline delivers enter through `#react` like the player's own events.
    this.frames = shellSendsFrames() ? new FramePipeline(() => this.#react('frame', {})) : undefined
    // The page has to be see-through when the shell draws beneath it, which is not so when frames
    // are sent to the page. The phone's player must also have a first frame.
    this.isBehindPage = computed(
      () =>
        this.#isShown.value && !this.frames && (!isPhoneShellPlayer() || this.state.value.framed),
    )
  }

  /** Returns whether the shell shows the video. Otherwise, the URL stays with the caller. */
  async start(url: string, startAtS: number): Promise<boolean> {
    const number = ++latestStart
    // Listeners come before the showing, or the first events could be missed.
    await this.#listen()
    // Outside the scope, because the player keeps following the device afterwards.
    followPlayerOutput()
    if (!this.#isOver) this.#scope.run(() => this.#follow())
    const isShown = !this.#isOver && (await this.#show(url, startAtS * 1000))
    // `stop` can run during either await above. If the shell took the video after that, it has to
    // be silenced here, unless a newer video or a song now uses the player.
    if (this.#isOver) {
      // Nothing has started since, so this video would sound on.
      if (isShown && number === latestStart && shellPlayerOwner() !== 'audio')
        void stopShellPlayer()
      return false
    }
    this.#isShown.value = isShown
    // Closes without releasing the URL, which a failed start leaves to the caller.
    if (!isShown) this.#close()
    return isShown
  }

  /** Also releases the URL. */
  stop(): void {
    if (this.#isOver) return
    // Must precede `#close`. A video that was never shown has no position worth saving.
    if (this.#isShown.value) this.#savePosition()
    this.#close()
    // If a song has taken the player over, stopping it here would stop the song.
    if (shellPlayerOwner() === 'video') {
      releaseShellPlayer('video')
      void stopShellPlayer()
    }
    if (this.#hasUrl) this.deps.viewer.inputs.releaseUrl?.(this.fileId)
  }

  toggle(): void {
    if (this.state.value.playing) void pauseShellPlayer()
    else this.#resume()
  }

  seek(ms: number): void {
    const targetMs = Math.max(0, ms)
    this.#pendingSeek = { targetMs, waited: 0 }
    // Shows the target at once instead of waiting for the player. `seek(-500)` shows and requests
    // 0. If a song owns the player, just the shown time moves, and `#resume` starts from there.
    this.state.value = { ...this.state.value, timeMs: targetMs }
    if (shellPlayerOwner() === 'video') void seekShellPlayer(targetMs)
  }

  async setSpeed(rate: number): Promise<void> {
    if (await setShellRate(rate)) this.speed.value = rate
    else console.warn('[Кино] скорость площадкой не принята')
  }

  get loaded(): number | undefined {
    // Progress is in percent, so 40 becomes 0.4. Undefined means that no progress is known for
    // this file.
    const percent = this.deps.viewer.inputs.progress?.get(this.fileId)
    return percent === undefined ? undefined : percent / 100
  }

  #resume(): void {
    if (shellPlayerOwner() === 'video') return void resumeShellPlayer()
    // A song has played since, so the shell no longer has the video.
    takeShellPlayer('video')
    // The video is handed over afresh, so the attached files and the old track ids no longer
    // apply.
    this.tracks.reset()
    void this.#show(this.#url, this.state.value.timeMs)
  }

  async #show(url: string, rememberedMs: number): Promise<boolean> {
    this.#url = url
    const { fileName, duration = 0 } = this.deps.item
    const startMs = shellVideoStartMs(rememberedMs, duration * 1000, this.loaded)
    this.state.value = initialShellVideoState()
    // Until the shell has moved there, it reports positions before the start.
    this.#pendingSeek = startMs ? { targetMs: startMs, waited: 0 } : undefined
    // Counting from the start position, the first periodic save comes after five seconds of
    // movement.
    this.#savedAtS = startMs / 1000
    this.speed.value = 1
    return showInShellPlayer(url, { title: fileName, startMs })
  }

  async #listen(): Promise<void> {
    const on = async <Kind extends VideoEvent>(kind: Kind) =>
      shellPlayer()?.addListener(kind, (event) => this.#react(kind, event))
    const added = await Promise.all(EVENTS.map(on))
    // `on` gives undefined when there is no shell player, and those gaps are dropped.
    this.#removers = added.filter((remover) => remover !== undefined)
    // If `#close` ran during the await, it found an empty list, so these listeners have to be
    // removed here.
    if (this.#isOver) this.#removeListeners()
  }

  #react<Kind extends VideoEvent>(kind: Kind, event: ShellPlayerEvents[Kind]): void {
    // While a song owns the player, its events would otherwise be taken for this video's.
    if (this.#isOver || shellPlayerOwner() !== 'video') return
    const wasPlaying = this.state.value.playing
    const isOver = kind === 'ended' || kind === 'error'
    // Dropped before the event is folded in, so that a final position is not replaced by an
    // unfinished seek's target.
    if (isOver) this.#pendingSeek = undefined
    this.state.value = reduceShellVideoState(this.state.value, kind, this.#settleSeek(event))
    const { playing, timeMs, framed, failure } = this.state.value
    // Sent at each change from not playing to playing, so the player takes on the current volume.
    if (playing && !wasPlaying) void setShellVolume(mediaVolume.value * 100)
    // Positions arrive often, so they cause a new reading of the tracks just while an attached
    // file still waits for its id.
    if (kind === 'playing' || kind === 'tracks' || (kind === 'position' && this.tracks.isWaiting))
      void this.tracks.reconcile()
    if (isOver) this.tracks.clearList()
    if (isOver) this.#savePosition()
    if (kind === 'position' && framed) {
      const { seconds } = this.#position()
      // The distance counts in both directions. With 60 s saved, 64 s is skipped, while 65 s and a
      // jump back to 55 s are saved.
      if (Math.abs(seconds - this.#savedAtS) >= POSITION_SAVE_STEP_S) this.#savePosition()
    }
    if (kind === 'error' && failure === 'bytes') this.#retryAt(timeMs)
    this.#publish()
  }

  #settleSeek<Kind extends ShellEventKind>(event: ShellPlayerEvents[Kind]) {
    // Events without a time pass through unchanged. The others get the time that should be shown,
    // and the pending seek is updated along the way.
    if (!('timeMs' in event) || event.timeMs === undefined) return event
    const { showMs, pending } = shownShellPosition(this.#pendingSeek, event.timeMs)
    this.#pendingSeek = pending
    return { ...event, timeMs: showMs }
  }

  #position(): { seconds: number; duration: number } {
    const { timeMs, durationMs, ended } = this.state.value
    // An ended video counts as watched to its full length, even if the last report came slightly
    // earlier. With an unknown duration of 0, the last time is used.
    return {
      seconds: (ended && durationMs ? durationMs : timeMs) / 1000,
      duration: durationMs / 1000,
    }
  }

  #savePosition(): void {
    const { seconds, duration } = this.#position()
    // Saving 0 would delete the remembered position.
    if (!seconds) return
    this.#savedAtS = seconds
    this.deps.viewer.inputs.savePosition?.(this.fileId, seconds, duration)
  }

  /** Fetches the bytes anew, but not twice for one place: a damaged file would never end. */
  #retryAt(timeMs: number): void {
    // After a failure at 60,000 ms, another at 60,800 is within the margin and is left as it is,
    // while one at 61,500 is tried again. The mark moves with each failure, including those not
    // retried.
    const isKnown = this.#failedAtMs !== undefined && timeMs <= this.#failedAtMs + RETRY_MARGIN_MS
    this.#failedAtMs = timeMs
    if (!isKnown) void this.#retry(timeMs)
  }

  async #retry(timeMs: number): Promise<void> {
    const { viewer, leave } = this.deps
    const { releaseUrl, resolveUrl } = viewer.inputs
    // The old lease must go first, or the same dead URL would be lent again.
    if (this.#hasUrl) releaseUrl?.(this.fileId)
    this.#hasUrl = false
    const url = await resolveUrl?.(this.fileId).catch((error: unknown) => {
      console.warn('[Кино] новый билет не взят: показ остаётся с прежним отказом', error)
    })
    // Without a new URL the failure stays in `state`, and the showing is not closed.
    if (!url) return
    // `stop` found no URL on loan while this one was being fetched, so it is given back here.
    if (this.#isOver) return releaseUrl?.(this.fileId)
    this.#hasUrl = true
    this.tracks.reset()
    // A refusal after `stop` must not be announced, since the viewer has already moved on.
    if ((await this.#show(url, timeMs)) || this.#isOver) return
    viewer.emit('cannot-play', 'shell-refused')
    leave()
  }

  /** Keeps the shell's player in line with the volume, the zoom and the window. */
  #follow(): void {
    onScopeDispose(
      onShellPlayerOwnerChange((owner) => {
        // The shell's events are ignored once a song owns the player, so the pause has to be
        // recorded here.
        if (owner !== 'audio') return
        this.state.value = { ...this.state.value, playing: false }
        this.#publish()
      }),
    )
    const { content, zoom } = this.deps.viewer
    watch(mediaVolume, (volume) => void setShellVolume(volume * 100))
    watch(this.#isShown, (isShown) => isShown && this.#takeControls())
    // With frames the page draws the picture itself, so there is no native surface to place or
    // uncover.
    if (this.frames) return
    watch(this.isBehindPage, (isBehind) =>
      document.documentElement.classList.toggle(ROOT_CLASS, isBehind),
    )
    setShellSurfaceProvider(() => zoomedStageRect(zoom.view.value, this.#stage()))
    const place = () => this.#placePicture()
    useEventListener('resize', place)
    useResizeObserver(content, place)
    watch([zoom.view, this.#isShown], place)
  }

  #stage(): ShellRect {
    const { x, y, width, height } =
      this.deps.viewer.content.value?.getBoundingClientRect() ?? new DOMRect()
    return { x, y, width, height }
  }

  #placePicture(): void {
    if (!this.#isShown.value) return
    void placeShellSurface()
    const zoom = shellZoomFor(this.deps.viewer.zoom.view.value, this.#stage())
    // The surface is placed on each call, but the zoom is sent just when it differs from the last
    // one sent.
    if (!zoom || sameShellZoom(zoom, this.#zoom)) return
    this.#zoom = zoom
    void zoomShellPicture(zoom)
  }

  /** Lets the system's media controls show and command the video. */
  #takeControls(): void {
    setExternalCommandHandler((command, seekMs) => {
      // Goes through `#resume` because a song may own the player when "play" arrives, and then the
      // video has to be handed over again.
      if (command === 'play') this.#resume()
      if (command === 'pause') void pauseShellPlayer()
      if (command === 'seek' && typeof seekMs === 'number') this.seek(seekMs)
      if (command !== 'stop') return
      this.deps.leave()
      this.deps.viewer.emit('close')
    })
    this.#publish()
    // The audio player receives the commands and passes them on.
    import('@/media/player/engine').catch((error: unknown) =>
      console.warn('[Кино] команды виджета не придут', error),
    )
  }

  #publish(): void {
    if (!this.#isShown.value) return
    const { fileName: title, poster: thumb } = this.deps.item
    const { playing, timeMs: positionMs, durationMs } = this.state.value
    const source = artworkSource({ kind: 'file', thumb, coverIsLocal: false })
    // Artwork is passed on just when its source is inline. Otherwise the controls get none.
    const artwork = source?.kind === 'inline' ? { picture: source.value } : undefined
    const fixed = { canSkip: false, rate: 1 }
    setExternalNowPlaying({ title, playing, positionMs, durationMs, artwork, ...fixed })
  }

  #removeListeners(): void {
    for (const remover of this.#removers) remover.remove()
    this.#removers = []
  }

  #close(): void {
    // Comes first, so that events and answers arriving during the teardown are already ignored.
    this.#isOver = true
    this.#removeListeners()
    this.#scope.stop()
    this.frames?.stop()
    this.tracks.stop()
    if (!this.frames) {
      // Stopping the scope ends the watcher that toggles this class, so it has to be removed by
      // hand or the page would stay transparent.
      document.documentElement.classList.remove(ROOT_CLASS)
      setShellSurfaceProvider(null)
    }
    // A showing that never appeared did not claim the system's controls, and clearing them could
    // cut off whoever did.
    if (!this.#isShown.value) return
    setExternalCommandHandler(null)
    setExternalNowPlaying(null)
  }
}
