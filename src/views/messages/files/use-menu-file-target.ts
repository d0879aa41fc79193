/*
 * Narrows a message's menu to one file and describes what the menu can do with it. The subject is
 * read again inside both computed values, so the candidate ids, their records and the final target
 * follow a change of message, pressed file or rights.
 */
import { computed, type ComputedRef } from 'vue'
import { mimeOf } from '@/files/describe/media-types'
import { useFileMetadata } from '@/stores/files/use-file-metadata'
import { shownFileName } from '@/text/shown-file-name'
import type { MenuFileTarget } from '../overlays/menu-items'
import { takeableVideoNoteShape } from '../notes/shapes'
import {
  fileRefsOf,
  FILES_PER_STEP,
  ifAttachedTo,
  isDeletedIn,
  type MessageWithFiles,
  visibleFileRefs,
} from './attached-files'

interface MenuSubject {
  message: MessageWithFiles
  /** The file on which the menu was opened, if any. */
  pressedId: string | undefined
  mayEdit: boolean
}

/** Returns the file that a message's menu acts on: the pressed one, or else the message's only one. */
export function useMenuFileTarget(
  subject: () => MenuSubject,
): ComputedRef<MenuFileTarget | undefined> {
  const candidates = computed(() => {
    const { message, pressedId } = subject()
    return pressedId ? [pressedId] : fileRefsOf(message).slice(0, FILES_PER_STEP)
  })
  const records = useFileMetadata(candidates)

  return computed(() => {
    const { message, mayEdit } = subject()
    const isDeleted = (id: string) => isDeletedIn(message.chatId, records.get(id))
    // Taking two ids is enough to tell whether the choice is unique. With two ids left, `another`
    // is set and there is no target. If one of two files is deleted, the other becomes the target.
    // An empty list leaves `fileId` undefined, which ends the same way.
    const [fileId, another] = visibleFileRefs(candidates.value, isDeleted)
    const file = fileId && !another && ifAttachedTo(message, records.get(fileId))
    if (!file) return undefined
    return {
      fileId,
      name: shownFileName(file.name, Infinity),
      isAvailable: file.downloadStatus === 'complete',
      mime: mimeOf(file.mime, file.name),
      canEditInfo: mayEdit,
      takeableShape: takeableVideoNoteShape(file.info),
      canAttachPart: mayEdit && mimeOf(file.mime, file.name).startsWith('video/'),
    }
  })
}
