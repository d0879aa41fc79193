import { omitNullish } from '@/base/values'
import type { FolderAccess, PickedFolder } from '../access/folder-access'
import type { FolderLinkOptions } from '../links/folder-link'

type NodeLinkChoices = Pick<
  FolderLinkOptions,
  'rulesToChat' | 'rulesToFolder' | 'serveMode' | 'sendSince'
> &
  Partial<Pick<FolderLinkOptions, 'direction'>>

/** Asks the local node for a link. Failures are answered, and never thrown. */
export type FolderLinkCommand = (
  name: 'folder.link',
  params: NodeLinkChoices & { chat: string; path: string; label: string },
) => Promise<
  | { ok: true; value: { link: { id: string } } }
  | { ok: false; code?: string | undefined; message?: string | undefined }
>

interface NodeLinkRequest extends NodeLinkChoices {
  chat: string
  command: FolderLinkCommand
}

export type NodeLinkOutcome =
  | { kind: 'linked'; link: string; path: string; label: string }
  /** The node first needs the right to all files. */
  | { kind: 'access_needed' }
  /** The node cannot send the folder's files from where they lie. It may take them as copies. */
  | { kind: 'in_place_refused'; path: string; label: string; message?: string }
  | { kind: 'refused'; code: string; message?: string }

export type NodePickOutcome =
  | NodeLinkOutcome
  | { kind: 'cancelled' }
  /** This phone knows no right to all files. */
  | { kind: 'right_absent' }
  /** The folder has no path by which the node could find it. */
  | { kind: 'no_path'; code: string; picked: PickedFolder }

/** Lets the user choose a folder and has the local node link it. */
export async function pickAndLinkFolder({
  platform,
  ...request
}: NodeLinkRequest & {
  platform: Pick<FolderAccess, 'pick' | 'pathFor' | 'allFilesAccess'>
}): Promise<NodePickOutcome> {
  const allFiles = await platform.allFilesAccess?.()
  if (allFiles && !allFiles.supported) return { kind: 'right_absent' }
  if (allFiles && !allFiles.granted) return { kind: 'access_needed' }
  const picked = await platform.pick()
  if (!picked) return { kind: 'cancelled' }
  const place = await platform.pathFor(picked.uri)
  if (!('path' in place)) return { kind: 'no_path', code: place.code || 'no-path', picked }
  const { path } = place
  return linkFolderInNode({ ...request, path, label: picked.label || path })
}

export async function linkFolderInNode({
  command,
  chat,
  path,
  label,
  serveMode = 'in-place',
  direction,
  rulesToChat,
  rulesToFolder,
  sendSince,
}: NodeLinkRequest & { path: string; label: string }): Promise<NodeLinkOutcome> {
  const choices = omitNullish({ direction, rulesToChat, rulesToFolder, sendSince })
  const answer = await command('folder.link', { chat, path, label, serveMode, ...choices })
  if (answer.ok) {
    const { id } = answer.value.link
    return id
      ? { kind: 'linked', link: id, path, label }
      : { kind: 'refused', code: 'internal', message: 'узел не назвал связку' }
  }
  const { code = 'internal', message } = answer
  if (code === 'unsupported' && serveMode === 'in-place')
    return { kind: 'in_place_refused', path, label, ...omitNullish({ message }) }
  if (code === 'no-access') return { kind: 'access_needed' }
  return { kind: 'refused', code, ...omitNullish({ message }) }
}
