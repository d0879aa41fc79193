// Small texts that outlive the page. A browser may refuse to keep them: then nothing was kept.

export function remembered(key: string): string | undefined {
  try {
    return localStorage.getItem(key) ?? undefined
  } catch {
    return undefined
  }
}

/** Without a text, the key is forgotten. */
export function remember(key: string, text: string | undefined): void {
  try {
    if (text === undefined) localStorage.removeItem(key)
    else localStorage.setItem(key, text)
  } catch {}
}

/** What was kept as JSON. Whoever asks checks what it is. */
export function rememberedJson(key: string): unknown {
  try {
    return JSON.parse(remembered(key) ?? 'null')
  } catch {
    return null
  }
}
