/*
 * Maps a downloaded file's name and type, the user's presence and the ability to install packages
 * to one decision. It has no side effects, so the caller must act on the returned `kind`.
 */
import { isExecutableFileName } from '@/files/describe/file-names'

export type FileOpenDecision =
  | { kind: 'open' | 'install-offer' }
  | { kind: 'notice'; reason?: 'executable' }
  | { kind: 'system-notice'; thenOfferInstall: boolean }

const PACKAGE_MIME = 'application/vnd.android.package-archive'

/** Decides what happens to a file that has been downloaded. `visible` means the user is looking. */
export function fileOpenDecision(
  { name, mime }: { name: string; mime: string },
  { visible, canInstall }: { visible: boolean; canInstall: boolean },
): FileOpenDecision {
  const isPackage = mime === PACKAGE_MIME || name.toLowerCase().endsWith('.apk')
  // This comes first, so an unseen `setup.exe` yields a plain system notice without the
  // `executable` reason.
  if (!visible) return { kind: 'system-notice', thenOfferInstall: isPackage && canInstall }
  if (isPackage) return { kind: canInstall ? 'install-offer' : 'notice' }
  return isExecutableFileName(name) ? { kind: 'notice', reason: 'executable' } : { kind: 'open' }
}
