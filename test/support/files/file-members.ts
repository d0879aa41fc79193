import { createHash, randomBytes } from 'node:crypto'
import { expect } from 'vitest'
import type { FileService } from '@/files/service/file-service'
import { DownloadStalledError } from '@/files/transfer/errors'
import type { FileMetadataRow } from '@/storage/schema'
import { ChatClient } from '../chat/chat-client'
import { testRelay } from '../relay/relay-client'
import { until } from '../until'

export const filesOf = (client: ChatClient): FileService => client.service.fileService!

export const randomFile = (size: number, name = 'noise.bin', type = ''): File =>
  new File([randomBytes(size)], name, { type })

export const sha256 = async (blob: Blob): Promise<string> =>
  createHash('sha256')
    .update(new Uint8Array(await blob.arrayBuffer()))
    .digest('hex')

/** Waits until the client's row of a file has these fields, and returns it. */
export const untilRow = (
  client: ChatClient,
  fileId: string,
  fields: { [Field in keyof FileMetadataRow]?: FileMetadataRow[Field] | undefined } = {},
): Promise<FileMetadataRow> =>
  until(async () => {
    const row = await client.db.fileMetadata.get(fileId)
    expect(row).toBeDefined()
    for (const [name, value] of Object.entries(fields))
      expect(row![name as keyof FileMetadataRow], name).toEqual(value)
    return row!
  })

/**
 * Downloads a file completely. If somebody denies having it before its holder answers, the download
 * stalls at first, and the holder's answer wakes it.
 */
export async function fetchFile(client: ChatClient, fileId: string, chat: string): Promise<void> {
  await filesOf(client)
    .ensureFile(fileId, chat)
    .catch((error: unknown) => {
      if (!(error instanceof DownloadStalledError)) throw error
    })
  await untilRow(client, fileId, { downloadStatus: 'complete' })
}

/** Creates a chat with these members, and waits until all of them know each other. */
export async function chatOf(
  [creator, ...guests]: readonly [ChatClient, ...ChatClient[]],
  creation?: Parameters<ChatClient['create']>[0],
): Promise<string> {
  const chat = await creator.create(creation)
  for (const guest of guests) await creator.admit(guest, chat)
  await until(async () => {
    const members = await creator.members(chat)
    expect(members.filter(({ name }) => name)).toHaveLength(guests.length + 1)
    for (const guest of guests) expect(await guest.members(chat)).toEqual(members)
  })
  return chat
}

/** Starts a relay and a chat created by Anna, with Boris as a member. */
export async function twoMembers(creation?: Parameters<ChatClient['create']>[0]) {
  const relay = await testRelay()
  const anna = await ChatClient.named('anna', relay)
  const boris = await ChatClient.named('boris', relay)
  return { relay, anna, boris, chat: await chatOf([anna, boris], creation) }
}
