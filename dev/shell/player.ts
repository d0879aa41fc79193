import type { Browser, Page } from 'playwright'
import type {
  Artwork,
  DesktopPlayer,
  NowPlayingInfo,
  ShellEventKind,
  ShellPlayer,
  ShellPlayerEvents,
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
}

/** The desktop's operations, apart from the events, which the page hands out to its listeners. */
type DesktopFace = Omit<DesktopPlayer, 'available' | 'onEvent'>
type PhoneFace = Omit<ShellPlayer, 'addListener'>
interface EventSource {
  /** Sends every event of the player to the page. */
  listen(listener: (event: PlayerEvent) => unknown): Promise<void>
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
  queue?: { chat?: string | undefined; file?: string | undefined }
}

declare global {
  var emitPlayerEvent: (event: PlayerEvent) => Promise<void>
}

/**
 * Starts a stand-in for a shell's native player. It plays in a browser context of its own, so it has
 * to fetch and decode a file itself, and cannot open the page's object URLs. Put `desktop` or `phone`
 * into the shell with `withPlayer`.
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

  async function emit(event: PlayerEvent): Promise<void> {
    // A page that has been closed or reloaded no longer listens.
    await Promise.all([...listeners].map(async (listen) => listen(event)).map(ignoreFailure))
  }

  async function handleElementEvent(event: PlayerEvent): Promise<void> {
    if (event.kind !== 'position') return emit(event)
    timeMs = Number(event.timeMs)
    const { failsAt } = faults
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
    else await setElement(page, { src: url, timeMs: startMs, paused: false })
    return true
  }

  async function seek(target: number): Promise<void> {
    stale = { timeMs, left: faults.staleReports ?? 0 }
    await setElement(page, { timeMs: target })
  }

  const unsupported = async (): Promise<never> => {
    throw new Error('The stand-in plays only sound')
  }

  const common = {
    stop: () => setElement(page, { src: '' }),
    pause: () => setElement(page, { paused: true }),
    resume: () => setElement(page, { paused: false }),
    tracks: async () => ({ audio: [], subtitle: [] }),
    listen: async (listener: (event: PlayerEvent) => unknown) => void listeners.add(listener),
  }

  async function setRate(rate: number): Promise<void> {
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
    play: unsupported,
    playAudio: (url) => load(url),
    seek,
    rate: setRate,
    volume: (volume) => note({ volume }),
    audioTrack: unsupported,
    subtitleTrack: unsupported,
    addSlave: unsupported,
    ...(hasOutput && { output: (output: string | null) => note({ output }) }),
    nowPlaying: (widget) => showWidget({ widget }),
    nowPlayingArtwork: (picture, icon) => showWidget({ artwork: { picture, icon } }),
    nowPlayingClear: () => showWidget({ widget: undefined, artwork: undefined }),
  }

  const phone: PhoneFace & EventSource = {
    ...common,
    play: unsupported,
    async playAudio({ url, startMs, queueChat, queueFile }) {
      record.queue = { chat: queueChat, file: queueFile }
      return { shown: await load(url, startMs) }
    },
    seek: ({ timeMs: target }) => seek(target),
    rate: ({ rate }) => setRate(rate),
    volume: ({ percent }) => note({ volume: percent }),
    audioTrack: unsupported,
    subtitleTrack: unsupported,
    addSlave: unsupported,
    ...(hasOutput && { output: ({ name }: { name: string | null }) => note({ output: name }) }),
    session: (widget) => showWidget({ widget }),
    sessionArtwork: (artwork) => showWidget({ artwork }),
    sessionClear: () => showWidget({ widget: undefined, artwork: undefined }),
  }

  await page.exposeFunction('emitPlayerEvent', handleElementEvent)
  await page.evaluate(createElement)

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
    /** Returns where the element is, and whether it sounds. */
    state: () =>
      page.evaluate(() => {
        const { currentTime, paused, playbackRate } = document.querySelector('audio')!
        return { seconds: currentTime, isPlaying: !paused, playbackRate }
      }),
    close: () => context.close(),
  }
}

export type ShellPlayerStandIn = Awaited<ReturnType<typeof startShellPlayer>>

/** Gives a shell a player, for `installShell`. */
export const withPlayer = (shell: Shell, player: ShellPlayerStandIn): Shell =>
  shell.platform === 'desktop'
    ? { ...shell, globals: { ...shell.globals, kivVideo: player.desktop } }
    : { ...shell, plugins: { ...shell.plugins, KivVideo: player.phone } }

const ignoreFailure = (sending: Promise<unknown>): Promise<unknown> => sending.catch(() => {})

interface ElementChange {
  /** An empty string unloads the file. */
  src?: string
  timeMs?: number
  paused?: boolean
  rate?: number
}

const setElement = (page: Page, change: ElementChange): Promise<void> =>
  page.evaluate(({ src, timeMs, paused, rate }) => {
    const element = document.querySelector('audio')!
    if (src) element.src = src
    if (src === '') {
      element.removeAttribute('src')
      element.load()
    }
    if (rate) Object.assign(element, { defaultPlaybackRate: rate, playbackRate: rate })
    if (timeMs !== undefined) element.currentTime = timeMs / 1000
    if (paused) element.pause()
    // A file that cannot be played is reported by the element's "error" event.
    if (paused === false) element.play().catch(() => {})
  }, change)

/** Runs in the player's page, so it can use nothing else from this module. */
function createElement(): void {
  const element = document.body.appendChild(document.createElement('audio'))
  const on = (name: string, toEvent: () => PlayerEvent) =>
    element.addEventListener(name, () => {
      if (element.hasAttribute('src')) void emitPlayerEvent(toEvent())
    })
  on('playing', () => ({ kind: 'playing', playing: true }))
  on('pause', () => ({ kind: 'playing', playing: false }))
  on('ended', () => ({ kind: 'ended' }))
  on('error', () => ({ kind: 'error', bytes: element.error?.code !== 2 }))
  on('timeupdate', () => ({
    kind: 'position',
    timeMs: Math.round(element.currentTime * 1000),
    durationMs: Math.round((element.duration || 0) * 1000),
  }))
}
