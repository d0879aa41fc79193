import { type BlobFrame, readBlobFrame, readSender } from '@/protocol/events/blob-frames'
import type { ProtocolEvent } from '@/protocol/types'
import { decodeChunk } from '../transfer/decode-chunk'
import type { ChatTransfers } from './chat-transfers'
import { chunkAdmission } from './chunk-admission'
import type { Denials } from './denials'
import type { FileServiceDeps } from './deps'
import type { Downloads } from './downloads'
import { changeRow, findLiveRow, runningState } from './file-rows'
import { OtherHolders } from './other-holders'
import { countHeldChunks } from './stored-chunks'

interface Deps extends Pick<FileServiceDeps, 'db' | 'makeRoom' | 'getMembership' | 'getMyDid'> {
  transfers: ChatTransfers
  downloads: Downloads
  otherHolders: OtherHolders
  denials: Denials
}

/**
 * Wakes the downloads in the chats of somebody who has come online: they may hold the chunks. If they have
 * just denied a file, only another device of theirs can have it, and `handlePeerSync` hears that one connect.
 */
export async function holderMayHaveAppeared(deps: Deps, did: string): Promise<void> {
  for (const { fileId, chatId } of deps.downloads.unfinished())
    if (
      deps.getMembership(chatId).includes(did) &&
      !deps.denials.hasRecent(fileId, { did }) &&
      did !== (await deps.getMyDid(chatId))
    )
      deps.downloads.noteNewHolder(chatId, fileId)
}

/**
 * Wakes a chat's downloads when another device asks there for what is new, or announces its history.
 * Every device does one of the two on connecting, even if it shows no presence. Later it repeats that every
 * minute or so, which tells nothing new about the files that it has denied.
 */
export async function handlePeerSync(
  deps: Deps,
  event: ProtocolEvent,
  chatId: string,
): Promise<void> {
  const { denials, downloads, transfers } = deps
  if (event.T === 'CRQ' && event.since === undefined) return
  const peer = readSender(event)
  if (!peer) return
  const waiting = downloads
    .unfinished()
    .filter((file) => file.chatId === chatId && !denials.hasRecent(file.fileId, peer))
  if (!waiting.length || (await transfers.open(chatId)).isSelfMessage(peer)) return
  for (const { fileId } of waiting) downloads.noteNewHolder(chatId, fileId)
}

/** Passes a frame to the chat's transfer. A sign of a holder also wakes a stalled download. */
export async function handleBlobFrame(
  deps: Deps,
  event: ProtocolEvent,
  chatId: string,
): Promise<void> {
  const { transfers, downloads, otherHolders, denials } = deps
  const frame = readBlobFrame(event)
  if (!frame) return
  const transfer = await transfers.open(chatId)
  if (transfer.isSelfMessage(frame.sender)) return
  if (OtherHolders.isQuestion(frame)) return otherHolders.handleFrame(frame, chatId)

  denials.note(frame)
  const { kind, fileId } = frame
  const isLate = downloads.isStalledIn(chatId, fileId) && !transfer.isDownloading(fileId)
  if (kind === 'chunk' && isLate) await takeLateChunk(deps, frame, chatId)
  if (kind === 'complete') downloads.noteNewHolder(chatId, fileId)
  if (kind === 'chunk') downloads.wakeStalled(chatId, fileId, frame.sender)
  if (kind === 'claim' && !transfer.isDownloading(fileId))
    downloads.noteLateClaim(chatId, fileId, frame.sender)
  if (kind === 'not-held' && !transfer.isDownloading(fileId))
    downloads.noteLateDenial(chatId, fileId)
  await transfer.handleFrame(frame)
}

/** Keeps a chunk that arrives for a stalled download, so that it need not be sent again. */
async function takeLateChunk(deps: Deps, frame: BlobFrame<'chunk'>, chatId: string): Promise<void> {
  const { db, downloads } = deps
  const { fileId, hash, sender } = frame
  const row = await findLiveRow(db, fileId)
  if (!row?.chunks.includes(hash) || (await db.fileChunks.has(hash))) return
  const bytes = await decodeChunk(frame)
  if (!bytes) return
  await chunkAdmission(deps, row, 1)(hash, bytes)
  await db.fileChunks.put(hash, bytes, chatId)
  const running = runningState(await countHeldChunks(db, row))
  await changeRow(db, fileId, (current) => Boolean(current.downloadStalled) && running)
  // Chunks can arrive long before the claim of their sender, who may be sending many.
  downloads.restart(fileId, chatId, sender)
}
