import type { AppPlugin, BrowserPlugin, HttpPlugin } from '@/platform/native/bridge'
import { PluginEvents } from './events'

/** Creates the plugins that every shell has, with switches for what the system does. */
export function createSystem() {
  const events = new PluginEvents()
  const record = {
    /** The addresses that were opened outside the app. */
    opened: [] as string[],
    exits: 0,
  }

  const App: AppPlugin = {
    addListener: events.addListener as AppPlugin['addListener'],
    async exitApp() {
      record.exits++
    },
  }
  const Browser: BrowserPlugin = {
    async open({ url }) {
      record.opened.push(url)
    },
  }
  const Http: HttpPlugin = {
    async get({ url, headers, readTimeout, responseType }) {
      const response = await fetch(url, {
        ...(headers && { headers }),
        ...(readTimeout && { signal: AbortSignal.timeout(readTimeout) }),
        // Following none also follows none to plain http.
        redirect: 'error',
      })
      const text = await response.text()
      const isJson = responseType === 'json' && response.ok
      return { status: response.status, data: isJson ? JSON.parse(text) : text }
    },
  }

  return {
    record,
    plugins: { App, Browser, Http },
    /** Moves the app to the foreground or the background. */
    setForeground(isActive: boolean): void {
      events.emit('appStateChange', { isActive })
      if (isActive) events.emit('resume')
    },
    /** Opens the app with an address. */
    openLink: (url: string): void => events.emit('appUrlOpen', { url }),
  }
}
