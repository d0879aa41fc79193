import { isPhoneShell } from '@/files/shell/phone'
import { shellGlobal, shellPlugin } from '@/platform/plugins'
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
