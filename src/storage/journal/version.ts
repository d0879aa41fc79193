// Both constants are substituted at build time.
declare const __APP_VERSION__: string
declare const __BUILD_TIME__: string

export const APP_VERSION: string = __APP_VERSION__

export interface AppVersionInfo {
  version: string
  build_time: string
  service: string
}

/**
 * Only `service` is fixed here; the version and build time are whatever the build put in place of
 * the constants.
 */
export const appVersionInfo = (): AppVersionInfo => ({
  version: APP_VERSION,
  build_time: __BUILD_TIME__,
  service: 'kiv-chat-frontend',
})
