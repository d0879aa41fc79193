import { translate } from '@/locales'
import { showOutcome } from '@/shell/dialogs/toast'
import { ensureUnlocked } from '@/shell/unlock-prompt'
import { calls } from '@/stores/calls'
import { callNoSoundNotice } from './no-sound-notice'
import { reportCallFailure } from './report-call-failure'
import { runningCall } from './running-call'
import { stopIfNodeAway } from './stop-if-node-away'

/** Calls the members of a chat, or says in a toast why that is not possible. */
export async function startCall(chatId: string): Promise<void> {
  if (stopIfNodeAway()) return
  const { reason, blocks } = callNoSoundNotice(calls().viewFor(chatId).unavailable)
  const running = runningCall()
  const isBusy = running !== undefined && running.chatId !== chatId
  const obstacle = isBusy ? 'call.switch.title' : blocks && reason
  if (obstacle) return showOutcome('warning', translate(obstacle))
  // The button also joins a call, and with locked keys nobody in it would learn of that.
  if (!(await ensureUnlocked())) return
  try {
    await calls().start(chatId)
  } catch (error) {
    reportCallFailure(error)
  }
}
