import type { ShellDisk } from './disk'
import type { PictureWay } from './player'

/** A file that a shell has passed to the operating system. */
export interface HandOver {
  action: 'open' | 'reveal' | 'share'
  path: string
  mime?: string
}

/** A stand-in for a native shell. Its globals and plugins run in Node. */
export interface Shell {
  readonly platform: 'desktop' | 'android' | 'ios'
  readonly disk: ShellDisk
  readonly globals: Readonly<Record<string, object>>
  readonly plugins: Readonly<Record<string, object>>
  /** How the pictures of a video reach the screen, if there is a player that shows them. */
  readonly pictures?: PictureWay
  /** The root of the shell's own HTTP server, which serves the phone's files or the desktop's streams. */
  readonly url: string
  /** What a real shell would have opened, revealed or shared so far. */
  readonly handOvers: readonly HandOver[]
  /** The calls that pages have made so far, as "App.exitApp". */
  readonly calls: string[]
  /** The plugins and globals whose every method fails. */
  readonly rejecting: Set<string>
  /** Called when a page starts inside the shell, with a function that loads it anew. */
  onPageStart?(reload: () => Promise<unknown>): void
  /** Stops the shell and deletes its disk. */
  close(): Promise<unknown>
}
