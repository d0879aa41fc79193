import type { FolderLink, FolderPassResult } from '../links/folder-link'
import { chatToFolder } from './chat-to-folder'
import { FolderPass, type FolderPassDeps } from './folder-pass'
import { folderToChat } from './folder-to-chat'

/** Brings a folder and its chat in step, one pass at a time. It deletes and replaces nothing. */
export class FolderSyncEngine {
  constructor(private readonly deps: FolderPassDeps) {}

  async runOnce(link: FolderLink): Promise<FolderPassResult> {
    const pass = await FolderPass.begin(this.deps, link)
    const { direction } = link
    if (direction !== 'toFolder') await runSide(pass, folderToChat)
    if (direction !== 'toChat') await runSide(pass, chatToFolder)
    return pass.result
  }
}

/** A side whose folder or chat cannot be read leaves the other side to run. */
async function runSide(pass: FolderPass, side: (pass: FolderPass) => Promise<void>): Promise<void> {
  try {
    await side(pass)
  } catch (error) {
    console.error(`[FolderSync] Папка недоступна: ${pass.link.folderLabel}`, error)
    pass.result.failed++
  }
}
