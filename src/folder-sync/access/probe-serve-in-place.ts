import { type FolderAdapter, FolderRangeRefusal } from './folder-access'

export type ServeRefusal = 'not-seekable' | 'no-path'

/**
 * Returns why the folder's files cannot be served from where they lie. Returns undefined if they
 * can, and also if that cannot be found out, for example because the folder is empty.
 */
export async function probeServeInPlace(
  adapter: FolderAdapter,
  uri: string,
): Promise<ServeRefusal | undefined> {
  const entries = await adapter.list(uri).catch(() => [])
  const entry = entries.find(({ size }) => size > 0)
  if (!entry) return undefined
  try {
    await adapter.readRange(uri, entry.name, 0, 1)
  } catch (error) {
    return refusedWith(error, 'not-seekable')
  }
  if (!adapter.locate) return 'no-path'
  try {
    await adapter.locate(uri, entry.name)
  } catch (error) {
    return refusedWith(error, 'no-path')
  }
  return undefined
}

const refusedWith = (error: unknown, code: ServeRefusal): ServeRefusal | undefined =>
  error instanceof FolderRangeRefusal && error.code === code ? code : undefined
