/*
 * Turns a recorded voice message or video note into a named file and sends it as a single
 * attachment with the details of its kind. It reports in two stages: acceptance through the
 * callback, then the outcome of the file through the returned promise.
 */
import type { CommandParams, ContractClient } from '@/client/contract/types'
import { pickedFromFile } from '@/files/describe/picked-file'
import { RefusedError } from '@/locales/refusal-words'
import { fileSendOutcome, sendPrepared, toAttachment } from './file-sending'
import { recordingName } from './recording-name'
import type { VideoNote, VoiceMessage } from './types'

type Details = Pick<CommandParams['file.send'], 'voice' | 'note' | 'media'>

/**
 * Sends a recording. Calls `onTaken` once it has been accepted, and resolves once it is stored and will
 * reach the chat by itself.
 */
export async function sendRecording(
  contract: ContractClient,
  chat: string,
  recording: VoiceMessage | VideoNote,
  onTaken: () => void,
): Promise<void> {
  const { blob, mimeType } = recording
  // Only the presence of `waveform` tells the two kinds apart, so a video note must never gain
  // that field.
  const isVoice = 'waveform' in recording
  const name = recordingName(isVoice ? 'voice' : 'video', mimeType)
  const file = new File([blob], name, { type: mimeType })
  const answer = await sendPrepared(contract, async () => ({
    chat,
    attachments: [await toAttachment(pickedFromFile(file))],
    ...(isVoice ? voiceDetails(recording) : noteDetails(recording)),
  }))
  if (!answer.ok) throw new RefusedError(answer)
  // Runs before the outcome is known, so the promise can still reject after `onTaken`. A refusal
  // throws earlier and never calls it.
  onTaken()
  const { errors } = await fileSendOutcome(contract, chat, answer.value.fileIds)
  if (errors[0] !== undefined) throw new Error(errors[0])
}

const voiceDetails = ({ duration, waveform }: VoiceMessage): Details => ({
  voice: { dur: duration, wf: waveform },
})

function noteDetails({ duration, width, height, thumb, shape }: VideoNote): Details {
  const poster = thumb ? { thumb: { bytes: thumb, mime: 'image/jpeg' } } : {}
  return {
    note: { dur: duration, shape: shape.name, path: shape.path },
    media: { duration, width, height, ...poster },
  }
}
