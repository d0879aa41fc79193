import { asString } from '@/base/values'
import { isBuddyGrantMessage } from '@/protocol/contact/knock-messages'
import { type CallRecord, callStateForOthers } from '@/protocol/events/calls'
import { isVoiceRecording, readFileInfo, videoNoteShapeOf } from '@/protocol/events/file-info'
import { cutText } from './cut-text'
import { markupToPlainText } from './markup/parse-markup'
import { bidiIsolated } from './bidi-isolated'
import { NAME_MAX_CHARS, shortLabel } from './short-label'
import { shownFileName } from './shown-file-name'

/** Translates a message key into the user's language and fills in its placeholders. */
export type Translate = (key: string, values?: Record<string, unknown>) => string

export interface PreviewMessage {
  type: string
  content?: string
  format?: string
  fileRefs?: readonly unknown[]
  undecrypted?: boolean
  technicalData?: Record<string, unknown>
  call?: CallRecord
}

/** The details of a message's first file that a preview uses. */
export interface PreviewFile {
  name?: string
  mime?: string
  /** Duration in seconds. */
  duration?: number
  /** The file's info blocks, not yet validated. */
  info?: unknown
  waveform?: readonly number[]
}

/** Summary of a chat's last message, as stored in the chat row or sent by a local node. */
export interface ChatRowSummary {
  kind?: string
  text?: string
  /** The attached files. Here `waveform` is only the number of samples. */
  files?: readonly (Omit<PreviewFile, 'waveform'> & { waveform?: number })[]
  undecrypted?: boolean
  author?: string
  call?: { event?: string; missed?: boolean }
  /** The type of system message, such as "join" or "leave". */
  system?: string
  targetName?: string
  title?: string
  picture?: string
  sticker?: boolean
  forwarded?: boolean
}

export const PREVIEW_MAX_CHARS = 120
const FILE_NAME_MAX_CHARS = 28
/** Text length that leaves room for an emoji, a space and an ellipsis. */
const TEXT_AFTER_SYMBOL_CHARS = PREVIEW_MAX_CHARS - 3

const FRAMED_PICTURE = '\u{1F5BC}\uFE0F'
const MICROPHONE = '\u{1F3A4}'
const MEMO = '\u{1F4DD}'
const PAPERCLIP = '\u{1F4CE}'

/** Returns a one-line, plain-text preview of a message. */
export function getMessagePreview(
  message: PreviewMessage,
  file: PreviewFile | null | undefined,
  translate: Translate,
): string {
  const { type, content = '', format } = message
  if (message.undecrypted) return translate('message.undecrypted')
  if (type === 'text' && isBuddyGrantMessage(content)) {
    return translate('message.preview.buddy_grant')
  }

  const fileCount = message.fileRefs?.length ?? 0
  if (fileCount && type !== 'sticker') {
    const plain = markupToPlainText(content, format).trim()
    if (!plain) return fileLabel(file, fileCount, translate)
    return `${fileTypeEmoji(file?.mime ?? '')} ${shortened(plain, TEXT_AFTER_SYMBOL_CHARS)}`
  }
  if (type === 'text') {
    const plain = markupToPlainText(content, format).trim()
    return plain.length > PREVIEW_MAX_CHARS ? shortened(plain, PREVIEW_MAX_CHARS - 1) : plain
  }
  return previewByType(message, translate)
}

