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
  readonly platform: 'desktop' | 'android'
  readonly disk: ShellDisk
  readonly globals: Readonly<Record<string, object>>
  readonly plugins: Readonly<Record<string, object>>
  /** How the pictures of a video reach the screen, if there is a player that shows them. */
  readonly pictures?: PictureWay
  /** The root of the shell's own HTTP server, which serves the phone's files or the desktop's streams. */
  readonly url: string
  /** What a real shell would have opened, revealed or shared so far. */
  readonly handOvers: readonly HandOver[]
  /** Stops the shell and deletes its disk. */
  close(): Promise<unknown>
}
