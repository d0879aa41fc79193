import { useEventListener } from '@vueuse/core'
import { effectScope, onScopeDispose, watch } from 'vue'
import { SingleFlight } from '@/base/single-flight'
import { translate } from '@/locales'
import { nativePlatform } from '@/platform/native/native-platform'
import { personIsLooking } from '@/platform/window/window-visibility'
import { confirmDialog } from '@/shell/dialogs/dialog-queue'
import { isShellScreen, useNavigation } from '@/shell/navigation'
import type { FileRecord } from '@/stores/files/file-record'
import { escapeHtml } from '@/text/escape-html'
import { chatTitleOf, displayName, reportFailure } from './file-toasts'
import { prepareVault } from './prepare-vault'

type PackageFile = Pick<FileRecord, 'id' | 'chatId' | 'name'>

export interface QueuedFileOpen {
  fileId: string
  chatId: string
  name: string
  kind: 'install'
}

const installs = new SingleFlight<object, void>()
const queue: QueuedFileOpen[] = []
let stopAwaitingReturn: (() => void) | undefined

/** Installs a package at the user's request, after a warning. */
export const install = (file: PackageFile): Promise<void> =>
  confirmAndInstall(file, 'files.install_confirm_message', 'files.install')

/** Offers to install a package that has been downloaded. */
export const offerInstall = (file: PackageFile): Promise<void> =>
  confirmAndInstall(file, 'files.ready_install', 'files.ready_install_do')

/** Requests for a file whose question or installation is still running join that one. */
function confirmAndInstall(file: PackageFile, messageKey: string, labelKey: string): Promise<void> {
  return installs.share(confirmDialog, file.id, async () => {
    const names = { name: displayName(file), chat: chatTitleOf(file) }
    const isConfirmed = await confirmDialog.confirmDestructive(
      translate('files.install_confirm_title'),
      escapeHtml(translate(messageKey, names)),
      translate(labelKey),
    )
    if (!isConfirmed) return
    try {
      await (await prepareVault()).install(file.id, file.chatId, file.name)
    } catch (error) {
      reportFailure(error, 'files.install_failed', 3000)
    }
  })
}

/** Keeps an install offer until the user returns to the main screen. A file is queued only once. */
export function queueFileOpen(offer: QueuedFileOpen): void {
  if (!queue.some(({ fileId }) => fileId === offer.fileId)) queue.push(offer)
  stopAwaitingReturn ??= onUserReturn(() => void showQueuedOffers())
}

export const takeQueuedFileOpen = (): QueuedFileOpen | undefined => queue.shift()

async function showQueuedOffers(): Promise<void> {
  stopAwaitingReturn?.()
  stopAwaitingReturn = undefined
  for (let offer = takeQueuedFileOpen(); offer; offer = takeQueuedFileOpen())
    await offerInstall({ ...offer, id: offer.fileId })
}

/** Calls the listener when the main screen comes into the user's view. Returns a stop function. */
function onUserReturn(listener: () => void): () => void {
  const scope = effectScope(true)
  scope.run(() => {
    const { current } = useNavigation()
    const check = (isInView: boolean) => {
      if (isInView && isShellScreen(current.value.screen)) listener()
    }
    useEventListener(document, 'visibilitychange', () => check(!document.hidden))
    useEventListener(window, 'focus', () => check(true))
    onScopeDispose(nativePlatform.onAppStateChange(check))
    watch(current, () => check(personIsLooking()))
  })
  return () => scope.stop()
}
