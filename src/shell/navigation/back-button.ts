import type { AppPlugin } from '@/platform/native/bridge'
import { shellPlugin } from '@/platform/native/plugins'
import { navigate, setExitHandler, useNavigation } from '.'
import { closeTopmostOverlay } from './overlays'

/** Above Ionic's side menu (99) and below its dialogs (100), so that those close first. */
const PRIORITY = 99.5

type BackButtonEvent = CustomEvent<{
  register(priority: number, handler: () => unknown): void
}>

/**
 * Makes a phone's back button close what lies over the page, then go back, then leave the app. The
 * app is also left from the chat list, when that is open as a side menu.
 */
export function installBackButton(isSideMenuOpen: () => Promise<boolean>): void {
  const { settingsSection } = useNavigation()
  // In the settings, the side menu shows their sections instead of the chats.
  const isListOpen = async () => !settingsSection.value && (await isSideMenuOpen())
  const exit = () => shellPlugin<AppPlugin>('App')?.exitApp()
  setExitHandler(exit)
  document.addEventListener('ionBackButton', (event) => {
    ;(event as BackButtonEvent).detail.register(PRIORITY, async () => {
      try {
        if (closeTopmostOverlay()) return
        await ((await isListOpen()) ? exit() : navigate({ type: 'back' }))
      } catch (error) {
        console.warn('[Навигация] back button:', error)
      }
    })
  })
}
