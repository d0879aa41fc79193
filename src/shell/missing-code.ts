import { shallowRef } from 'vue'
import { sleep } from '@/base/sleep'
import { translate } from '@/locales'
import { createToast } from './dialogs/toast'
import { isServerReachable, onCodeMissing } from './stale-chunks'

const RETRY_MS = 2000

/**
 * Whether the code of messaging did not load, and no reload follows. The chat list then offers one.
 */
export const isMessagingMissing = shallowRef(false)
let hasMessagingFailed = false
let isToastShown = false

/** Loads code of messaging, without which the chat list stays empty. */
export async function loadMessaging<Module>(load: () => Promise<Module>): Promise<Module> {
  try {
    return await load()
  } catch (error) {
    hasMessagingFailed = true
    throw error
  }
}

/** Tells the user when part of the app did not load, instead of leaving them with a dead button. */
export function reportMissingCode(): void {
  onCodeMissing(async () => {
    await sleep() // Whoever asked for the code learns of the failure only after this event.
    if (hasMessagingFailed) isMessagingMissing.value = true
    else if (!isToastShown) await showMissingCode()
  })
}

async function showMissingCode(): Promise<void> {
  isToastShown = true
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
  isToastShown = false
}

/** Reloads the page, but not while that would replace it by the browser's own error page. */
export async function reloadOnceReachable(): Promise<void> {
  while (!(await isServerReachable())) await sleep(RETRY_MS)
  location.reload()
}
