import { useBackButton } from '@ionic/vue'
import { useEventListener } from '@vueuse/core'
import { onScopeDispose } from 'vue'
import { isDialogOpen } from '@/shell/navigation/overlays'

/** The app itself handles the back button at 99.5, and Ionic's overlays at 100. */
export const LIGHTBOX_BACK_PRIORITY = 101

interface KeyDeps {
  isOpen: () => boolean
  close: () => void
  /** Called for every key. */
  onAnyKey: () => void
  /** What each of the viewer's keys does. */
  actions: Readonly<Record<string, () => void>>
}

/** What uses the arrows or Escape itself. */
const KEY_OWNERS = 'input, textarea, select, video, audio, [role=menu], [role=listbox]'

/** Handles the keyboard and a phone's back button while the viewer is the topmost thing. */
export function useKeys({ isOpen, close, onAnyKey, actions }: KeyDeps): void {
  useEventListener(document, 'keydown', (event) => {
    if (!isOpen()) return
    onAnyKey()
    const { key, ctrlKey, metaKey, altKey, target, defaultPrevented } = event
    if (defaultPrevented || ctrlKey || metaKey || altKey || isDialogOpen()) return
    const isOwned = key !== 'Escape' && target instanceof Element && target.closest(KEY_OWNERS)
    const act = key === 'Escape' ? close : Object.hasOwn(actions, key) && actions[key]
    if (!act || isOwned) return
    event.preventDefault()
    // The screen behind the viewer listens too, and would end a selection on the same Escape.
    event.stopImmediatePropagation()
    act()
  })

  const backButton = useBackButton(LIGHTBOX_BACK_PRIORITY, (processNextHandler) =>
    isOpen() && !isDialogOpen() ? close() : processNextHandler(),
  )
  onScopeDispose(() => backButton.unregister())
}
