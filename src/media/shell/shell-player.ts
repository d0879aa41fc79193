import { isPhoneShell } from '@/files/shell/phone'
import { shellGlobal, shellPlugin } from '@/platform/native/plugins'
import type { YuvFrame } from '../video/frames/i420'
import { desktopPlayerAdapter } from './desktop-player-adapter'
import type { DesktopPlayer, ShellPlayer } from './types'

interface Choice {
  player: ShellPlayer | null
  /** The desktop shell's global, behind its adapter. */
  desktop: DesktopPlayer | null
}

let choice: Choice | undefined

const choose = (): Choice => (choice ??= findPlayer())

function findPlayer(): Choice {
  if (isPhoneShell()) {
    const plugin = shellPlugin<ShellPlayer>('KivVideo')
    // An older shell has the plugin only for posters.
    const canPlay = typeof plugin?.playAudio === 'function'
    return { player: canPlay ? plugin : null, desktop: null }
  }
  const found = shellGlobal<DesktopPlayer>('kivVideo', 'playAudio')
  const desktop = found?.available === true ? found : null
  return { player: desktop && desktopPlayerAdapter(desktop), desktop }
}

/** Returns the native player of the shell, or null. It is looked up once. */
export const shellPlayer = (): ShellPlayer | null => choose().player
export const hasShellPlayer = (): boolean => shellPlayer() !== null
export const isDesktopShellPlayer = (): boolean => choose().desktop !== null
export const isPhoneShellPlayer = (): boolean => hasShellPlayer() && !isDesktopShellPlayer()

/** Returns the desktop shell's global, for what the phone's player does not have. */
export const desktopPlayer = (): DesktopPlayer | null => choose().desktop

/** Whether the shell's player can also show videos. */
export function shellPlaysVideo(): boolean {
  const { player, desktop } = choose()
  return desktop ? desktop.video === true : typeof player?.play === 'function'
}

/** Whether the shell hands the pictures of a video to the page. */
export const shellSendsFrames = (): boolean => choose().desktop?.frames === true

const nothing = (): void => {}

/** Returns a function that removes the listener. */
export const onShellFrame = (listener: (frame: YuvFrame) => void): (() => void) =>
  choose().desktop?.onFrame?.(listener) ?? nothing

/** Calls back after each picture that the shell has drawn on the page's canvas itself. */
export const onShellTexture = (listener: () => void): (() => void) =>
  choose().desktop?.onTexture?.(listener) ?? nothing
