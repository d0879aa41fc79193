import { shallowRef } from 'vue'
import { logError } from '@/base/errors'
import { sleep } from '@/base/sleep'
import { translate } from '@/locales'
import { nextPaint } from '@/platform/window/next-paint'
import { createToast, loadToasts } from './dialogs/toast'
import { loadAfterOutage } from './lazy-component'
import { loadAhead, onCodeMissing, untilServerReachable } from './stale-chunks'

/** A hidden page is not painted, but still has to load messaging. */
const MAX_PAINT_WAIT_MS = 1000

/**
 * Whether the code of messaging did not load, and no reload follows. The chat list then offers one.
 */
export const isMessagingMissing = shallowRef(false)
/** The parts of messaging that did not load. Some may fail while others load. */
const failedParts = new Set<() => Promise<unknown>>()
let isToastShown = false
let firstPaint: Promise<unknown> | undefined

/** Lets the welcome card appear first. A new user needs no messaging until they have an identity. */
export function loadMessagingAfterPaint(): void {
  firstPaint = Promise.race([nextPaint(), sleep(MAX_PAINT_WAIT_MS)])
}

/** Loads code of messaging, without which the chat list stays empty. Waits for the end of an outage. */
export async function loadMessaging<Module>(load: () => Promise<Module>): Promise<Module> {
  // Without a reason to wait, the download must begin at once, while the first screen is rendered.
  if (firstPaint) await firstPaint
  const loaded = await loadAfterOutage(async () => {
    try {
      return await load()
    } catch (error) {
      failedParts.add(load)
      throw error
    }
  })
  failedParts.delete(load)
  if (!failedParts.size) isMessagingMissing.value = false
  return loaded
}

/** Tells the user when part of the app did not load, instead of leaving them with a dead button. */
export function reportMissingCode(): void {
  onCodeMissing(async () => {
    await sleep() // The import rejects only after this event, and then `failedParts` is set.
    if (failedParts.size) isMessagingMissing.value = true
    else if (!isToastShown) await showMissingCode().catch(logError('[missingCode] Not reported:'))
  })
}

async function showMissingCode(): Promise<void> {
  isToastShown = true
  try {
    // The code of toasts can be missing too. Reporting that would lead back here, over and over.
    await loadAhead(loadToasts)
    const toast = await createToast({
      message: translate('update.load_failed'),
      color: 'warning',
      duration: 10_000,
      buttons: [
        {
          text: translate('device_reset.elsewhere_reload'),
          handler: () => void reloadOnceReachable(),
        },
      ],
    })
    await toast.present()
    await toast.onDidDismiss()
  } finally {
    isToastShown = false
  }
}

/** Reloads the page, but not while that would replace it by the browser's own error page. */
export async function reloadOnceReachable(): Promise<void> {
  await untilServerReachable()
  location.reload()
}
