import type { Browser, Page } from 'playwright'
import type {
  Artwork,
  DesktopPlayer,
  MediaTrackKind,
  NowPlayingInfo,
  ShellEventKind,
  ShellPlayer,
  ShellPlayerEvents,
  ShellRect,
  ShellTracks,
  ShellZoom,
} from '@/media/shell/types'
import { routeShellFiles } from './install'
import type { Shell } from './types'

/** Any event of the player, with the fields of its kind. */
export type PlayerEvent = { kind: ShellEventKind } & Partial<
  Record<string, string | number | boolean>
>

/** What the player does wrong. */
export interface PlayerFaults {
  /** It does not take files. */
  isDeaf?: boolean
  /** It reports the end of a file without having played it. */
  endsAtOnce?: boolean
  /** It fails at this second. With `bytes`, the bytes had arrived but could not be decoded. */
  failsAt?: { second: number; bytes?: boolean } | undefined
  /** After a seek, it reports the old position this many times. */
  staleReports?: number
  /** The system has no media controls. */
  hasNoWidget?: boolean
  /** At this second, the address of the file stops working for good. */
  expiresAt?: number | undefined
  /** It finds no picture in videos. */
  hasNoVideoTrack?: boolean
  /** It refuses other tracks and other speeds. */
  refusesChanges?: boolean
}

/**
 * How the pictures of a video reach the screen: as raw frames, on the page's own canvas, or drawn by
 * the shell behind the page.
 */
export type PictureWay = 'frames' | 'texture' | 'surface'

/**
 * The desktop's operations, apart from the events and pictures, which the page hands out to its
 * listeners.
 */
type DesktopFace = Omit<
  DesktopPlayer,
  'available' | 'video' | 'frames' | 'onEvent' | 'onFrame' | 'onTexture'
>
type PhoneFace = Omit<ShellPlayer, 'addListener'>
interface EventSource {
  /** Sends every event of the player to the page. */
  listen(listener: (event: PlayerEvent) => unknown): Promise<void>
  /** The app's page has shown the first picture. */
  notePicture(): Promise<void>
}

/** What the player was told last. */
export interface PlayerRecord {
  url?: string
  widget?: NowPlayingInfo | undefined
  artwork?: Artwork | object | undefined
  /** In percent. */
  volume?: number
  output?: string | null
  rate?: number
  rect?: ShellRect
  zoom?: ShellZoom
  queue?: { chat?: string | undefined; file?: string | undefined }
}

/** Plays the file, in a page of its own. */
interface Decoder {
  change(change: ElementChange): void
  /** Returns whether the player has the track. */
  pick(kind: MediaTrackKind, id: number | null): boolean
  attach(kind: MediaTrackKind, url: string, isSelected: boolean): Promise<boolean>
  tracks(): ShellTracks
  state(): { seconds: number; isPlaying: boolean; playbackRate: number }
}

declare global {
  var decoder: Decoder
  var emitPlayerEvent: (event: PlayerEvent) => Promise<void>
}

/**
 * Starts a stand-in for a shell's native player. It plays in a browser context of its own, so it has
 * to fetch and decode a file itself, and cannot open the page's object URLs. Put `desktop` or `phone`
 * into the shell with `withPlayer`.
 *
 * The app's page shows the pictures itself: raw frames are too heavy for the connection between the
 * two. To list the tracks of a video, the browser needs `--enable-blink-features=AudioVideoTracks`.
 */
