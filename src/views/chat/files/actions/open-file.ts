import { isExecutableFileName } from '@/files/describe/file-names'
import { isMediaFile, isPlayableMime, mimeOf } from '@/files/describe/media-types'
import { DownloadStalledError } from '@/files/transfer/errors'
import { translate } from '@/locales'
import { canInstallPackages } from '@/platform/native/file-capabilities'
import { showFileReadyNotification } from '@/platform/notifications'
import { personIsLooking } from '@/platform/window/window-visibility'
import { isPageCovered } from '@/shell/navigation/overlays'
import type { FileRecord } from '@/stores/files/file-record'
import { isChatInFront } from '@/stores/panes'
import { showInViewer } from '../../screen/viewer/show-in-viewer'
import { fetchForUser } from './fetch-for-user'
import { fileOpenDecision } from './file-open-decision'
import { chatTitleOf, displayName, reportFailure, toast } from './file-toasts'
import { offerInstall, queueFileOpen } from './install-offers'
import { prepareVault } from './prepare-vault'

const isPlayable = ({ mime, name }: FileRecord): boolean => isPlayableMime(mimeOf(mime, name))
const isComplete = ({ downloadStatus }: FileRecord): boolean => downloadStatus === 'complete'
const decide = (file: FileRecord, visible: boolean) =>
  fileOpenDecision(file, { visible, canInstall: canInstallPackages.value })

/** Downloads a file. A picture is then previewed, and a document is opened or announced. */
export async function download(asked: FileRecord): Promise<void> {
  const isUserBusy = watchUser()
  const file = await tryFetch(asked)
  if (!file || isPlayable(file)) return
  if (!isMediaFile(file.mime, file.name)) return onFileReady(file, isUserBusy())
  await (isUserBusy() ? showReadyNotice(file) : preview(file))
}

export async function open(asked: FileRecord): Promise<void> {
  const isPackage = decide(asked, true).kind === 'install-offer'
  if (!isPackage && isMediaFile(asked.mime, asked.name)) return preview(asked)
  if (isComplete(asked)) return isPackage ? offerInstall(asked) : preview(asked)
  const isUserBusy = watchUser()
  const file = await tryFetch(asked)
  if (file) await onFileReady(file, isUserBusy())
}

/**
 * Returns a function that tells whether the user has turned to something else since. The media viewer must not
 * open then: it would replace the film that it shows, or take the focus from a message that is being written.
 */
function watchUser(): () => boolean {
  const before = textInFocus()
  return () => isPageCovered() || !['', before].includes(textInFocus())
}

function textInFocus(): string {
  const field = globalThis.document?.activeElement
  return field && 'value' in field ? String(field.value) : ''
}

/** Shows a file in the media viewer, unless the user has gone to another chat meanwhile. */
export async function preview(asked: FileRecord): Promise<void> {
  const file = isPlayable(asked) ? asked : await tryFetch(asked)
  if (!file) return
  if (isChatInFront(file.chatId)) await showInViewer(file)
  else showReadyNotice(file, isExecutableFileName(file.name))
}

export async function reveal(asked: FileRecord): Promise<void> {
  const file = await tryFetch(asked)
  if (file) await (await prepareVault()).reveal(file.id, file.chatId, file.name)
}

export async function openInApp(asked: FileRecord): Promise<void> {
  const file = await tryFetch(asked)
  if (!file) return
  if (isExecutableFileName(file.name)) return showReadyNotice(file, true)
  await (await prepareVault()).open(file.id, file.chatId, file.name)
}

/** Returns the complete file, or undefined if its download has ended early. */
async function tryFetch(asked: FileRecord): Promise<FileRecord | undefined> {
  try {
    const file = await fetchForUser(asked)
    if (isComplete(file)) return file
    throw new Error(`File is not complete after its download: ${file.id}`)
  } catch (error) {
    // A stalled download resumes by itself, and the file's card says what it waits for.
    if (!(error instanceof DownloadStalledError)) reportFailure(error, 'chat_view.download_failed')
    return undefined
  }
}

async function onFileReady(file: FileRecord, isUserBusy: boolean): Promise<void> {
  const decision = decide(file, personIsLooking())
  if (decision.kind === 'system-notice') return notify(file, decision.thenOfferInstall)
  if (decision.kind === 'notice') return showReadyNotice(file, decision.reason === 'executable')
  const isOffer = decision.kind === 'install-offer'
  if (!isChatInFront(file.chatId) || (!isOffer && isUserBusy)) return showReadyNotice(file)
  await (isOffer ? offerInstall(file) : preview(file))
}

async function notify(file: FileRecord, install: boolean): Promise<void> {
  const { id: fileId, chatId, name } = file
  if (install) queueFileOpen({ fileId, chatId, name, kind: 'install' })
  const key = install ? 'files.ready_notice_install' : 'files.ready_notice'
  const title = translate(key, { name: displayName(file) })
  await showFileReadyNotification({ chatName: chatTitleOf(file), title, chatId })
}

function showReadyNotice(file: FileRecord, isExecutable = false): void {
  const key = isExecutable ? 'files.ready_executable' : 'files.ready_notice'
  toast(translate(key, { name: displayName(file) }), isExecutable ? 4000 : 2000)
}
