import type { Router } from 'vue-router'
import { logError } from '@/base/errors'
import type { AppPlugin, LocalNotificationsPlugin, SharedFile } from '@/platform/native/bridge'
import { notificationTapTarget } from '@/platform/native/local-notifications'
import {
  navigateToChat,
  navigateToRoute,
  requestNotificationPermission,
} from '@/platform/notifications'
import { shellPlugin } from '@/platform/native/plugins'
import { startupHealth } from '@/platform/startup-health'
import { deepLinkRoute } from '@/shell/navigation/deep-links'
import { releaseSharedFile, startSharedFilesWatch } from '@/shell/shared-files/native-shared-files'
import { updateService } from '@/shell/updates/update-service'
import { runSteps } from './steps'

/** Follows what a native shell reports: tapped notifications, opened links and shared files. */
export const followShellEvents = (router: Router): Promise<void> =>
  runSteps('[App]', {
    'notification permission': askForNotifications,
    'update check': checkForUpdate,
    'notification taps': followNotificationTaps,
    links: () => followLinks(router),
    'shared files': () => startSharedFilesWatch((files) => void takeSharedFiles(files)),
  })

/** Does not wait for the answer, which the user may give much later. */
function askForNotifications(): void {
  requestNotificationPermission().catch((error: unknown) => {
    console.error('[App] notifications:', error)
    startupHealth.note('push', error)
  })
}

function checkForUpdate(): void {
  updateService
    .checkForUpdate()
    .catch((error: unknown) => console.warn('[App] update check:', error))
}

const followNotificationTaps = () =>
  shellPlugin<LocalNotificationsPlugin>('LocalNotifications')?.addListener(
    'localNotificationActionPerformed',
    ({ notification }) => {
      const target = notificationTapTarget(notification.extra)
      if (target?.kind === 'chat') navigateToChat(target.chatId)
      else if (target) navigateToRoute(target.path)
    },
  )

const followLinks = (router: Router) =>
  shellPlugin<AppPlugin>('App')?.addListener('appUrlOpen', ({ url }) => {
    const route = deepLinkRoute(url)
    // The shell has no address bar, so an unknown path would leave the user on an empty screen.
    if (!route || !router.resolve(route).matched.length) return
    console.log(`[App] ${maskSecrets(url)} → ${maskSecrets(route)}`)
    void router.push(route)
  })

async function takeSharedFiles(files: SharedFile[]): Promise<void> {
  console.log('[App]', files.map(({ name }) => name).join(', '))
  try {
    const { handleSharedFiles } = await import('@/shell/shared-files/share-flow')
    await handleSharedFiles(files)
  } catch (error) {
    logError('[App] shared files:')(error)
    for (const file of files) await releaseSharedFile(file)
  }
}

/** Hides the query values and the fragment, which may hold the keys of a chat. */
const maskSecrets = (address: string): string =>
  address.replace(/#.*$/s, '#…').replace(/=[^&#]*/g, '=…')