function previewByType(message: PreviewMessage, translate: Translate): string {
  const { type, content = '', technicalData = {} } = message
  const member = asString(technicalData.avatarName) || translate('chat_view.user_fallback')
  switch (type) {
    case 'image':
      return `${FRAMED_PICTURE} ${translate('message.preview.photo')}`
    case 'file':
      return `${PAPERCLIP} ${translate('message.preview.file')}`
    case 'voice':
      return `${MICROPHONE} ${translate('message.preview.voice')}`
    case 'forward': {
      const text = shortened(content.trim(), TEXT_AFTER_SYMBOL_CHARS)
      return `\u21A9 ${text || translate('message.preview.forwarded')}`
    }
    case 'sticker':
      return `\u{1F5BC} ${translate('message.preview.sticker')}`
    case 'avatar_introduction':
      return `${member} ${translate('chat.system.joined_the_chat')}`
    case 'leave':
      return `${member} ${translate('chat.system.left_the_chat')}`
    case 'participant_removed': {
      const removed = asString(technicalData.participantName) || member
      return `${removed} ${translate('chat.system.was_removed')}`
    }
    case 'call':
    case 'call_participation':
      return callPreview(message.call, translate)
    case 'chat_metadata':
      return chatMetaSystemLine(technicalData, translate)
    case 'system':
      return cutText(content, PREVIEW_MAX_CHARS)
    default:
      return cutText(content, PREVIEW_MAX_CHARS) || translate('message.preview.new_message')
  }
}

function fileLabel(
  file: PreviewFile | null | undefined,
  count: number,
  translate: Translate,
): string {
  // If the file's row is missing or empty, show a generic label or a count.
  if (!file?.name && !file?.mime) {
    const files =
      count === 1
        ? translate('message.preview.file')
        : translate('message.preview.files_count', { count })
    return `${PAPERCLIP} ${files}`
  }
  const more = count > 1 ? ` +${count - 1}` : ''
  return `${fileTypeEmoji(file.mime ?? '')} ${fileTitle(file, translate)}${more}`
}

function fileTitle(file: PreviewFile, translate: Translate): string {
  const { name = '', mime = '', duration, waveform } = file
  const info = readFileInfo(file.info)
  const length = duration && Number.isFinite(duration) ? ` · ${formatDuration(duration)}` : ''
  if (mime.startsWith('audio/')) {
    const kind = isVoiceRecording(info, waveform) ? 'voice' : 'audio'
    return translate(`message.preview.${kind}`) + length
  }
  if (videoNoteShapeOf(info)) return translate('message.preview.video_note') + length
  return truncateName(shownFileName(name), FILE_NAME_MAX_CHARS)
}

function callPreview(call: CallRecord | undefined, translate: Translate): string {
  const state = call && callStateForOthers(call, Date.now())
  if (state === 'ongoing') return translate('message.preview.call_ongoing')
  if (state === 'missed') return translate('message.preview.call_missed')
  return translate('message.preview.call')
}

/** Returns the system message text for a change of a chat's name or picture. */
export function chatMetaSystemLine(data: Record<string, unknown>, translate: Translate): string {
  const name = asString(data.chatName)
  const picture = pictureChange(data)
  const changes: string[] = []
  if (name)
    changes.push(translate('chat.system.chat_renamed', { name: shortLabel(name, NAME_MAX_CHARS) }))
  if (picture) changes.push(translate(`chat.system.chat_picture_${picture}`))
  if (!changes.length) return translate('chat.system.chat_meta_updated')
  return changes.join(` ${translate('chat.system.and')} `)
}

export function pictureChange(data: Record<string, unknown>): 'set' | 'removed' | undefined {
  if (data.picture === 'set' || data.picture === 'removed') return data.picture
  const file = [data.chatPictureFile, data.chatAvatar].find((value) => typeof value === 'string')
  if (file === undefined) return undefined
  return file ? 'set' : 'removed'
}

/** Returns the preview of a chat's last message for the chat list. */
export function chatRowPreview(
  summary: ChatRowSummary | null | undefined,
  translate: Translate,
): string {
  if (!summary) return ''
  const { text = '', files = [], undecrypted } = summary
  const isSystem = summary.kind === 'system' || summary.kind === 'call'
  if (isSystem && !text) {
    const line = systemRowText(summary, translate)
    if (line) return line
  }
  let type = isSystem ? 'system' : 'text'
  if (summary.forwarded) type = 'forward'
  if (summary.sticker) type = 'sticker'
  // The format is omitted on purpose: the chat list shows markup characters as typed.
  const message = { type, content: text, fileRefs: files, undecrypted: Boolean(undecrypted) }
  // Only the presence of a waveform matters: it distinguishes a voice message from other audio.
  const file = files[0] && { ...files[0], waveform: files[0].waveform ? [0] : [] }
  return getMessagePreview(message, file, translate)
}