export async function startShellPlayer(
  browser: Browser,
  shell: Pick<Shell, 'url'>,
  { hasOutput = true } = {},
) {
  const context = await browser.newContext()
  await routeShellFiles(context, shell)
  const page = await context.newPage()
  const faults: PlayerFaults = {}
  const record: PlayerRecord = {}
  const listeners = new Set<(event: PlayerEvent) => unknown>()
  let stale: { timeMs: number; left: number } | undefined
  let timeMs = 0
  const expired = new Set<string | undefined>()

  async function emit(event: PlayerEvent): Promise<void> {
    // A page that has been closed or reloaded no longer listens.
    await Promise.all([...listeners].map(async (listen) => listen(event)).map(ignoreFailure))
  }

  async function handleElementEvent(event: PlayerEvent): Promise<void> {
    if (expired.has(record.url)) return
    if (event.kind === 'playing' && faults.hasNoVideoTrack && 'videoTracks' in event)
      return emit({ ...event, videoTracks: 0, videoSelected: false })
    if (event.kind !== 'position') return emit(event)
    timeMs = Number(event.timeMs)
    const { failsAt, expiresAt } = faults
    if (expiresAt !== undefined && timeMs >= expiresAt * 1000) {
      faults.expiresAt = undefined
      expired.add(record.url)
      await setElement(page, { src: '' })
      return emit({ kind: 'error' })
    }
    if (failsAt && timeMs >= failsAt.second * 1000) {
      await setElement(page, { paused: true })
      return emit({ kind: 'error', ...(failsAt.bytes !== undefined && { bytes: failsAt.bytes }) })
    }
    if (stale && stale.left-- > 0) return emit({ ...event, timeMs: stale.timeMs })
    return emit(event)
  }

  async function load(url: string, startMs = 0): Promise<boolean> {
    record.url = url
    if (faults.isDeaf) return false
    if (faults.endsAtOnce) setTimeout(() => void emit({ kind: 'ended' }))
    else if (expired.has(url)) setTimeout(() => void emit({ kind: 'error' }))
    else await setElement(page, { src: url, timeMs: startMs, paused: false, rate: 1 })
    return true
  }

  async function seek(target: number): Promise<void> {
    stale = { timeMs, left: faults.staleReports ?? 0 }
    await setElement(page, { timeMs: target })
  }

  const pick = async (kind: MediaTrackKind, id: number | null): Promise<boolean> =>
    !faults.refusesChanges &&
    page.evaluate((wanted) => decoder.pick(wanted.kind, wanted.id), { kind, id })

  const attach = async (kind: MediaTrackKind, url: string, isSelected: boolean): Promise<boolean> =>
    !faults.refusesChanges &&
    page.evaluate((track) => decoder.attach(track.kind, track.url, track.isSelected), {
      kind,
      url,
      isSelected,
    })

  /** The phone's operations reject instead of answering false. */
  async function orReject(answer: Promise<boolean>): Promise<void> {
    if (!(await answer)) throw new Error('The player has refused')
  }

  const common = {
    stop: () => setElement(page, { src: '' }),
    pause: () => setElement(page, { paused: true }),
    resume: () => setElement(page, { paused: false }),
    tracks: () => page.evaluate(() => decoder.tracks()),
    notePicture: () => emit({ kind: 'frame' }),
    listen: async (listener: (event: PlayerEvent) => unknown) => void listeners.add(listener),
  }

  async function setRate(rate: number): Promise<void> {
    if (faults.refusesChanges) throw new Error('The player has refused')
    record.rate = rate
    await setElement(page, { rate })
  }

  async function note(fields: Partial<PlayerRecord>): Promise<true> {
    Object.assign(record, fields)
    return true
  }

  async function showWidget(fields: Partial<PlayerRecord>): Promise<boolean> {
    return !faults.hasNoWidget && note(fields)
  }

  const desktop: DesktopFace & EventSource = {
    ...common,
    play: (url, rect) => {
      record.rect = rect
      return load(url)
    },
    place: (rect) => note({ rect }),
    playAudio: (url) => load(url),
    seek,
    rate: setRate,
    volume: (volume) => note({ volume }),
    audioTrack: (id) => pick('audio', id),
    subtitleTrack: (id) => pick('subtitle', id),
    addSlave: attach,
    ...(hasOutput && { output: (output: string | null) => note({ output }) }),
    nowPlaying: (widget) => showWidget({ widget }),
    nowPlayingArtwork: (picture, icon) => showWidget({ artwork: { picture, icon } }),
    nowPlayingClear: () => showWidget({ widget: undefined, artwork: undefined }),
  }

  const phone: PhoneFace & EventSource = {
    ...common,
    play: async ({ url, startMs }) => ({ shown: await load(url, startMs) }),
    view: (zoom) => note({ zoom }),
    async playAudio({ url, startMs, queueChat, queueFile }) {
      record.queue = { chat: queueChat, file: queueFile }
      return { shown: await load(url, startMs) }
    },
    seek: ({ timeMs: target }) => seek(target),
    rate: ({ rate }) => setRate(rate),
    volume: ({ percent }) => note({ volume: percent }),
    audioTrack: ({ id }) => orReject(pick('audio', id)),
    subtitleTrack: ({ id }) => orReject(pick('subtitle', id)),
    addSlave: ({ kind, url, select }) => orReject(attach(kind, url, select)),
    ...(hasOutput && { output: ({ name }: { name: string | null }) => note({ output: name }) }),
    session: (widget) => showWidget({ widget }),
    sessionArtwork: (artwork) => showWidget({ artwork }),
    sessionClear: () => showWidget({ widget: undefined, artwork: undefined }),
  }

  await page.exposeFunction('emitPlayerEvent', handleElementEvent)
  await page.evaluate(createDecoder)

  return {
    desktop,
    phone,
    faults,
    record,
    /** Uses the system's media controls. */
    command: (command: string, seekMs?: number) =>
      emit({ kind: 'command', command, ...(seekMs !== undefined && { seekMs }) }),
    /** Reports that the local node's queue went on to another file. */
    advance: (event: ShellPlayerEvents['advanced']) => emit({ kind: 'advanced', ...event }),
    /** Returns where the file is, and whether it sounds. */
    state: () => page.evaluate(() => decoder.state()),
    tracks: common.tracks,
    close: () => context.close(),
  }
}

export type ShellPlayerStandIn = Awaited<ReturnType<typeof startShellPlayer>>

