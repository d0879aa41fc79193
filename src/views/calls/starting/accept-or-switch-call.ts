import { shallowRef, watch } from 'vue'
import type { CallView, JoinOptions } from '@/calls/service/types'
import { translate } from '@/locales'
import { RefusedError } from '@/locales/refusal-words'
import { useConfirmDialog } from '@/shell/dialogs/dialog-queue'
import { ensureUnlocked } from '@/shell/unlock-prompt'
import { calls } from '@/stores/calls'
import { useChatStore } from '@/stores/chat'
import { escapeHtml } from '@/text/escape-html'
import { NAME_MAX_CHARS, shortLabel } from '@/text/short-label'
import { runningCall } from './running-call'
import { stopIfNodeAway } from './stop-if-node-away'

/**
 * The call that the user has answered or declined, while that waits, perhaps for a question that a ringing
 * call's sheet would cover.
 */
export const pendingReaction = shallowRef<Pick<CallView, 'cid'>>()

/**
 * Answers or joins the call of a chat. If a call runs in another chat, asks whether to leave that
 * one. Returns false if the user would rather stay there or leaves the keys locked, if the caller hangs up
 * meanwhile, or while the local node is away. Rejects if the call cannot be entered.
 */
export async function acceptOrSwitchCall(
  chatId: string,
  titleOf: (chatId: string) => string | undefined,
  options?: JoinOptions,
): Promise<boolean> {
  if (stopIfNodeAway()) return false
  const { cid } = calls().viewFor(chatId)
  pendingReaction.value = { cid }
  try {
    return await answer(chatId, titleOf, options)
  } finally {
    pendingReaction.value = undefined
  }
}

async function answer(
  chatId: string,
  titleOf: (chatId: string) => string | undefined,
  options?: JoinOptions,
): Promise<boolean> {
  const isOver = () => calls().phaseOf(chatId) === 'idle'
  // With locked keys, nobody would learn that the user has answered.
  if (!(await ensureUnlocked()) || isOver()) return false
  const running = runningCall()
  if (!running || running.chatId === chatId) {
    await calls().accept(chatId, options)
    return true
  }
  const label = (id: string) =>
    escapeHtml(shortLabel(titleOf(id) || translate('call.switch.unnamed'), NAME_MAX_CHARS))
  const withdrawal = new AbortController()
  // Without the running call there is nothing to ask, and the ringing call can be answered as usual.
  const isPointless = () => isOver() || !runningCall()
  const stopWatching = watch(isPointless, () => withdrawal.abort())
  const isSure = await useConfirmDialog().confirmDestructive(
    translate('call.switch.title'),
    translate('call.switch.message', { from: label(running.chatId), to: label(chatId) }),
    translate('call.switch.confirm'),
    { withdrawal: withdrawal.signal },
  )
  stopWatching()
  // The running call must not end for one that is over.
  if (!isSure || isOver()) return false
  // Without a connection, the running call can go on, but the other one cannot begin.
  if (runningCall() && useChatStore().isOutOfReach(chatId))
    throw new RefusedError({ code: 'offline' })
  // The running call may have ended while the question was open.
  const { active } = calls().overview()
  if (active && active.chatId !== chatId) await calls().leave(active.chatId)
  await calls().accept(chatId, options)
  return true
}
