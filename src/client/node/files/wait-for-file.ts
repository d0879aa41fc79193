import type { ContractClient } from '../../contract/types'
import { onNodeFilesChanged } from './file-changes'
import { nodeFileRow, watchChatFiles } from './file-rows'

const WAIT_MS = 10 * 60_000

/** Resolves once the node has the whole file. Rejects if it is deleted or takes too long. */
export function whenNodeFileComplete(
  facade: ContractClient,
  fileId: string,
  chatId: string,
  waitMs = WAIT_MS,
): Promise<void> {
  const stops: (() => void)[] = []
  const arrival = new Promise<void>((resolve, reject) => {
    function fail(): void {
      const row = nodeFileRow(fileId)
      const reason = row?.stalled ?? (row?.deleted ? 'deleted' : row?.state) ?? 'его нет в описи'
      reject(new Error(`Файл ${fileId} не приехал: ${reason}`))
    }
    function check(): void {
      const row = nodeFileRow(fileId)
      if (row?.deleted) fail()
      else if (row?.state === 'complete') resolve()
    }
    const timer = setTimeout(fail, waitMs)
    // The user may have left the chat, and nobody else would watch its files.
    stops.push(() => clearTimeout(timer), onNodeFilesChanged(check), watchChatFiles(facade, chatId))
    check()
  })
  return arrival.finally(() => {
    for (const stop of stops) stop()
  })
}
