import { nativePlatform } from '@/platform/native/native-platform'
import { getRuntimeConfig } from '@/relay/runtime-config'

/** Returns the origin that links to this app point to. A native shell's own origin works only there. */
export function linkOrigin(isNative = nativePlatform.isNative): string {
  const { origin } = globalThis.location
  if (!isNative) return origin
  const { configUrl, defaultServerUrl } = getRuntimeConfig()
  return originOf(configUrl, /^https?:$/) ?? originOf(defaultServerUrl, /^wss?:$/) ?? origin
}

function originOf(address: string | undefined, protocols: RegExp): string | undefined {
  if (!address || !URL.canParse(address)) return undefined
  const { protocol, host } = new URL(address)
  return protocols.test(protocol) ? `${protocol.replace('ws', 'http')}//${host}` : undefined
}
