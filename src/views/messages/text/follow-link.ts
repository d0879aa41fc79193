import type { Router } from 'vue-router'
import { nativePlatform } from '@/platform/native/native-platform'
import { openExternalUrl } from '@/platform/native/open-external-url'
import { joinLinkRoute } from '@/text/links'

/**
 * Opens an invite link inside the app, and any other link through the native shell if there is one.
 * Returns false if the link is left for the browser to open.
 */
export function followLink(address: string, router: Router | undefined): boolean {
  const route = router && joinLinkRoute(address)
  if (route) void router.push(route)
  else if (nativePlatform.isNative) void openExternalUrl(address)
  else return false
  return true
}