/** Returns the preview of the last message in a row of the chat list. */
export const lastMessageText = (
  {
    lastMessage,
    lastMessagePreview,
  }: { lastMessage?: ChatRowSummary | undefined; lastMessagePreview: string },
  translate: Translate,
): string => (lastMessage ? chatRowPreview(lastMessage, translate) : lastMessagePreview)

/** Returns the preview text of a system event or call, or an empty string for other messages. */
export function systemRowText(summary: ChatRowSummary, translate: Translate): string {
  const { call, title } = summary
  const named = (name: string | undefined) =>
    name ? bidiIsolated(shortLabel(name, NAME_MAX_CHARS)) : translate('chat_view.user_fallback')
  const author = named(summary.author)
  if (summary.kind === 'call') {
    const isMissed = call?.event === 'ended' && call.missed
    return translate(isMissed ? 'message.preview.call_missed' : 'message.preview.call')
  }
  switch (summary.system) {
    case 'join':
      return `${author} ${translate('chat.system.joined_the_chat')}`
    case 'leave':
      return `${author} ${translate('chat.system.left_the_chat')}`
    case 'key_rotation':
      return `${author} ${translate('chat.system.rotated_keys')}`
    case 'removed':
      return `${named(summary.targetName)} ${translate('chat.system.was_removed')}`
    case 'genesis':
      return translate('chat.system.chat_created') + (title ? `: ${title}` : '')
    case 'chat_meta': {
      const change = { chatName: title, picture: summary.picture }
      return `${author} ${chatMetaSystemLine(change, translate)}`
    }
    default:
      return ''
  }
}

/** Emoji by MIME type substring. The first match wins. */
const EMOJI_BY_WORD: [words: string[], emoji: string][] = [
  [['zip', 'rar', '7z', 'tar'], '\u{1F5DC}\uFE0F'],
  [['word', 'document', 'text/'], MEMO],
  [['sheet', 'excel', 'csv'], '\u{1F4CA}'],
  [['presentation', 'powerpoint'], '\u{1F4D1}'],
]

export function fileTypeEmoji(mime: string): string {
  if (mime.startsWith('image/')) return FRAMED_PICTURE
  if (mime.startsWith('video/')) return '\u{1F3AC}'
  if (mime.startsWith('audio/')) return MICROPHONE
  if (mime === 'application/pdf') return '\u{1F4C4}'
  const kind = EMOJI_BY_WORD.find(([words]) => words.some((word) => mime.includes(word)))
  return kind?.[1] ?? PAPERCLIP
}

/** Formats seconds as 1:05 or 1:02:05. */
export function formatDuration(seconds: number): string {
  const whole = Math.floor(seconds)
  const hours = Math.floor(whole / 3600)
  const minutes = Math.floor((whole % 3600) / 60)
  const rest = twoDigits(whole % 60)
  return hours ? `${hours}:${twoDigits(minutes)}:${rest}` : `${minutes}:${rest}`
}

const twoDigits = (value: number) => String(value).padStart(2, '0')

/** Truncates a file name to `limit` characters, keeping its extension. */
export function truncateName(name: string, limit: number): string {
  if (name.length <= limit) return name
  const dot = name.lastIndexOf('.')
  const extension = dot > 0 && name.length - dot <= 6 ? name.slice(dot) : ''
  return `${cutText(name, limit - extension.length - 1)}…${extension}`
}

function shortened(text: string, limit: number): string {
  return text.length > limit ? `${cutText(text, limit)}…` : text
}
