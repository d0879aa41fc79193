import type { PickedFile } from '@/files/describe/picked-file'

export const MAX_FILE_SIZE = 42 * 1024 ** 3

/** The files in the send dialog, and the chat that they are meant for. */
export interface PendingFiles {
  chat: string | undefined
  files: readonly PickedFile[]
}

export const emptyPendingFiles = (): PendingFiles => ({ chat: undefined, files: [] })

/** Appends files. The given chat counts only for the first files; later ones join their chat. */
export function addPendingFiles(
  state: PendingFiles,
  files: readonly PickedFile[],
  chat: string | undefined,
): PendingFiles {
  if (!files.length) return state
  return { chat: state.files.length ? state.chat : chat, files: [...state.files, ...files] }
}

export function filterPendingFiles(
  state: PendingFiles,
  keep: (file: PickedFile, index: number) => boolean,
): PendingFiles {
  const files = state.files.filter(keep)
  return files.length ? { ...state, files } : emptyPendingFiles()
}

export const removePendingFile = (state: PendingFiles, index: number): PendingFiles =>
  filterPendingFiles(state, (_, at) => at !== index)

export const fitsSizeLimit = ({ size }: Pick<PickedFile, 'size'>): boolean => size <= MAX_FILE_SIZE

export const splitBySizeLimit = (files: readonly PickedFile[]) => ({
  accepted: files.filter(fitsSizeLimit),
  refused: files.filter((file) => !fitsSizeLimit(file)),
})
