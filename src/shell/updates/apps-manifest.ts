import { hasNonEmptyStrings, isRecord } from '@/protocol/encoding'
import { downloadOrigin } from '@/platform/deployment'

export const APPS_MANIFEST_URL = `${downloadOrigin}/updates/apps.json`
/** The page that lists the builds for all platforms. */
export const DOWNLOADS_PAGE_URL = `${downloadOrigin}/updates/index.html`

/** The newest build for one platform. */
export interface AppBuild {
  url: string
  version: string
}

/** The newest builds by platform, such as "mac" or "android". */
export type AppsManifest = ReadonlyMap<string, AppBuild>

/** Returns undefined if the manifest cannot be loaded or lists no usable build. */
export async function fetchAppsManifest(
  fetch: typeof globalThis.fetch = globalThis.fetch,
  url = APPS_MANIFEST_URL,
): Promise<AppsManifest | undefined> {
  try {
    const answer = await fetch(url, { cache: 'no-cache' })
    if (!answer.ok) throw new Error(`${answer.status} from ${url}`)
    const manifest = parseAppsManifest(await answer.json())
    if (!manifest) console.warn('[Приложения] No entry has an address and a version:', url)
    return manifest
  } catch (error) {
    console.warn('[Приложения] The manifest did not load:', error)
    return undefined
  }
}

export function parseAppsManifest(value: unknown): AppsManifest | undefined {
  const builds = new Map<string, AppBuild>()
  for (const [platform, build] of Object.entries(isRecord(value) ? value : {})) {
    if (!hasNonEmptyStrings(build, ['url', 'version'])) continue
    const { url, version } = build
    // The addresses become links, so none may run a script.
    if (/^https?:\/\//i.test(url)) builds.set(platform, { url, version })
  }
  return builds.size ? builds : undefined
}
