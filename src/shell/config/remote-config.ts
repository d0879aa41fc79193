import { errorMessageOf } from '@/base/errors'
import { sleep } from '@/base/sleep'
import { waitWithin } from '@/base/wait-within'
import { readLocalStorage, writeLocalStorage } from '@/platform/local-storage'
import { getRuntimeConfig } from '@/relay/runtime-config'
import { CONFIG_FETCH_TIMEOUT_MS, type ConfigFetcher, configFetcher } from './config-fetcher'
import { parseRuntimeConfig, type RemoteConfig } from './parse-runtime-config'

const RUNTIME_CONFIG_CACHE_KEY = 'kiv.runtimeConfig'

/** How long after its beginning a page load still waits for the configuration, if it has a copy. */
const START_WAIT_MS = 6000
/** However slow the page was, an answer that is on its way gets this long. */
const LEAST_WAIT_MS = 500

/**
 * Fetches the deployment's current configuration, if the page's `config.js` says from where. If it
 * does not come in time, the copy of the last one applies. Never rejects.
 */
export async function loadRemoteConfig(fetchConfig: ConfigFetcher = configFetcher): Promise<void> {
  const { configUrl } = getRuntimeConfig()
  if (!configUrl) return
  try {
    const cached = readCachedConfig()
    if (cached) applyRuntimeConfig(cached)
    const fetching = fetchRemoteConfig(configUrl, fetchConfig)
    // A slow device may have taken seconds to get here. Without a copy, the first pool depends on
    // the answer.
    const left = Math.max(LEAST_WAIT_MS, START_WAIT_MS - performance.now())
    const limit = cached ? [sleep(left)] : []
    const config = await Promise.race([fetching, ...limit])
    if (config) applyRuntimeConfig(config)
  } catch (error) {
    console.warn('[RemoteConfig] The configuration could not be applied:', error)
  }
}

/** Fetches the configuration and keeps a copy, which the next start uses if this one goes on. */
async function fetchRemoteConfig(
  url: string,
  fetchConfig: ConfigFetcher,
): Promise<RemoteConfig | undefined> {
  let text: string
  try {
    // The limit covers the body too: a server that trickles it would keep the page blank.
    text = await waitWithin(fetchConfig(url), CONFIG_FETCH_TIMEOUT_MS, url)
  } catch (error) {
    console.warn('[RemoteConfig] Not fetched, so the last known values apply:', error)
    return undefined
  }
  try {
    const config = parseRuntimeConfig(text)
    saveCachedConfig(config)
    console.log(`[RemoteConfig] ${url}: ${config.defaultPool.name}`)
    return config
  } catch (error) {
    console.warn('[RemoteConfig] The answer is not a configuration:', errorMessageOf(error))
    return undefined
  }
}

/** Merges a fetched configuration into the page's. What it leaves empty keeps its old value. */
export function applyRuntimeConfig(config: RemoteConfig): void {
  const before = getRuntimeConfig()
  globalThis.__KIV_CONFIG__ = {
    ...before,
    defaultServerUrl: config.defaultServerUrl || before.defaultServerUrl,
    defaultPool: config.defaultPool,
    buddyLobby: config.buddyLobby ?? before.buddyLobby,
    stickerService: config.stickerService ?? before.stickerService,
  }
}

export function readCachedConfig(): RemoteConfig | undefined {
  try {
    return parseRuntimeConfig(readLocalStorage(RUNTIME_CONFIG_CACHE_KEY) ?? '')
  } catch {
    return undefined
  }
}

export const saveCachedConfig = (config: RemoteConfig): void =>
  writeLocalStorage(RUNTIME_CONFIG_CACHE_KEY, JSON.stringify(config))
