import type {
  DockBridge,
  PlatformFactsBridge,
  RemoteConfigBridge,
  ShellUpdater,
  WindowBridge,
} from '@/platform/native/bridge'
import { PluginEvents } from './events'

/** Creates the globals through which a desktop's system serves the app, and switches for it. */
export function createDesktopSystem() {
  const events = new PluginEvents()
  const settings = {
    /** The version that runs. A restart replaces it by `nextVersion`. */
    version: '1.0.0',
    nextVersion: '1.0.0',
    /** Where the deployment's configuration is. Without it, reading the configuration fails. */
    configUrl: '',
    isTranslated: false,
    failsReset: false,
    /** The user lets runnable files into linked folders when the app asks. */
    allowsExecutables: true,
  }
  const record = { badge: 0, isWindowVisible: true, restarts: 0, resets: 0 }
  let reload: () => Promise<unknown> = async () => {}

  const listen = (event: string) => (listener: (detail: string) => void) =>
    events.addListener(event, (detail) => listener(String(detail)))

  const remoteConfig: RemoteConfigBridge = {
    fetch: async () => (await fetch(settings.configUrl)).text(),
  }
  const dock: DockBridge = { setBadge: (count) => void (record.badge = count) }
  const shellUpdater: ShellUpdater = {
    getAppVersion: async () => settings.version,
    onUpdateDownloaded: listen('downloaded'),
    onUpdateFailed: listen('failed'),
    restartApp() {
      settings.version = settings.nextVersion
      record.restarts++
      // Not awaited: the page that asked is the one that goes away.
      void reload()
    },
  }
  const kivPlatform: PlatformFactsBridge = {
    facts: async () => ({ translated: settings.isTranslated }),
  }
  const kivWindow: WindowBridge = {
    visible: async () => record.isWindowVisible,
    // `installShell` makes a function of the handle that this returns.
    onVisibleChanged: (listener) =>
      events.addListener('visible', (visible) => listener(visible === true)) as never,
    async show() {
      setWindowVisible(true)
      return true
    },
  }
  const kivDevice = {
    async resetDevice() {
      if (settings.failsReset) throw new Error('The keychain is locked')
      record.resets++
    },
  }

  function setWindowVisible(isVisible: boolean): void {
    record.isWindowVisible = isVisible
    events.emit('visible', isVisible)
  }

  return {
    settings,
    record,
    globals: { remoteConfig, dock, shellUpdater, kivPlatform, kivWindow, kivDevice },
    setWindowVisible,
    /** Reports that an update has been downloaded, into which a restart leads. */
    finishDownload(version: string): void {
      settings.nextVersion = version
      events.emit('downloaded', version)
    },
    failUpdate: (reason: string): void => events.emit('failed', reason),
    setReload: (load: typeof reload): void => void (reload = load),
  }
}
