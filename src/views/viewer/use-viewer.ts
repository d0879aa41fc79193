import { inject, type InjectionKey, provide } from 'vue'
import type { ControlsAutoHide } from '@/media/video/use-controls-auto-hide'
import type { PickMenu } from './pick-menu/use-pick-menu'
import type { PageTracks } from './tracks/use-page-tracks'
import type { ViewerContext, ViewerVideo } from './types'

interface Viewer extends ViewerContext {
  readonly video: ViewerVideo
  readonly controls: ControlsAutoHide
  /** Tracks for a video on the page. One in the shell's player has its own. */
  readonly tracks: PageTracks
  readonly menu: PickMenu
}

const key: InjectionKey<Viewer> = Symbol('media viewer')

export const provideViewer = (viewer: Viewer): void => provide(key, viewer)

/** Returns the media viewer around the current component. */
export function useViewer(): Viewer {
  const viewer = inject(key)
  if (!viewer) throw new Error('There is no media viewer around this component')
  return viewer
}
