import { omitNullish } from '@/base/values'
import { shellSurfaceRect } from './surface'
import type { Artwork, DesktopPlayer, ShellPlayer, ShellPlayerEvents } from './types'

/** Gives the desktop shell's global the operations of the phone's plugin. */
export function desktopPlayerAdapter(desktop: DesktopPlayer): ShellPlayer {
  const seeker = startSeeker(desktop)
  let isWidgetMissing = false

  async function tellWidget(answer: Promise<boolean>): Promise<void> {
    if ((await answer) !== false || isWidgetMissing) return
    isWidgetMissing = true
    console.warn('[Звук] эта площадка не ведёт системный виджет')
  }

  return {
    play: ({ url, startMs }) => seeker.start(() => desktop.play(url, shellSurfaceRect()), startMs),
    playAudio: ({ url, startMs }) => seeker.start(() => desktop.playAudio(url), startMs),
    stop: async () => {
      seeker.cancel()
      await desktop.stop()
    },
    pause: () => desktop.pause(),
    resume: () => desktop.resume(),
    seek: ({ timeMs }) => desktop.seek(timeMs),
    rate: ({ rate }) => desktop.rate(rate),
    tracks: () => desktop.tracks(),
    volume: ({ percent }) => requireShellYes(desktop.volume(percent), 'громкость'),
    audioTrack: ({ id }) => requireShellYes(desktop.audioTrack(id), 'звуковая дорожка'),
    subtitleTrack: ({ id }) => requireShellYes(desktop.subtitleTrack(id), 'субтитры'),
    addSlave: ({ kind, url, select }) =>
      requireShellYes(desktop.addSlave(kind, url, select), 'приложенная дорожка'),
    ...(desktop.output && {
      output: ({ name }) => requireShellYes(desktop.output?.(name), 'устройство вывода'),
    }),
    session: (info) => tellWidget(desktop.nowPlaying(info)),
    sessionArtwork: (artwork) => {
      const { picture, icon }: { picture?: string; icon?: string } = artwork as Partial<Artwork>
      return tellWidget(desktop.nowPlayingArtwork(picture ?? null, icon ?? null))
    },
    sessionClear: () => tellWidget(desktop.nowPlayingClear()),
    addListener: async (kind, listener) => ({
      remove: desktop.onEvent((event) => {
        if (event.kind !== kind) return
        const { timeMs, durationMs, percent, playing, command, seekMs } = event
        const fields = omitNullish({ timeMs, durationMs, percent, playing, command, seekMs })
        // The shell is trusted to send the fields that belong to the kind.
        listener(fields as ShellPlayerEvents[typeof kind])
      }),
    }),
  }
}

/** The desktop answers some operations with a boolean, and anything but true is a refusal. */
export async function requireShellYes(
  answer: Promise<unknown> | undefined,
  what: string,
): Promise<void> {
  if ((await answer) !== true) throw new Error(`площадка не взяла: ${what}`)
}

/** The desktop's player always starts at 0, so a later position is reached once it plays. */
function startSeeker(desktop: DesktopPlayer) {
  // Left over from a file that never played, a listener would move the next one.
  let cancelLast: (() => void) | undefined

  async function start(play: () => Promise<boolean>, startMs = 0): Promise<{ shown: boolean }> {
    cancelLast?.()
    const cancel = startMs > 0 ? seekAfterFirstPlaying(desktop, startMs) : undefined
    cancelLast = cancel
    const shown = (await play()) === true
    if (!shown) cancel?.()
    return { shown }
  }
  return { start, cancel: () => cancelLast?.() }
}

/** Returns a function that gives the seek up. */
export function seekAfterFirstPlaying(
  player: Pick<DesktopPlayer, 'onEvent' | 'seek'>,
  startMs: number,
): () => void {
  const stop = player.onEvent(({ kind, playing }) => {
    if (kind !== 'playing' || playing !== true) return
    stop()
    player.seek(startMs).catch((error: unknown) => {
      console.warn('[Кино] перемотка площадки не сработала', error)
    })
  })
  return stop
}
