import { inject, type InjectionKey, provide } from 'vue'
import type { ViewerContext, ViewerVideo } from './types'

type Viewer = ViewerContext & { readonly video: ViewerVideo }

const key: InjectionKey<Viewer> = Symbol('media viewer')

export const provideViewer = (viewer: Viewer): void => provide(key, viewer)

/** Returns the media viewer around the current component. */
export function useViewer(): Viewer {
  const viewer = inject(key)
  if (!viewer) throw new Error('There is no media viewer around this component')
  return viewer
}
