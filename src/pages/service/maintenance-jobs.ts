import { shallowRef } from 'vue'
import { rematerializeAllChats } from '@/chat/participation/rebuild-membership'
import { sharedChatService } from '@/chat/shared-chat-service'
import { translate as t } from '@/locales'
import { reasonWords } from '@/locales/refusal-words'
import { useChatStore } from '@/stores/chat'
import { showOutcome } from '@/shell/dialogs/toast'

/** Each job returns the text of its success toast. */
const JOBS = {
  async migrate() {
    const chatIds = await sharedChatService.db.chats.toCollection().primaryKeys()
    await useChatStore().reissueJoinProof(chatIds)
    return t('profile.migration.run_done')
  },
  async rematerialize() {
    await sharedChatService.whenServicesUp() // After a reload, the page is shown before they are.
    const rebuilt = await rematerializeAllChats(sharedChatService)
    const events = rebuilt.reduce((sum, chat) => sum + chat.events, 0)
    return t('profile.migration.rematerialize_done', { chats: rebuilt.length, events })
  },
}

/** The maintenance job in progress. Kept outside the page, because a job outlives leaving it. */
export const runningJob = shallowRef<keyof typeof JOBS>()

/** Runs a maintenance job and shows its outcome in a toast. */
export async function runJob(job: keyof typeof JOBS): Promise<void> {
  runningJob.value = job
  try {
    showOutcome('success', await JOBS[job]())
  } catch (error) {
    const reason = reasonWords(error, t)
    showOutcome('danger', t('profile.migration.failed', { reason }))
  } finally {
    runningJob.value = undefined
  }
}
