import type { AutoDownloadSettings } from '@/files/auto/auto-download-decision'
import type { ContractClient } from '../../contract/types'

export type NodeAutoDownloadOutcome =
  | { kind: 'told' | 'unsupported' }
  | { kind: 'refused'; code: string; message?: string }

/** Hands the settings to a local node, which then downloads by itself, even in the background. */
export async function tellNodeAutoDownload(
  facade: Pick<ContractClient, 'command'>,
  settings: AutoDownloadSettings,
): Promise<NodeAutoDownloadOutcome> {
  const answer = await facade.command('autodownload.set', settings)
  if (answer.ok) return { kind: 'told' }
  const { code, message } = answer
  if (code === 'unsupported') return { kind: code }
  return { kind: 'refused', code: code || 'internal', ...(message && { message }) }
}
