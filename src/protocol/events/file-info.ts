import { isNonEmptyString } from '@/base/values'
import { isRecord, utf8 } from '../encoding'
import type { InfoBlock, InfoReference } from '../types'

export const FILE_INFO_MAX_BYTES = 16_384
export const FILE_INFO_MAX_VALUE_BYTES = 8_192
/** The largest file with a full info list that is fetched and parsed. */
export const FULL_INFO_MAX_BYTES = 1_048_576
const NUMBER_BYTES = 8

/** Source tag of the block that points to the full info list, which is sent as a separate file. */
export const FULL_INFO_SOURCE = 'full'
export const FULL_INFO_REF_KIND = 'info'
export const RECORDING_INFO_SOURCE = 'rec'
const USER_INFO_SOURCE = 'user'
/** Source tag of the block that links a file to its parts, such as subtitles. */
export const PARTS_INFO_SOURCE = 'chat'

type Blocks = readonly InfoBlock[] | null | undefined
type InfoValue = [name: string, value: string | number]

const sizeOf = (text: string): number => utf8(text).length
const undefinedIfEmpty = <Item>(items: Item[]): Item[] | undefined =>
  items.length ? items : undefined

/**
 * Trims an info list to the inline size limit. References have priority, then user-entered values,
 * then the rest.
 */
export function clampFileInfo(blocks: Blocks): InfoBlock[] | undefined {
  const list = blocks ?? []
  let room = FILE_INFO_MAX_BYTES
  const admit: Admit = (chars, measure) => {
    if (chars > room) return false
    const cost = measure()
    if (cost > room) return false
    room -= cost
    return true
  }

  const references = new Map(list.map((block) => [block, admittedReferences(block, admit)]))
  const values = new Map<InfoBlock, InfoValue[]>()
  const isUsers = (block: InfoBlock) => block.t === USER_INFO_SOURCE
  for (const block of [...list.filter(isUsers), ...list.filter((each) => !isUsers(each))])
    values.set(block, admittedValues(block, admit))

  return undefinedIfEmpty(
    list.flatMap((block) => blockOf(block.t, values.get(block)!, references.get(block)!)),
  )
}

/**
 * Takes a cost in bytes from what is left, if there is enough. The number of characters is a lower
 * bound, so that the rest of a huge list need not be measured.
 */
type Admit = (chars: number, measure: () => number) => boolean

function admittedReferences(block: InfoBlock, admit: Admit): InfoReference[] {
  if (!block.r?.length) return []
  // The block's JSON overhead is charged to its first reference.
  let frame = sizeOf(JSON.stringify({ t: block.t, v: {}, r: [] })) + 1
  return block.r
    .filter(({ k, id }) => k && id)
    .map(({ k, id, lang }) => ({ k, id, ...(lang && { lang }) }))
    .filter((reference) => {
      const measure = () => sizeOf(JSON.stringify(reference)) + 1 + frame
      if (!admit(reference.k.length + reference.id.length, measure)) return false
      frame = 0
      return true
    })
}

const admittedValues = (block: InfoBlock, admit: Admit): InfoValue[] =>
  Object.entries(block.v).filter(([name, value]) => {
    const chars = typeof value === 'string' ? value.length : NUMBER_BYTES
    return admit(name.length + chars, () => {
      const size = typeof value === 'string' ? sizeOf(value) : NUMBER_BYTES
      return size <= FILE_INFO_MAX_VALUE_BYTES ? sizeOf(name) + size : Infinity
    })
  })

/** Returns the block in an array, or an empty array if it has no values or references. */
function blockOf(t: string, values: InfoValue[], references: InfoReference[]): InfoBlock[] {
  if (!values.length && !references.length) return []
  return [{ t, v: Object.fromEntries(values), ...(references.length && { r: references }) }]
}

const isEmptyBlock = ({ v, r }: InfoBlock): boolean => !Object.keys(v).length && !r?.length

/** Replaces the blocks of the incoming kinds. An empty incoming block removes its kind. */
export function mergeInfoBlocks(
  current: Blocks,
  incoming: readonly InfoBlock[],
): InfoBlock[] | undefined {
  const replaced = new Set(incoming.map(({ t }) => t))
  return clampFileInfo([...(current ?? []).filter(({ t }) => !replaced.has(t)), ...incoming])
}

/** Like `clampFileInfo`, but keeps the empty blocks, which remove their kind from a file. */
export const clampFileInfoChanges = (blocks: readonly InfoBlock[]): InfoBlock[] => [
  ...(clampFileInfo(blocks) ?? []),
  ...blocks.filter(isEmptyBlock).map(({ t }) => ({ t, v: {} })),
]

