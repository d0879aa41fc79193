const KEY = 'kiv-pending-write-me'

const isWriteMePath = (path: string | null): path is string =>
  path?.startsWith('/me/write#') ?? false

/** Keeps a "write me" link for this tab while its reader first creates an identity. */
export function rememberWriteMe(path: string): void {
  if (!isWriteMePath(path)) return
  try {
    sessionStorage.setItem(KEY, path)
  } catch {
    // Storage can be switched off. The reader then has to open the link again.
  }
}

/** Returns the kept link's path, and forgets it. */
export function takeWriteMe(): string | undefined {
  try {
    const path = sessionStorage.getItem(KEY)
    sessionStorage.removeItem(KEY)
    return isWriteMePath(path) ? path : undefined
  } catch {
    return undefined
  }
}
