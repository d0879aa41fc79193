import { ringtoneErrorText } from '@/calls/ringtones/ringtone-error'
import { translate } from '@/locales'
import type { FileRecord } from '@/stores/files/file-record'
import { getRingtoneLibrary } from '@/stores/ringtones'
import { displayName, toast } from './file-toasts'

/** Makes an audio file the sound of incoming calls, on all of the account's devices. */
export async function setRingtone(file: FileRecord): Promise<void> {
  try {
    await getRingtoneLibrary().chooseFromChat(file.chatId, file.id)
    toast(translate('call.ringtone.saved', { name: displayName(file) }))
  } catch (error) {
    console.warn('[FileActions] The ringtone was not set:', error)
    toast(ringtoneErrorText(error, translate), 3000, 'danger')
  }
}
