import type { CommandParams, ContractClient } from '@/client/contract/types'
import { pickedFromFile } from '@/files/describe/picked-file'
import { RefusedError } from '@/locales/refusal-words'
import { fileSendOutcome, sendPrepared, toAttachment } from './file-sending'
import type { VideoNote } from './types'

type Details = Pick<CommandParams['file.send'], 'voice' | 'note' | 'media'>

export async function sendVoiceMessage(
  contract: ContractClient,
  chat: string,
  bytes: Blob,
  duration: number,
  waveform: readonly number[],
  mime: string,
  onTaken?: () => void,
): Promise<void> {
  const file = new File([bytes], recordingName('voice', mime), { type: mime })
  await send(contract, chat, file, { voice: { dur: duration, wf: waveform } }, onTaken)
}

export async function sendVideoNote(
  contract: ContractClient,
  chat: string,
  { blob, mimeType, duration, width, height, thumb, shape }: VideoNote,
  onTaken?: () => void,
): Promise<void> {
  const file = new File([blob], recordingName('video', mimeType), { type: mimeType })
  const poster = thumb ? { thumb: { bytes: thumb, mime: 'image/jpeg' } } : {}
  const details = {
    note: { dur: duration, shape: shape.name, path: shape.path },
    media: { duration, width, height, ...poster },
  }
  await send(contract, chat, file, details, onTaken)
}

/** Sends a recording, and resolves once it is stored and will reach the chat by itself. */
async function send(
  contract: ContractClient,
  chat: string,
  file: File,
  details: Details,
  onTaken?: () => void,
) {
  const answer = await sendPrepared(contract, async () => ({
    chat,
    attachments: [await toAttachment(pickedFromFile(file))],
    ...details,
  }))
  if (!answer.ok) throw new RefusedError(answer)
  onTaken?.()
  const { errors } = await fileSendOutcome(contract, chat, answer.value.fileIds)
  if (errors[0] !== undefined) throw new Error(errors[0])
}

/** Returns a name such as "voice_20250307090542.webm", with the time in UTC. */
function recordingName(kind: 'voice' | 'video', mime: string): string {
  const stamp = new Date().toISOString().replace(/\D/g, '').slice(0, 14)
  const mp4 = kind === 'voice' ? 'm4a' : 'mp4'
  return `${kind}_${stamp}.${mime.includes('mp4') ? mp4 : 'webm'}`
}