/** Builds the block of the tags that a user has entered. Blank fields are left out. */
export function userInfoBlock(fields: Record<string, string>): InfoBlock {
  const trimmed = Object.entries(fields).map(([name, value]) => [name, value.trim()] as const)
  return { t: USER_INFO_SOURCE, v: Object.fromEntries(trimmed.filter(([, value]) => value)) }
}

export const partLinksOf = (blocks: Blocks): InfoReference[] => [
  ...(blocks?.find(({ t }) => t === PARTS_INFO_SOURCE)?.r ?? []),
]

/** Appends a link, replacing an earlier one of the same kind to the same file. */
export const withPartLink = (
  links: readonly InfoReference[],
  link: InfoReference,
): InfoReference[] => [...links.filter(({ k, id }) => k !== link.k || id !== link.id), link]

/** Returns how many values and references `clampFileInfo` would drop. */
export const fileInfoDroppedCount = (blocks: Blocks): number =>
  Math.max(0, countFacts(blocks) - countFacts(clampFileInfo(blocks)))

const countFacts = (blocks: Blocks): number =>
  (blocks ?? []).reduce((sum, { v, r }) => sum + Object.keys(v).length + (r?.length ?? 0), 0)

export const fullFileInfoJSON = (blocks: readonly InfoBlock[]): string => JSON.stringify(blocks)

/** Returns the trimmed inline list, with a pointer to the file that holds `fullJson`. */
export function withFullFileInfoRef(
  blocks: Blocks,
  partFileId: string | null | undefined,
  fullJson: string,
): InfoBlock[] | undefined {
  if (!partFileId) return clampFileInfo(blocks)
  const list = blocks ?? []
  const pointer: InfoBlock = {
    t: FULL_INFO_SOURCE,
    v: { bytes: sizeOf(fullJson), blocks: list.length },
    r: [{ k: FULL_INFO_REF_KIND, id: partFileId }],
  }
  return clampFileInfo([...list, pointer])
}

const pointsToFullInfo = ({ k, id }: InfoReference): boolean =>
  k === FULL_INFO_REF_KIND && Boolean(id)

export function fullFileInfoRef(
  blocks: Blocks,
): { id: string; bytes: number; blocks: number } | undefined {
  for (const { t, v, r } of blocks ?? []) {
    const pointer = t === FULL_INFO_SOURCE && r?.find(pointsToFullInfo)
    if (pointer)
      return { id: pointer.id, bytes: Number(v.bytes) || 0, blocks: Number(v.blocks) || 0 }
  }
  return undefined
}

export function stripFullFileInfoRef(blocks: InfoBlock[] | undefined): InfoBlock[] | undefined {
  if (!blocks?.some(({ t }) => t === FULL_INFO_SOURCE)) return blocks
  return undefinedIfEmpty(blocks.filter(({ t }) => t !== FULL_INFO_SOURCE))
}

/** Changes the pointer to the full list to another file id, or removes it if the id is empty. */
export function retargetFullFileInfoRef(
  blocks: InfoBlock[] | undefined,
  partFileId: string | null | undefined,
): InfoBlock[] | undefined {
  if (!partFileId) return stripFullFileInfoRef(blocks)
  if (!fullFileInfoRef(blocks)) return blocks
  return blocks?.map((block) => {
    if (block.t !== FULL_INFO_SOURCE || !block.r) return block
    const r = block.r.map((each) => (pointsToFullInfo(each) ? { ...each, id: partFileId } : each))
    return { ...block, r }
  })
}

/** Returns the full list plus any blocks that appear only in the inline list. */
export function mergeFullFileInfo(
  inline: InfoBlock[] | undefined,
  full: Blocks,
): InfoBlock[] | undefined {
  if (!full?.length) return inline?.length ? inline : undefined
  const known = new Set(full.map(({ t }) => t))
  return [...full, ...(inline ?? []).filter(({ t }) => !known.has(t))]
}

export class FullInfoTooLargeError extends Error {
  readonly code = 'too-large'
}

/** Throws if the file with a full info list is too large to be read. */
export function assertFullInfoSize({ id, size }: { id: string; size: number }): void {
  if (size > FULL_INFO_MAX_BYTES)
    throw new FullInfoTooLargeError(`The file info ${id} has ${size} bytes`)
}

export function parseFullFileInfo(text: string): InfoBlock[] | undefined {
  try {
    return readFileInfo(JSON.parse(text))
  } catch {
    return undefined
  }
}

/** Validates an untrusted info list, dropping anything malformed. */
export const readFileInfo = (value: unknown): InfoBlock[] | undefined =>
  Array.isArray(value) ? undefinedIfEmpty(value.flatMap(readBlock)) : undefined

