import { logError } from '@/base/errors'
import type { PickedFile } from '@/files/describe/picked-file'

/** Deletes the copies that a phone's own picker made. Other files are the user's, and stay. */
export function releasePickedCopies(files: readonly PickedFile[]): void {
  const copies = files.flatMap(({ source }) =>
    source.kind === 'path' && !source.blob ? [source] : [],
  )
  if (copies.length) release(copies).catch(logError('[SharedFiles]'))
}

async function release(copies: readonly { path: string }[]): Promise<void> {
  const { releaseSharedFile } = await import('./native-shared-files')
  await Promise.all(copies.map(releaseSharedFile))
}
