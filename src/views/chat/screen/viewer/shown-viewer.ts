import { type Ref, shallowReactive, shallowReadonly } from 'vue'
import type { ViewerItem } from '../../../viewer/types'
import type { ViewerLeases } from './viewer-leases'

/** One opening of the media viewer. It has its own leases, so that none can end another's. */
export interface ViewerOpening {
  number: number
  chatId: string
  /** The file that the user pressed. */
  fileId: string
  /** At first only that file, and then all media of the chat. */
  items: Readonly<Ref<readonly ViewerItem[]>>
  leases: ViewerLeases
}

const state = shallowReactive<{ isOpen: boolean; opening?: ViewerOpening | undefined }>({
  isOpen: false,
})

/** The page's one media viewer. `opening` lasts until it has faded out. */
export const shownViewer = {
  state: shallowReadonly(state),
  open: (opening: ViewerOpening): void => void Object.assign(state, { opening, isOpen: true }),
  close: (): void => void (state.isOpen = false),
  clear: (): void => void Object.assign(state, { opening: undefined, isOpen: false }),
}
