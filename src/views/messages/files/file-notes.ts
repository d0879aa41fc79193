// Chooses the text keys that explain why a file is not being downloaded.

import { hasOtherDevices } from '@/collections/personal/other-devices'
import type { AutoDownloadRefusal } from '@/files/auto/auto-download-decision'
import type { FileRecord } from '@/stores/files/file-record'
import { awaitsOtherDevice, screenState } from '@/stores/screen-state'

type Stall = Pick<FileRecord, 'downloadStalled' | 'holders'> &
  Partial<Pick<FileRecord, 'chatId' | 'senderDid' | 'eventId'>>
type Download = Stall & Pick<FileRecord, 'downloadStatus' | 'downloadActive'>

const STANDSTILL = 'file_message.standstill'

const STALL_KEYS = {
  'no-answer': 'file_message.stalled',
  'idle-holder': 'file_message.stalled_idle_holder',
  'waiting-sender': 'file_message.stalled_waiting_sender',
  'waiting-holder': 'file_message.stalled_waiting_holder',
  'no-seat': 'collections.error.no_seat',
}

export const stallReasonKey = (reason: string): string =>
  Object.hasOwn(STALL_KEYS, reason)
    ? STALL_KEYS[reason as keyof typeof STALL_KEYS]
    : STALL_KEYS['no-answer']

/** Returns the key of what a stalled download waits for. `isOnline` tells who is connected, by DID. */
export function downloadStallKey(
  { downloadStalled: reason, holders = [], chatId = '', senderDid, eventId }: Stall,
  ownDid?: string,
  isOnline?: (did: string) => boolean,
): string | undefined {
  if (!reason) return undefined
  // The members do not answer this device until it has its user's new key.
  if (reason !== 'no-seat' && awaitsOtherDevice(chatId)) return 'refusal.hot_key_pending'
  const isOwn = senderDid !== undefined && senderDid === ownDid
  const { membershipCache } = screenState()
  membershipCache.versionOf(chatId)
  // The user may have erased their own file with its chat, and come back to that since. Anybody else may have left the
  // chat, and does not answer any more.
  const isSenderGone = isOwn
    ? !hasOtherDevices.value
    : membershipCache.isFormerMember(chatId, senderDid ?? '')
  if (reason === 'waiting-sender' && isSenderGone) return stallReasonKey('waiting-holder')
  if (reason.startsWith('waiting-') || reason === 'no-seat') return stallReasonKey(reason)
  if (!holders.length) {
    // The sender has the file, and may only be too busy to answer in time. Presence does not tell whether
    // the user's other devices are online. Of the user's own files, only theirs have an `eventId`.
    const maySenderAnswer = isOwn
      ? Boolean(eventId) && hasOtherDevices.value
      : senderDid && !isSenderGone && isOnline?.(senderDid)
    return stallReasonKey(reason === 'no-answer' && maySenderAnswer ? 'waiting-sender' : reason)
  }
  const isOnlyOwn = holders.every(({ id }) => id === ownDid)
  return isOnlyOwn ? 'file_message.stalled_own_device' : stallReasonKey('idle-holder')
}

/** Returns the key of the note for a download that was started and does not move. */
export const fileNoteKey = (
  file: Download,
  ownDid?: string,
  isOnline?: (did: string) => boolean,
): string | undefined =>
  downloadStallKey(file, ownDid, isOnline) ??
  (file.downloadStatus === 'partial' && !file.downloadActive ? STANDSTILL : undefined)

/** Whether a note is for a download that will not resume by itself. */
export const isPlainStandstill = (key: string | undefined): boolean => key === STANDSTILL

export const preloadRefusalKey = (reason: AutoDownloadRefusal | undefined): string | undefined =>
  reason && reason !== 'already-here'
    ? `auto_download.refusal.${reason.replace('-', '_')}`
    : undefined

export const autoSkipKey = (reason: FileRecord['autoSkip']): string | undefined =>
  reason && preloadRefusalKey(reason === 'age' ? 'too-old' : 'too-big')

/** Whether a file that the user asked for has neither begun to arrive nor stalled. */
export const isAwaitingAskedFile = (
  file: Record<'asked' | 'available' | 'downloading' | 'standstill' | 'deleted', boolean>,
): boolean =>
  file.asked && !file.available && !file.downloading && !file.standstill && !file.deleted
