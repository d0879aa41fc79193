import type { PickedFile } from '@/files/describe/picked-file'
import { translate } from '@/locales'
import { type RefusalInfo, refusalWords } from '@/locales/refusal-words'
import { askBeforeLeaving } from '@/shell/ask-before-leaving'
import { showOutcome } from '@/shell/dialogs/toast'
import { whileSendingFiles } from '@/shell/files-in-flight'
import type { ChatStore } from '@/stores/chat'
import { ComposerDrafts } from '@/stores/drafts'
import type { SendFilesOptions } from '@/stores/files/ports'
import { screenState } from '@/stores/screen-state'
import { listNames } from '@/text/list-names'
import { createDraftRestorer } from '../../../messages/composer/use-composer-text'
import { aboutChat } from '../../about-chat'

export interface Batch {
  chat: string
  files: readonly PickedFile[]
  caption?: string | undefined
  extras?: SendFilesOptions | undefined
}

const restoreCaption = createDraftRestorer()

/**
 * Sends files and follows them to their end, whichever chat is open by then. A failure shows a
 * toast, and an unsent caption goes into the chat's draft. Returns whether all files were sent.
 */
export async function sendBatch(
  store: Pick<ChatStore, 'sendFilesTo' | 'fileSendOutcome'>,
  { chat, files, caption, extras }: Batch,
): Promise<boolean> {
  const stopActivity = screenState().activityService.sustain(chat, 'uploading')
  const stopAsking = askBeforeLeaving()
  let refusal: RefusalInfo = {}
  let sentCount = 0
  let unsent: string[] = []
  try {
    // A reload ends the upload, but must not lose what the user wrote.
    const names = files.map(({ name }) => name)
    const send = async (onTaken: (unsent: string[]) => void): Promise<void> => {
      const answer = await store.sendFilesTo(chat, files, caption, extras)
      if (answer.ok) {
        onTaken([])
        ;({ sentCount, unsent } = await store.fileSendOutcome(chat, answer.value.fileIds))
      } else refusal = answer
    }
    await ComposerDrafts.whileSending(chat, caption ?? '', () =>
      whileSendingFiles(chat, names, send),
    )
  } catch (error) {
    console.error('[ChatView] Files were not sent:', error)
  }
  stopActivity()
  stopAsking()
  if (sentCount === files.length) return true

  if (!sentCount && caption) restoreCaption(chat, caption)
  const message = sentCount
    ? translate('share.send_failed', { files: listNames(unsent) })
    : refusalWords(refusal, translate, 'chat_view.send_files_failed')
  showOutcome('danger', aboutChat(chat, message))
  return false
}