/** Like `readFileInfo`, but keeps the blocks that were sent empty to remove their kind. */
export const readFileInfoChanges = (value: unknown): InfoBlock[] =>
  Array.isArray(value) ? value.flatMap((block) => readRemoval(block) ?? readBlock(block)) : []

function readRemoval(value: unknown): InfoBlock | undefined {
  if (!isRecord(value) || !isNonEmptyString(value.t) || !isRecord(value.v)) return undefined
  const hasReferences = Array.isArray(value.r) && value.r.length > 0
  return hasReferences || Object.keys(value.v).length ? undefined : { t: value.t, v: {} }
}

function readBlock(value: unknown): InfoBlock[] {
  if (!isRecord(value) || !isNonEmptyString(value.t)) return []
  const values = Object.entries(isRecord(value.v) ? value.v : {}).filter(
    (entry): entry is InfoValue => typeof entry[1] === 'string' || typeof entry[1] === 'number',
  )
  return blockOf(value.t, values, Array.isArray(value.r) ? value.r.flatMap(readReference) : [])
}

function readReference(value: unknown): InfoReference[] {
  if (!isRecord(value)) return []
  const { k, id, lang } = value
  if (!isNonEmptyString(k) || !isNonEmptyString(id)) return []
  return [{ k, id, ...(isNonEmptyString(lang) && { lang }) }]
}

export const voiceRecordingInfo = (): InfoBlock => ({
  t: RECORDING_INFO_SOURCE,
  v: { kind: 'voice' },
})

export const videoNoteRecordingInfo = (shape?: unknown, path?: unknown): InfoBlock => ({
  t: RECORDING_INFO_SOURCE,
  v: {
    kind: 'note',
    ...(isVideoNoteShapeName(shape) && { shape }),
    ...(isVideoNotePath(path) && { path }),
  },
})

const recordingOf = (blocks: Blocks, kind: 'voice' | 'note'): InfoBlock | undefined =>
  blocks?.find(({ t, v }) => t === RECORDING_INFO_SOURCE && v.kind === kind)

export const isVoiceRecording = (blocks: Blocks, waveform?: readonly number[] | null): boolean =>
  Boolean(recordingOf(blocks, 'voice') ?? waveform?.length)

export function videoNoteShapeOf(blocks: Blocks): string | undefined {
  const note = recordingOf(blocks, 'note')
  if (!note) return undefined
  return isVideoNoteShapeName(note.v.shape) ? note.v.shape : VIDEO_NOTE_SHAPES[0]
}

export function videoNotePathOf(blocks: Blocks): string | undefined {
  const path = recordingOf(blocks, 'note')?.v.path
  return isVideoNotePath(path) ? path : undefined
}

export const VIDEO_NOTE_SHAPES = ['circle', 'triangle', 'heart', 'star', 'kiv'] as const
export const VIDEO_NOTE_SHAPE_NAME_MAX = 32
export const VIDEO_NOTE_PATH_MAX = 5_000

export const isVideoNoteShapeName = (value: unknown): value is string =>
  typeof value === 'string' &&
  value.length <= VIDEO_NOTE_SHAPE_NAME_MAX &&
  /^[A-Za-z\d-]+$/.test(value)

/**
 * Number of arguments that each SVG path command takes (or a multiple of it, to repeat the
 * command).
 */
const PATH_COMMANDS: ReadonlyMap<string, number> = new Map(
  Object.entries({ M: 2, L: 2, T: 2, H: 1, V: 1, C: 6, S: 4, Q: 4, A: 7, Z: 0 }),
)

/**
 * Whether a value is a simple SVG path for a video note's outline. The input is untrusted, so it is
 * checked segment by segment rather than with one regex.
 */
export function isVideoNotePath(value: unknown): value is string {
  if (typeof value !== 'string' || value.length > VIDEO_NOTE_PATH_MAX) return false
  return value.startsWith('M') && value.match(/[A-Z][^A-Z]*/g)!.every(isPathSegment)
}

function isPathSegment(segment: string): boolean {
  const count = PATH_COMMANDS.get(segment.charAt(0))
  const numbers = segment
    .slice(1)
    .split(/[\s,]+/)
    .filter(Boolean)
  if (!count) return count === 0 && !numbers.length
  return (
    numbers.length > 0 &&
    numbers.length % count === 0 &&
    numbers.every((number) => /^-?\d+(\.\d{1,2})?$/.test(number))
  )
}

/**
 * Whether a file has a role (cover, part, avatar picture). Such files are auxiliary and are not
 * listed.
 */
export const isFilePartRole = isNonEmptyString
