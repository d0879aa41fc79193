import type { ViewerContext, ViewerVideo } from '../types'

/** Plays the current video. */
export const useViewerVideo = (_viewer: ViewerContext): ViewerVideo => ({
  shownIn: undefined,
  isPaused: false,
  isAutoStarting: false,
  duration: undefined,
  isBehindPage: false,
  start() {},
  stop() {},
})
