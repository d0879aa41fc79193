import type { ShellRect } from './types'

const NOWHERE: ShellRect = { x: 0, y: 0, width: 0, height: 0 }

let findSurface: (() => ShellRect) | null = null

/** Sets the function that finds where the desktop shell should draw a video. */
export function setShellSurfaceProvider(provider: (() => ShellRect) | null): void {
  findSurface = provider
}

export const shellSurfaceRect = (): ShellRect => findSurface?.() ?? NOWHERE
