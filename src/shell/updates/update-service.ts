/*
 * Looks for a newer Android build in the manifest and takes it through download and installation,
 * publishing each step in one shared state. `startUpdate` does nothing until `checkForUpdate` has
 * offered a version, and it reads the manifest again before it installs. The state object is
 * replaced on every change, because a shallow ref does not notice changes inside it.
 */
import { readonly, shallowRef } from 'vue'
import { translate } from '@/locales'
import type { HttpPlugin, KivUpdatePlugin } from '@/platform/native/bridge'
import { nativePlatform } from '@/platform/native/native-platform'
import { shellPlugin } from '@/platform/native/plugins'
import { APP_VERSION } from '@/storage/journal/version'
import { showOutcome } from '../dialogs/toast'
import { type AppBuild, appsManifestUrl, isSafeDownload, parseAppsManifest } from './apps-manifest'
import { versionIsNewer } from './version-is-newer'

export type UpdateStage =
  | 'idle'
  | 'available'
  | 'downloading'
  | 'confirm'
  | 'needs-permission'
  | 'failed'

export interface UpdateState {
  stage: UpdateStage
  /** The offered version. Empty when idle. */
  version: string
  /**
   * Starts at 0 with the download, follows the plugin's progress events, and is 100 once the
   * install call has resolved.
   */
  percent: number
}

const IDLE: UpdateState = { stage: 'idle', version: '', percent: 0 }
const state = shallowRef(IDLE)
export const updateState = readonly(state)

/**
 * Covers the time in which the manifest is read again. The stage is not yet "downloading" then, so
 * a second call would start a second installation.
 */
let isStarting = false

/** Offers newer Android packages, and has the shell download and install them. */
export const updateService = {
  async checkForUpdate(): Promise<void> {
    const { stage } = state.value
    // A new offer would overwrite the progress or the pending confirmation. After "failed" or
    // "needs-permission" the build can be offered again.
    if (!nativePlatform.isAndroid || stage === 'downloading' || stage === 'confirm') return
    const release = await fetchAndroidRelease()
    if (!release || !versionIsNewer(release.version, APP_VERSION)) return
    state.value = { stage: 'available', version: release.version, percent: 0 }
    console.log(`[Обновление] ${APP_VERSION} → ${release.version}`)
  },

  async startUpdate(): Promise<void> {
    const { version, stage } = state.value
    if (!version || stage === 'downloading' || isStarting) return
    isStarting = true
    try {
      await start(version)
    } catch (error) {
      // `start` handles a failed installation itself. When reading the manifest rejects, the state
      // is untouched and the offer can be tried again.
      console.warn('[Обновление] The feed was not read:', error)
      const message = translate('update.app_failed', { version })
      showOutcome('danger', message)
    }
    isStarting = false
  },
}

async function start(version: string): Promise<void> {
  const release = await fetchAndroidRelease()
  // Installs only what was offered. If 1.2 was offered and the manifest now lists 1.3 or no build,
  // the offer is withdrawn.
  if (release?.version !== version) {
    state.value = IDLE
    return
  }
  const plugin = shellPlugin<KivUpdatePlugin>('KivUpdate')
  if (!plugin) {
    console.warn('[Обновление] This platform does not install packages')
    state.value = { ...state.value, stage: 'failed' }
    return
  }
  state.value = { stage: 'downloading', version, percent: 0 }
  let progress: { remove(): unknown } | undefined
  try {
    // Listens before `install` is called, so that the first progress events are not missed.
    progress = await plugin.addListener('progress', ({ percent }) => {
      // An event that arrives after the stage has changed must not alter the percentage.
      if (state.value.stage === 'downloading')
        state.value = { ...state.value, percent: Number.isFinite(percent) ? percent : 0 }
    })
    const { needsPermission } = await plugin.install({ url: release.url, version })
    state.value = { stage: needsPermission ? 'needs-permission' : 'confirm', version, percent: 100 }
  } catch (error) {
    console.warn('[Обновление] The package was not installed:', error)
    state.value = { ...state.value, stage: 'failed' }
  } finally {
    // Still undefined if adding the listener itself failed.
    progress?.remove()
  }
}

/** Rejects if the list of builds cannot be read. */
async function fetchAndroidRelease(url = appsManifestUrl()): Promise<AppBuild | undefined> {
  const http = shellPlugin<HttpPlugin>('Http')
  // The list names the package to install, so its own address must meet the same rule as the
  // package's.
  if (!http || !isSafeDownload(url)) return undefined
  const headers = { 'Cache-Control': 'no-cache' }
  const { status, data } = await http.get({ url, headers, responseType: 'json' })
  if (status < 200 || status > 299) return undefined
  // The body is accepted as text or as parsed JSON. Malformed text throws here and rejects the
  // call.
  const manifest: unknown = typeof data === 'string' ? JSON.parse(data) : data
  return parseAppsManifest(manifest)?.get('android')
}
