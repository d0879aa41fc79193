import type { Router } from 'vue-router'
import { logError } from '@/base/errors'
import type { AppPlugin, LocalNotificationsPlugin } from '@/platform/bridge'
import { notificationTapTarget } from '@/platform/local-notifications'
import { navigateToChat, navigateToRoute } from '@/platform/notifications'
import { shellPlugin } from '@/platform/plugins'
import { deepLinkRoute } from '@/shell/navigation/deep-links'
import { startSharedFilesWatch } from '@/shell/shared-files/native-shared-files'
import { updateService } from '@/shell/updates/update-service'

/** Follows what a native shell reports: tapped notifications, opened links and shared files. */
export async function followShellEvents(router: Router): Promise<void> {
  updateService
    .checkForUpdate()
    .catch((error: unknown) => console.warn('[App] update check:', error))
  await shellPlugin<LocalNotificationsPlugin>('LocalNotifications')?.addListener(
    'localNotificationActionPerformed',
    ({ notification }) => {
      const target = notificationTapTarget(notification.extra)
      if (target?.kind === 'chat') navigateToChat(target.chatId)
      else if (target) navigateToRoute(target.path)
    },
  )
  await shellPlugin<AppPlugin>('App')?.addListener('appUrlOpen', ({ url }) => {
    const route = deepLinkRoute(url)
    // The shell has no address bar, so an unknown path would leave the user on an empty screen.
    if (!route || !router.resolve(route).matched.length) return
    console.log(`[App] ${maskSecrets(url)} → ${maskSecrets(route)}`)
    void router.push(route)
  })
  await startSharedFilesWatch((files) => {
    console.log('[App]', files.map(({ name }) => name).join(', '))
    import('@/shell/shared-files/share-flow')
      .then(({ handleSharedFiles }) => handleSharedFiles(files))
      .catch(logError('[App] shared files:'))
  })
}

/** Hides the query values and the fragment, which may hold the keys of a chat. */
const maskSecrets = (address: string): string =>
  address.replace(/#.*$/s, '#…').replace(/=[^&#]*/g, '=…')
