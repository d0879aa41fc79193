/*
 * Gets the configuration as raw text by the first route available: the desktop shell, the native
 * HTTP plugin or the browser. Parsing is left to the caller, which sees a failure as a rejected
 * promise.
 */
import type { HttpPlugin, RemoteConfigBridge } from '@/platform/native/bridge'
import { shellGlobal, shellPlugin } from '@/platform/native/plugins'

export const CONFIG_FETCH_TIMEOUT_MS = 6000

export type ConfigFetcher = (url: string) => Promise<string>

/** Fetches the text of the configuration in the way that suits the page's host. */
export const configFetcher: ConfigFetcher = (url) => {
  const desktop = shellGlobal<RemoteConfigBridge>('remoteConfig', 'fetch')
  // The desktop shell is not given `url`, so the argument has no effect there.
  if (desktop) return desktop.fetch()
  const http = shellPlugin<HttpPlugin>('Http')
  return http ? fetchConfigNative(url, http) : fetchConfigBrowser(url)
}

async function fetchConfigNative(url: string, http: HttpPlugin): Promise<string> {
  // Connecting and reading each have their own limit, so both together may exceed 6 seconds.
  const { status, data } = await http.get({
    url,
    headers: { 'Cache-Control': 'no-cache' },
    connectTimeout: CONFIG_FETCH_TIMEOUT_MS,
    readTimeout: CONFIG_FETCH_TIMEOUT_MS,
    responseType: 'text',
  })
  if (status < 200 || status > 299) throw new Error(`HTTP ${status}`)
  // Some shells parse a JSON answer although text was asked for.
  return typeof data === 'string' ? data : data ? JSON.stringify(data) : ''
}

async function fetchConfigBrowser(url: string): Promise<string> {
  const signal = AbortSignal.timeout(CONFIG_FETCH_TIMEOUT_MS)
  const response = await fetch(url, { cache: 'no-store', signal })
  // `fetch` also resolves for an answer such as 404, whose body must not pass for a configuration.
  if (!response.ok) throw new Error(`HTTP ${response.status}`)
  return response.text()
}
