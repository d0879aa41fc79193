import { isRecord } from '@/protocol/encoding'

export interface VersionRecord {
  version: string
  /** An ISO time. */
  build_time?: string
}

/** Returns the version of the server that hosts the page, or undefined if it reports none. */
export async function fetchBackendVersion(): Promise<VersionRecord | undefined> {
  try {
    const response = await fetch('/api/health')
    // A static host may respond with the page's HTML.
    if (!response.ok || !response.headers.get('content-type')?.includes('application/json'))
      return undefined
    const body: unknown = await response.json()
    if (!isRecord(body) || typeof body.version !== 'string') return undefined
    const { version, build_time } = body
    return { version, ...(typeof build_time === 'string' && { build_time }) }
  } catch (error) {
    console.error('[Настройки] Версия релея не прочитана:', error)
    return undefined
  }
}
