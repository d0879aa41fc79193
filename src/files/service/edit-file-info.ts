import { buildFileInfoEnvelope } from '@/protocol/events/builders'
import {
  mergeInfoBlocks,
  partLinksOf,
  PARTS_INFO_SOURCE,
  userInfoBlock,
  withPartLink,
} from '@/protocol/events/file-info'
import { omitNullish } from '@/base/values'
import type { InfoBlock, InfoReference } from '@/protocol/types'
import type { AnnounceDeps } from './send/announce-file'
import type { EventStamp, FileDatabase } from './deps'
import { changeRow, findRowInChat } from './file-rows'
import { type SendDeps, sendFile } from './send/send-file'

/**
 * Replaces a file's info blocks of the given kinds, for all members. They accept the change only
 * from the file's sender or the chat's creator.
 */
export async function publishInfoBlocks(
  { db, getMyDid, sendEnvelope }: AnnounceDeps,
  chatId: string,
  fileId: string,
  blocks: readonly InfoBlock[],
): Promise<void> {
  if (!(await findRowInChat(db, fileId, chatId)))
    throw new Error(`publishInfoBlocks: unknown file ${fileId}`)
  if (!blocks.length) return
  const event = buildFileInfoEnvelope(await getMyDid(chatId), fileId, blocks)
  await sendEnvelope(event, chatId, (stamp) => applyInfoBlocks(db, fileId, blocks, stamp))
}

/** How many kinds of blocks a row knows the last change of. The sender names the kinds. */
const MAX_INFO_VERSIONS = 64

/** Merges blocks into a row, except those whose kind a later event has already changed. */
export const applyInfoBlocks = (
  db: FileDatabase,
  fileId: string,
  blocks: readonly InfoBlock[],
  { ts, eventId }: EventStamp,
): Promise<boolean> =>
  changeRow(db, fileId, ({ info, infoVersions = [] }) => {
    const versions = new Map(infoVersions.map((version) => [version.kind, version]))
    const newer = blocks.filter(({ t }) => {
      const known = versions.get(t)
      return !known || ts > known.ts || (ts === known.ts && eventId > known.eventId)
    })
    if (!newer.length) return undefined
    for (const { t: kind } of newer) versions.set(kind, { kind, ts, eventId })
    const newestFirst = [...versions.values()].sort((a, b) => b.ts - a.ts)
    return {
      info: mergeInfoBlocks(info, newer),
      infoVersions: newestFirst.slice(0, MAX_INFO_VERSIONS),
    }
  })

/** Replaces the tags that users have entered for a file. Blank fields are left out. */
export function editFileInfo(
  deps: AnnounceDeps,
  chatId: string,
  fileId: string,
  fields: Record<string, string>,
): Promise<void> {
  return publishInfoBlocks(deps, chatId, fileId, [userInfoBlock(fields)])
}

/** Sends a part of a file, such as subtitles, and links it to the file. Returns the part's id. */
export async function attachPart(
  deps: SendDeps,
  chatId: string,
  ownerId: string,
  file: File,
  { kind, lang }: { kind: string; lang?: string },
): Promise<string> {
  if (!(await findRowInChat(deps.db, ownerId, chatId)))
    throw new Error(`attachPart: unknown file ${ownerId}`)
  const id = await sendFile(deps, chatId, file, { part: { of: ownerId } })
  await publishPartLinks(deps, chatId, ownerId, [{ k: kind, id, ...omitNullish({ lang }) }])
  return id
}

/** Adds links to those that a file already has, for all members. */
export async function publishPartLinks(
  deps: AnnounceDeps,
  chatId: string,
  ownerId: string,
  links: readonly InfoReference[],
): Promise<void> {
  const info = (await findRowInChat(deps.db, ownerId, chatId))?.info
  const v = info?.find(({ t }) => t === PARTS_INFO_SOURCE)?.v ?? {}
  const r = links.reduce<InfoReference[]>(withPartLink, partLinksOf(info))
  await publishInfoBlocks(deps, chatId, ownerId, [{ t: PARTS_INFO_SOURCE, v, r }])
}
