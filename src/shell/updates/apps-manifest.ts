import { hasNonEmptyStrings, isRecord } from '@/protocol/encoding'
import { linkOrigin } from '@/invites/link-origin'
import { downloadOrigin } from '@/platform/deployment'
import { nativePlatform } from '@/platform/native/native-platform'

/** Returns the address of a file on the host that offers the native apps. */
export const downloadUrl = (path: string): string =>
  // A shell's own origin exists only on the device.
  `${downloadOrigin || (nativePlatform.isNative ? linkOrigin() : '')}/updates/${path}`

export const appsManifestUrl = (): string => downloadUrl('apps.json')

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
  url = appsManifestUrl(),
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

/** Others on the way could replace what comes over plain http, and a phone would install it. */
export const isSafeDownload = (url: string): boolean =>
  /^(https:\/\/|http:\/\/(localhost|127\.0\.0\.1|\[::1\])[:/])/i.test(url)

export function parseAppsManifest(value: unknown): AppsManifest | undefined {
  const builds = new Map<string, AppBuild>()
  for (const [platform, build] of Object.entries(isRecord(value) ? value : {})) {
    if (!hasNonEmptyStrings(build, ['url', 'version'])) continue
    const { url, version } = build
    if (isSafeDownload(url)) builds.set(platform, { url, version })
  }
  return builds.size ? builds : undefined
}
