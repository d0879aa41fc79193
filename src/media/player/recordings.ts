import { isRecordingKind } from './player-state'
import type { PlaybackMode, RecordingEntry } from './types'

/** The recordings on screen, by message time. */
let entries: readonly RecordingEntry[] = []

/** Adds a recording. If its file is listed already, the new entry takes that place. */
export function registerRecording(entry: RecordingEntry): void {
  const known = entries.findIndex(({ fileId }) => fileId === entry.fileId)
  if (known >= 0) return void (entries = entries.with(known, entry))
  const later = entries.findIndex(({ timestamp }) => timestamp > entry.timestamp)
  entries = entries.toSpliced(later < 0 ? entries.length : later, 0, entry)
}

export function unregisterRecording(fileId: string): void {
  entries = entries.filter((entry) => entry.fileId !== fileId)
}

/** Voice messages and video notes form one row, in which either can follow the other. */
const listVoiceAndNotes = () => entries.filter(({ kind }) => isRecordingKind(kind))

export const hasOtherRecordings = (): boolean => listVoiceAndNotes().length > 1

/** Returns the recording that a mode chooses after the given one. */
export function nextRecording(fileId: string, mode: PlaybackMode): RecordingEntry | undefined {
  const row = listVoiceAndNotes()
  const current = row.findIndex((entry) => entry.fileId === fileId)
  if (current < 0 || mode === 'stop') return undefined
  if (mode === 'one') return row[current]
  if (mode === 'up') return row[current - 1]
  if (mode === 'down') return row[current + 1]
  const others = row.toSpliced(current, 1)
  return others[Math.floor(Math.random() * others.length)]
}
