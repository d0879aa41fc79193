import { randomUUID } from 'node:crypto'
import type {
  BadgePlugin,
  KeyboardPlugin,
  KivUpdatePlugin,
  LocalNotification,
  LocalNotificationsPlugin,
  SharedFile,
  SharedFilesPlugin,
} from '@/platform/native/bridge'
import type { ShellDisk } from './disk'
import { PluginEvents } from './events'

/** A file of another app. */
export interface OutsideFile {
  name: string
  mime: string
  bytes: Uint8Array
}

/** Creates the plugins through which a phone's system serves the app, and switches for it. */
export function createPhoneSystem(disk: ShellDisk) {
  const notificationEvents = new PluginEvents()
  const updateEvents = new PluginEvents()
  const sharedEvents = new PluginEvents()
  const faults = {
    refusesNotifications: false,
    /** The system must first allow installs from this source. */
    needsInstallPermission: false,
    failsInstalls: false,
  }
  const record = {
    notifications: [] as LocalNotification[],
    badge: 0,
    keyboard: undefined as 'DARK' | 'LIGHT' | undefined,
    /** The packages that the system's installer was given. */
    installs: [] as { version: string; bytes: number }[],
    /** Whether the status and navigation bars are hidden. */
    hidesBars: false,
    resets: 0,
  }

  const LocalNotifications: LocalNotificationsPlugin = {
    requestPermissions: async () => ({
      display: faults.refusesNotifications ? 'denied' : 'granted',
    }),
    async createChannel() {},
    async schedule({ notifications }) {
      if (!faults.refusesNotifications) record.notifications.push(...notifications)
    },
    addListener: notificationEvents.addListener as LocalNotificationsPlugin['addListener'],
  }

  const Badge: BadgePlugin = {
    async set({ count }) {
      record.badge = count
    },
    async clear() {
      record.badge = 0
    },
  }

  const Keyboard: KeyboardPlugin = {
    async setStyle({ style }) {
      record.keyboard = style
    },
  }

  const KivUpdate: KivUpdatePlugin = {
    addListener: updateEvents.addListener as KivUpdatePlugin['addListener'],
    async install({ url, version }) {
      if (faults.needsInstallPermission) return { needsPermission: true }
      const response = await fetch(url)
      if (!response.ok || !response.body) throw new Error(`HTTP ${response.status}`)
      const size = Number(response.headers.get('content-length'))
      let bytes = 0
      for await (const part of response.body) {
        bytes += part.length
        updateEvents.emit('progress', { percent: (100 * bytes) / size })
      }
      if (faults.failsInstalls) throw new Error('The package could not be parsed')
      record.installs.push({ version, bytes })
      return {}
    },
  }

  const KivDevice = {
    async systemBars({ hidden }: { hidden: boolean }) {
      record.hidesBars = hidden
    },
    async resetDevice() {
      record.resets++
    },
  }

  let shared: SharedFile[] = []
  let toPick: readonly OutsideFile[] = []

  async function copy({ name, mime, bytes }: OutsideFile): Promise<SharedFile> {
    const path = disk.path('shared', randomUUID())
    await disk.write(path, bytes)
    return { path, name, mime, size: bytes.length }
  }

  const SharedFiles: SharedFilesPlugin = {
    pick: async () => ({ files: await Promise.all(toPick.map(copy)) }),
    release: ({ path }) => disk.remove(path),
    async consumePending() {
      const files = shared
      shared = []
      return { found: files.length > 0, files }
    },
    addListener: sharedEvents.addListener,
  }

  return {
    faults,
    record,
    plugins: {
      LocalNotifications,
      Badge,
      Keyboard,
      KivDevice,
      SharedFiles,
    },
    /** Only Android installs packages. */
    androidPlugins: { KivUpdate },
    tapNotification: (notification: LocalNotification): void =>
      notificationEvents.emit('localNotificationActionPerformed', { notification }),
    /** Shares files of another app into this one. */
    async share(files: readonly OutsideFile[]): Promise<void> {
      const copies = await Promise.all(files.map(copy))
      // Not before the copies are made: the app may have taken the waiting files in the meantime.
      shared.push(...copies)
      sharedEvents.emit('sharedFilesReceived')
    },
    /** Sets what the user will choose in the system's file picker. */
    setPick: (files: readonly OutsideFile[]): void => void (toPick = files),
  }
}
