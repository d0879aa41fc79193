import { asNonEmptyString, asString, omitNullish } from '@/base/values'
import { fieldsOf, isRecord } from '@/protocol/encoding'
import { builtInServerUrl } from '@/platform/deployment'

declare global {
  /** Set by the page's `config.js` before the app starts. */
  var __KIV_CONFIG__: unknown
}

export interface DefaultPool {
  name: string
  key: string
  serverUrl: string
  slug?: string
}

/** A service's contact card from the configuration. Its fields are not validated here. */
export type ServiceCard = Record<string, unknown>

export interface RuntimeConfig {
  configUrl?: string
  defaultServerUrl: string
  defaultPool: DefaultPool
  buddyLobby: ServiceCard | null
  stickerService: ServiceCard | null
}

/**
 * Returns the deployment's configuration. Not cached, because it may be replaced while the page
 * runs.
 */
export function getRuntimeConfig(): RuntimeConfig {
  const config = fieldsOf(globalThis.__KIV_CONFIG__)
  const pool = fieldsOf(config.defaultPool)
  return {
    ...omitNullish({ configUrl: asNonEmptyString(config.configUrl) }),
    defaultServerUrl: asString(config.defaultServerUrl) ?? '',
    defaultPool: {
      name: asString(pool.name) ?? '',
      key: asString(pool.key) ?? '',
      serverUrl: asString(pool.serverUrl) ?? '',
      ...omitNullish({ slug: asNonEmptyString(pool.slug) }),
    },
    buddyLobby: isRecord(config.buddyLobby) ? config.buddyLobby : null,
    stickerService: isRecord(config.stickerService) ? config.stickerService : null,
  }
}

export const getDefaultServerUrl = (): string =>
  normalizeServerUrl(getRuntimeConfig().defaultServerUrl || builtInServerUrl)

/** Returns the configured default pool with its relay URL filled in, or null if there is none. */
export function getDefaultPoolConfig(): DefaultPool | null {
  const { defaultPool } = getRuntimeConfig()
  if (!defaultPool.name || !defaultPool.key) return null
  const { serverUrl } = defaultPool
  // A whole URL stays as written, whatever its path.
  const url = isSocketUrl(serverUrl) ? serverUrl : normalizeServerUrl(serverUrl)
  return { ...defaultPool, serverUrl: url || getDefaultServerUrl() }
}

export const getBuddyLobby = (): ServiceCard | null => getRuntimeConfig().buddyLobby
export const getStickerService = (): ServiceCard | null => getRuntimeConfig().stickerService
/** Whether this deployment has a bot that turns other services' packs into packs of this one. */
export const hasStickerService = (): boolean => getStickerService() !== null

const isSocketUrl = (address: string): boolean => /^wss?:\/\//.test(address)

/** Turns a relay address, which may be a bare host name, into its WebSocket URL. */
export function normalizeServerUrl(address: string | undefined): string {
  const trimmed = address?.trim()
  if (!trimmed) return ''
  const url = isSocketUrl(trimmed) ? trimmed : `wss://${trimmed}`
  return url.endsWith('/ws') ? url : `${url.replace(/\/$/, '')}/ws`
}
