import { until } from '@vueuse/core'
import { shallowReadonly, shallowRef } from 'vue'
import { logError } from '@/base/errors'
import { sleep } from '@/base/sleep'
import { omitNullish } from '@/base/values'
import { isMediaFile, normalizeMime } from '@/files/describe/media-types'
import { loadImage } from '@/platform/canvas'
import { nextPaint } from '@/platform/window/next-paint'
import { useChatStore } from '@/stores/chat'
import { chatFileDescriptions } from '@/stores/files/file-descriptions'
import type { FileRecord } from '@/stores/files/file-record'
import { viewerOpeningFile } from '@/stores/files/viewer-opening-file'
import { isChatInFront } from '@/stores/panes'
import { decodePicture } from '../../../viewer/decode-picture'
import type { ViewerItem } from '../../../viewer/types'
import { reportFailure } from '../../files/actions/file-toasts'
import { sentAtMs } from '../../files/drawer/file-date'
import { fileToViewerItem } from '../../files/file-to-viewer-item'
import { isShownDownloadedFile } from '../../files/is-shown-downloaded-file'
import { shownViewer } from './shown-viewer'
import { ViewerLeases } from './viewer-leases'

/** How long a press in the other pane of a split view may take to make its chat the open one. */
const PANE_SWITCH_MS = 2000
/** How long a film that starts has the page for itself, before the chat's other media are listed. */
const FILM_START_MS = 200

let latest = 0

/** Opens the media viewer on a file. Only audio and video may be incomplete. */
export async function showInViewer(file: FileRecord): Promise<void> {
  const { id: fileId, chatId } = file
  const number = ++latest
  const items = shallowRef<readonly ViewerItem[]>([])
  const kindOf = (id: string) => items.value.find((item) => item.fileId === id)?.kind
  const leases = new ViewerLeases(chatId, kindOf)
  viewerOpeningFile.begin(fileId)
  try {
    const [item] = await Promise.all([prepareItem(file, leases), import('./ViewerHost.vue')])
    await until(() => useChatStore().currentChat?.id).toBe(chatId, { timeout: PANE_SWITCH_MS })
    // The user may have opened another file or chat meanwhile.
    if (number === latest && isChatInFront(chatId)) {
      items.value = [item]
      shownViewer.open({ number, chatId, fileId, items: shallowReadonly(items), leases })
    }
  } catch (error) {
    if (number === latest) reportFailure(error, 'chat_view.preview_failed')
  }
  const [first] = items.value
  if (!first) {
    leases.releaseAll()
    viewerOpeningFile.end(fileId)
    return
  }
  // The viewer is open. A caller who waited for the list, too, would ignore the next press on the file until then.
  const listMedia = async () => {
    // Reading thousands of rows must not delay the picture.
    await (first.kind === 'video' ? sleep(FILM_START_MS) : nextPaint())
    items.value = await listGallery(file, first)
  }
  if (first.kind !== 'other')
    listMedia().catch(logError('[ChatView] The other media of the chat are not listed:'))
}

async function prepareItem(file: FileRecord, leases: ViewerLeases): Promise<ViewerItem> {
  const item = fileToViewerItem(file)
  if (item.kind && normalizeMime(item.mime) !== 'application/pdf') return item
  const url = await leases.borrow(file.id)
  if (!url) throw new Error(`The bytes of file ${file.id} are not available`)
  if (item.kind) return { ...item, url }
  // The viewer itself shows that a picture cannot be decoded.
  const image = await decode(url).catch(() => undefined)
  return { ...item, url, ...omitNullish({ image }) }
}

/** Decodes a picture before the viewer opens, so that it opens with the picture. */
async function decode(url: string): Promise<HTMLImageElement> {
  const image = await loadImage(url)
  await decodePicture(image)
  return image
}

/** Lists the media of the file's chat that are on this device, in the order of sending. */
async function listGallery(file: FileRecord, first: ViewerItem): Promise<readonly ViewerItem[]> {
  const files = await chatFileDescriptions(file.chatId)
  return files
    .filter(
      (each) =>
        isShownDownloadedFile(each, file.id) &&
        (each.id === file.id || isMediaFile(each.mime, each.name)),
    )
    .sort((a, b) => sentAtMs(a) - sentAtMs(b))
    .map((each) => (each.id === file.id ? first : fileToViewerItem(each)))
}
