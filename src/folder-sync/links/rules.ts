import { compareStrings } from '@/base/values'
import {
  fileExtensionOf,
  isExecutableFileName,
  mimeFromFileName,
} from '@/files/describe/file-names'
import { UNKNOWN_MIME } from '@/files/describe/media-types'
import type { FolderRejection, FolderRules } from '@/storage/schema'
import { lastSegmentOf } from './folder-path'

const DAY_MS = 86_400_000

export const FILE_KINDS = ['image', 'video', 'audio', 'document', 'other'] as const
export type FileKind = (typeof FILE_KINDS)[number]

export type FolderRuleName = keyof FolderRules

const RULES: Readonly<Record<FolderRuleName, true>> = {
  onlyKinds: true,
  onlyExtensions: true,
  exceptExtensions: true,
  maxAgeDays: true,
  maxSizeBytes: true,
  blockExecutables: true,
}

/** Whether a file was rejected by a rule, and not because of the disk, the folder or a failed read. */
export const isRuledOut = ({ reason }: Pick<FolderRejection, 'reason'>): boolean =>
  Object.hasOwn(RULES, reason)

export interface JudgedItem {
  /** A file name, or a path of which only the last part counts. */
  name: string
  size: number
  /** In milliseconds. An item without a time is of any age. */
  at?: number | undefined
  mime?: string | undefined
}

/** Returns the first rule that refuses the item. */
export function folderRuleRefusal(
  { name: path, size, at, mime }: JudgedItem,
  rules: FolderRules = {},
  now: number,
): FolderRuleName | undefined {
  const name = lastSegmentOf(path)
  const extension = fileExtensionOf(name)
  const { onlyKinds, maxAgeDays, maxSizeBytes = Infinity, blockExecutables } = rules
  const onlyExtensions = normalizeExtensions(rules.onlyExtensions)
  if (onlyExtensions.length && !onlyExtensions.includes(extension)) return 'onlyExtensions'
  if (normalizeExtensions(rules.exceptExtensions).includes(extension)) return 'exceptExtensions'
  if (onlyKinds?.length && !onlyKinds.includes(fileKindOf(name, mime))) return 'onlyKinds'
  const isTooOld = maxAgeDays !== undefined && at !== undefined && now - at > maxAgeDays * DAY_MS
  if (isTooOld) return 'maxAgeDays'
  if (size > maxSizeBytes) return 'maxSizeBytes'
  return blockExecutables && isExecutableFileName(name) ? 'blockExecutables' : undefined
}

export function fileKindOf(name: string, mime?: string): FileKind {
  const type = mime && mime !== UNKNOWN_MIME ? mime : mimeFromFileName(name)
  const kind = (['image', 'video', 'audio'] as const).find((each) => type.startsWith(`${each}/`))
  return kind ?? (type === UNKNOWN_MIME ? 'other' : 'document')
}

/** Writes extensions in lower case and without a leading dot. */
export const normalizeExtensions = (extensions: readonly string[] = []): string[] =>
  extensions.map((extension) => extension.replace(/^\./, '').toLowerCase())

/** Whether two rule sets let the same files through, however they are written. */
export const sameRules = (a: FolderRules | undefined, b: FolderRules | undefined): boolean =>
  canonicalText(a) === canonicalText(b)

/** Runnable files stay out of a folder unless its rules let them in. */
export const withExecutableBlock = (rules?: FolderRules): FolderRules => ({
  ...rules,
  blockExecutables: rules?.blockExecutables ?? true,
})

function canonicalText(rules: FolderRules = {}): string {
  const texts = Object.entries<FolderRules[FolderRuleName]>({ ...rules }).map(([name, value]) => {
    if (typeof value !== 'object') return value === undefined ? '' : `${name}=${value}`
    const values = name === 'onlyKinds' ? [...value] : normalizeExtensions(value)
    return values.length ? `${name}=${values.sort(compareStrings).join(',')}` : ''
  })
  return texts.filter(Boolean).sort(compareStrings).join('\0')
}
