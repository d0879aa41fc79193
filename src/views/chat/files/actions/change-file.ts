import { combineStops } from '@/base/combine-stops'
import { editableTagFields, tagFieldLabelKey } from '@/files/describe/info-blocks'
import { mimeOf } from '@/files/describe/media-types'
import { pickedFromFile } from '@/files/describe/picked-file'
import { translate } from '@/locales'
import { valueOrThrow } from '@/client/contract/value-or-throw'
import { pickFile } from '@/media/pick-file'
import { infoTagsOf } from '@/protocol/events/info-tags'
import { askBeforeLeaving } from '@/shell/ask-before-leaving'
import { confirmDialog, type ConfirmDialogOptions } from '@/shell/dialogs/dialog-queue'
import { noteUnsent } from '@/shell/files-in-flight'
import { useChatStore } from '@/stores/chat'
import type { FileRecord } from '@/stores/files/file-record'
import { escapeHtml } from '@/text/escape-html'
import { trackLanguageFromFileName } from '@/text/subtitles'
import { displayName, toast } from './file-toasts'

const PART_TYPES = '.srt,.vtt,.sub,text/vtt,application/x-subrip,audio/*,application/octet-stream'

export async function deleteFile(file: FileRecord): Promise<void> {
  await useChatStore().deleteFile(file)
  toast(translate('file_message.deleted'), 1500, 'success')
}

/** Lets the user edit a file's title, artist and other tags, for all members. */
export async function editInfo(file: FileRecord): Promise<void> {
  const { mime, name, info } = file
  const tags = infoTagsOf(info)
  const inputs = editableTagFields(mimeOf(mime, name)).map((field) => {
    const label = translate(tagFieldLabelKey(field) ?? field)
    return {
      name: field,
      type: 'text',
      label,
      placeholder: label,
      value: tags[field] ?? '',
    } as const
  })
  const fields = await askForFields({ title: translate('file_menu.edit_info'), inputs })
  if (fields) valueOrThrow(await useChatStore().editFileInfo(file, fields))
}

/** Lets the user pick subtitles or an audio track, and attaches the pick to a video. */
export async function attachPart({ id, chatId }: FileRecord): Promise<void> {
  const file = await pickFile(PART_TYPES)
  if (!file) return
  // Systems do not know the type of every audio format.
  const isAudio = mimeOf(file.type, file.name).startsWith('audio/')
  const placeholder = translate('subtitles.lang_placeholder')
  const value = trackLanguageFromFileName(file.name) ?? ''
  const fields = await askForFields({
    title: translate(isAudio ? 'audio_track.pick_header' : 'file_menu.attach_part'),
    message: escapeHtml(displayName(file)),
    inputs: [{ name: 'lang', type: 'text', placeholder, value }],
  })
  if (!fields) return
  const part = { kind: isAudio ? 'audio' : 'subtitles', lang: fields.lang?.trim() || undefined }
  // An audio track can be as large as a film.
  const noteEnd = combineStops(askBeforeLeaving(), noteUnsent([file.name]))
  const attaching = useChatStore().attachPartTo(chatId, id, pickedFromFile(file), part)
  valueOrThrow(await attaching.finally(noteEnd))
  toast(translate(isAudio ? 'audio_track.attached' : 'subtitles.attached'), 2000, 'success')
}

/** Returns the entered values by input name, or undefined if the user cancels. */
async function askForFields(question: ConfirmDialogOptions) {
  const buttons = [
    { text: translate('common.cancel'), role: 'cancel' },
    { text: translate('common.save'), role: 'confirm' },
  ]
  const { role, data } = await confirmDialog.present({ ...question, buttons })
  return role === 'confirm' ? data : undefined
}