/** Gives a shell a player, for `installShell`. Without `pictures`, it plays only sound. */
export const withPlayer = (
  shell: Shell,
  player: ShellPlayerStandIn,
  pictures?: PictureWay,
): Shell => ({
  ...shell,
  ...(pictures && { pictures }),
  ...(shell.platform === 'desktop'
    ? { globals: { ...shell.globals, kivVideo: player.desktop } }
    : { plugins: { ...shell.plugins, KivVideo: player.phone } }),
})

const ignoreFailure = (sending: Promise<unknown>): Promise<unknown> => sending.catch(() => {})

interface ElementChange {
  /** An empty string unloads the file. */
  src?: string
  timeMs?: number
  paused?: boolean
  rate?: number
}

const setElement = (page: Page, change: ElementChange): Promise<void> =>
  page.evaluate((wanted) => decoder.change(wanted), change)

/** Runs in the player's page, so it can use nothing else from this module. */
function createDecoder(): void {
  interface OwnTrack {
    language: string
    label: string
    enabled: boolean
  }
  interface Attached {
    id: number
    kind: MediaTrackKind
    selected: boolean
    sound?: HTMLAudioElement
  }
  const element = document.body.appendChild(document.createElement('video'))
  let attached: Attached[] = []

  // TypeScript does not know the tracks, which only some browsers have.
  const ownTracks = (): OwnTrack[] => [
    ...((Reflect.get(element, 'audioTracks') ?? []) as OwnTrack[]),
  ]
  const emit = (event: PlayerEvent) => void emitPlayerEvent(event)

  /** Lets an attached sound follow the video. */
  function followVideo({ sound, selected }: Attached): void {
    if (!sound) return
    sound.muted = !selected
    sound.playbackRate = element.playbackRate
    if (Math.abs(sound.currentTime - element.currentTime) > 0.2)
      sound.currentTime = element.currentTime
    if (element.paused) sound.pause()
    else sound.play().catch(() => {})
  }

  function unload(): void {
    element.removeAttribute('src')
    element.load()
    for (const { sound } of attached) sound?.pause()
    attached = []
  }

  globalThis.decoder = {
    change({ src, timeMs, paused, rate }) {
      if (src !== undefined) unload()
      if (src) element.src = src
      if (rate) Object.assign(element, { defaultPlaybackRate: rate, playbackRate: rate })
      if (timeMs !== undefined) element.currentTime = timeMs / 1000
      if (paused) element.pause()
      // A file that cannot be played is reported by the element's "error" event.
      if (paused === false) element.play().catch(() => {})
    },
    pick(kind, id) {
      const own = kind === 'audio' ? ownTracks() : []
      const ofKind = attached.filter((track) => track.kind === kind)
      if (id !== null && !own[id - 1] && !ofKind.some((track) => track.id === id)) return false
      for (const [index, track] of own.entries()) track.enabled = index + 1 === id
      for (const track of ofKind) {
        track.selected = track.id === id
        followVideo(track)
      }
      return true
    },
    async attach(kind, url, isSelected) {
      const response = await fetch(url)
      if (!response.ok) return false
      const id = ownTracks().length + attached.length + 1
      const sound =
        kind === 'audio' ? new Audio(URL.createObjectURL(await response.blob())) : undefined
      attached.push({ id, kind, selected: false, ...(sound && { sound }) })
      if (isSelected) decoder.pick(kind, id)
      // The page learns only later which track the file has become.
      setTimeout(() => emit({ kind: 'tracks' }), 200)
      return true
    },
    tracks: () => ({
      audio: [
        ...ownTracks().map(({ language, label, enabled }, index) => ({
          id: index + 1,
          selected: enabled,
          ...(language && { language }),
          ...(label && { name: label }),
        })),
        ...attached
          .filter(({ kind }) => kind === 'audio')
          .map(({ id, selected }) => ({ id, selected })),
      ],
      subtitle: attached
        .filter(({ kind }) => kind === 'subtitle')
        .map(({ id, selected }) => ({ id, selected })),
    }),
    state: () => ({
      seconds: element.currentTime,
      isPlaying: !element.paused,
      playbackRate: element.playbackRate,
    }),
  }

  const on = (name: string, toEvent: () => PlayerEvent) =>
    element.addEventListener(name, () => {
      attached.forEach(followVideo)
      if (element.hasAttribute('src')) emit(toEvent())
    })
  on('loadedmetadata', () => ({ kind: 'tracks' }))
  on('playing', () => ({
    kind: 'playing',
    playing: true,
    ...(element.videoWidth && { videoTracks: 1, videoSelected: true }),
  }))
  on('pause', () => ({ kind: 'playing', playing: false }))
  on('ended', () => ({ kind: 'ended' }))
  on('error', () => ({ kind: 'error', bytes: element.error?.code !== 2 }))
  on('timeupdate', () => ({
    kind: 'position',
    timeMs: Math.round(element.currentTime * 1000),
    durationMs: Math.round((element.duration || 0) * 1000),
  }))
}
