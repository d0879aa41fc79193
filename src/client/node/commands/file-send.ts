/*
 * Translates the contract's order to send files into the parameters that the node expects,
 * refusing orders it cannot carry out. Attachments and artwork are reduced to a reference to bytes
 * that the node can reach, and media facts are gathered at two levels: per attachment and for the
 * whole message. Groups of facts that turn out empty become undefined, so that they can be left
 * out.
 */
import { RECORDING_INFO_SOURCE, videoNoteRecordingInfo } from '@/protocol/events/file-info'
import type { AttachmentBytes, CommandParams, FileMedia } from '../../contract/types'
import { CommandRefused, defined, demand, given, type NodeParams } from './command-outcome'

/** Builds the parameters of "file.send". The node reads the bytes itself; none travel here. */
export function fileSendParams(params: CommandParams['file.send']): NodeParams {
  const { chat, text, attachments, sticker, artwork, artworkSize } = params
  demand(chat, 'Нет чата')
  // A missing list and an empty one are refused alike, even if the order has a text or a sticker.
  demand(attachments?.length, 'Нечего отправлять')
  const files = attachments.map(({ bytes, name, mime, part, media }) => ({
    ...nodeBytes(
      bytes,
      `Узел читает файл с диска, принятые байты или своё вложение, а не ${bytes.kind}`,
    ),
    name,
    mime,
    ...given({ part, media: mediaOf(media) }),
  }))
  return {
    chat,
    ...given({ text }),
    attachments: files,
    ...given({ sticker }),
    ...(artwork && {
      artwork: {
        ...artworkBytes(artwork.bytes),
        name: artwork.name,
        mime: artwork.mime,
        ...(artworkSize && {
          media: { width: artworkSize.width, height: artworkSize.height },
        }),
      },
    }),
    ...given({ media: messageMedia(params) }),
  }
}

function nodeBytes(bytes: AttachmentBytes, refusal: string): NodeParams {
  switch (bytes.kind) {
    case 'path':
      return { path: bytes.path }
    case 'staged':
      return { staged: bytes.id }
    case 'held':
      return { held: { chat: bytes.chat, file: bytes.file } }
    default:
      // The wording comes from the caller, since attachments and artwork accept different sources.
      throw new CommandRefused(refusal)
  }
}

function artworkBytes(bytes: AttachmentBytes): NodeParams {
  const refusal = `Узел читает обложку с диска или принятые байты, а не ${bytes.kind}`
  // Checked first because `nodeBytes` would accept 'held'.
  demand(bytes.kind !== 'held', refusal)
  return nodeBytes(bytes, refusal)
}

/** Returns undefined if nothing is known. */
function mediaOf({ duration, width, height, waveform, info, thumb }: FileMedia = {}) {
  return filledParams(
    given({
      duration,
      width,
      height,
      waveform: waveform?.length && waveform,
      info: info?.length && info,
      thumb: thumb?.bytes && { bytes: thumb.bytes, mime: thumb.mime },
    }),
  )
}

function messageMedia({ title, artist, voice, note, media }: CommandParams['file.send']) {
  // Drops an earlier recording entry, as a video note gets a fresh one below and would otherwise
  // carry two.
  const otherInfo = (media?.info ?? []).filter(({ t }) => t !== RECORDING_INFO_SOURCE)
  // Later spreads win: `media` overrides the voice's duration and waveform, and a note overrides
  // both durations. A note of 7.6 becomes 8, and one of 0.3 becomes 1 instead of 0.
  return filledParams({
    ...given({ title, artist }),
    ...(voice && defined({ duration: voice.dur, waveform: voice.wf })),
    ...mediaOf(media),
    ...(note && {
      duration: Math.max(1, Math.round(note.dur)),
      info: [videoNoteRecordingInfo(note.shape, note.path), ...otherInfo],
    }),
  })
}

const filledParams = (params: NodeParams): NodeParams | undefined =>
  Object.keys(params).length ? params : undefined
