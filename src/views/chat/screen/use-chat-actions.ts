/*
 * Carries out the user's actions on whole chats through the chat store and tells the outcome in
 * toasts. Leaving is the one action that asks first: its question is put together from the chat's
 * row, the user's seat and the count of files that only this device has. Some store calls throw
 * and others return an answer with ok, so failures are handled in two ways. Pinning, renaming and
 * changing the picture are silent when they succeed.
 */
import type { ChatRow, CommandAnswer } from '@/client/contract/types'
import { useByteFormatter } from '@/locales/byte-format'
import { useInterfaceLanguage } from '@/locales/language-choices'
import { failureWords, refusalWords, RefusedError } from '@/locales/refusal-words'
import { type MutePreset, resolveWithin } from '@/protocol/time'
import type { InviteMode } from '@/protocol/types'
import { useConfirmDialog } from '@/shell/dialogs/dialog-queue'
import { showOutcome } from '@/shell/dialogs/toast'
import { conversationTitle } from '@/stickers/pack-chats'
import { useChatStore } from '@/stores/chat'
import { identityIn } from '@/stores/chat/identity-in'
import { screenState } from '@/stores/screen-state'
import { useSpaceStore } from '@/stores/space'
import { escapeHtml } from '@/text/escape-html'
import { NAME_MAX_CHARS, shortLabel } from '@/text/short-label'
import { hasAnybodyToCall } from './has-anybody-to-call'

/** How long the question before leaving may wait for the count of the chat's files. */
const COUNT_MS = 500

/** Returns the keys of what the user should know before leaving the chat. */
function consequencesOfLeaving(row: ChatRow): string[] {
  // The order matters: the last author of a channel gets this one warning, even as its creator,
  // and the seat is not looked at.
  const { id, type, isReadOnly, inviteMode } = row
  // Only the authors of a channel can answer a call there.
  if (type === 'channel' && !isReadOnly && !hasAnybodyToCall(row)) return ['leave_last_author']
  // Without an identity or a seat nothing is known of the user's rights, so no warning is given.
  const did = identityIn(id)?.did
  const seat = did ? screenState().membershipCache.resolveMember(id, did) : undefined
  if (!seat || type === 'direct') return []
  // The two warnings can add up: an author who leaves a channel with closed invites gets
  // 'leave_author' and then 'leave_needs_invite'.
  if (!seat.isCreator) {
    const lost = type === 'channel' && !isReadOnly ? ['leave_author'] : []
    return inviteMode === 'closed' ? [...lost, 'leave_needs_invite'] : lost
  }
  // A creator is warned only if somebody remains in the group to feel the loss. The creator of a
  // channel that has other authors gets no warning.
  return type === 'group' && hasAnybodyToCall(row) ? ['leave_creator'] : []
}

/** Returns the user's actions on whole chats. Each asks first where needed and reports in a toast. */
export function useChatActions() {
  const store = useChatStore()
  const space = useSpaceStore()
  const { t } = useInterfaceLanguage()
  const { formatBytes } = useByteFormatter()
  const { confirmDestructive } = useConfirmDialog()

  // Also returned to callers, so that they can report answers of their own commands in the same
  // way.
  function report(answer: CommandAnswer, done: string, failedKey: string): void {
    if (answer.ok) showOutcome('success', done)
    else showOutcome('danger', refusalWords(answer, t, failedKey))
  }

  // Only the preset 'off' counts as unmuting in the toast. Any number is reported as muted.
  async function mute(chatId: string, mode: MutePreset | number): Promise<void> {
    try {
      await store.setChatMute(chatId, mode)
      showOutcome('success', t(mode === 'off' ? 'chat.mute.off' : 'chat.mute.on'))
    } catch (error) {
      console.error('[ChatView] The mute was not changed:', error)
      showOutcome('danger', t('common.error'))
    }
  }

  async function pin(chatId: string, pinned: boolean): Promise<void> {
    if (!(await store.setChatPinned(chatId, pinned)).ok) showOutcome('danger', t('common.error'))
  }

  async function leave(chatId: string): Promise<void> {
    // Row and name are read before leaving, because the toast afterwards still needs the name.
    const row = store.rowOf(chatId)
    // An empty title falls back to the id too, so the question always has something to call the
    // chat.
    const name = shortLabel(row?.title || chatId, NAME_MAX_CHARS)
    // After a removal, nobody downloads anything from this device any more, whether the user leaves or not.
    const counts = row?.isRemoved
      ? undefined
      : await resolveWithin(COUNT_MS, space.onlyHereByChat())
    // Undefined if the user was removed, the count took longer than COUNT_MS or the chat is not in
    // it. The question then leaves out the files and does not hold up the user.
    const onlyHere = counts?.find(({ chat }) => chat === chatId)?.bytes
    // The filter drops the sentence on files when onlyHere is undefined or 0, so no stray value or
    // double space gets into the text. With 2048 bytes the sentence names 2.0 KB.
    const question = [
      t('chat_view.leave_message', { name: escapeHtml(name) }),
      ...(row ? consequencesOfLeaving(row) : []).map((key) => t(`chat_view.${key}`)),
      onlyHere && t('chat_view.leave_only_here', { size: formatBytes(onlyHere) }),
    ]
      .filter(Boolean)
      .join(' ')
    if (!(await confirmDestructive(t('chat.header.leave'), question, t('chat_view.leave_btn'))))
      return
    // Reached only after the user has agreed. A refusal by the store is shown with its reason.
    report(await store.leaveChat(chatId), t('chat_view.left', { name }), 'chat_view.leave_failed')
  }

  async function setInviteMode(chat: string, invite: InviteMode): Promise<void> {
    const answer = await store.facade.command('chat.access', { chat, invite })
    if (answer.ok)
      showOutcome(
        'success',
        t(invite === 'open' ? 'chat.info.invite_mode_opened' : 'chat.info.invite_mode_closed'),
      )
    else showOutcome('danger', refusalWords(answer, t, 'chat.info.invite_mode_failed'))
  }

  // Sends one change at a time, and the field that is present also picks the text for a failure.
  // The answer is wrapped in a RefusedError because failureWords is given an error, not an answer.
  async function describe(chat: string, change: { title: string } | { avatar: string }) {
    const answer = await store.facade.command('chat.meta', { chat, ...change })
    if (answer.ok) return
    const failure = 'title' in change ? 'chat.info.rename_failed' : 'chat.info.avatar_update_failed'
    showOutcome('danger', failureWords(new RefusedError(answer), t, failure))
  }

  // A failure arrives here as an exception, so the toast is general and the details go to the
  // console.
  async function rotateKey(chatId: string): Promise<void> {
    try {
      await store.rotateChatKey(chatId, 'manual rotation')
      showOutcome('success', t('encryption.rotated'))
    } catch (error) {
      console.error('[ChatView] The chat key was not rotated:', error)
      showOutcome('danger', t('common.error'))
    }
  }

  return {
    mute,
    pin,
    leave,
    report,
    setInviteMode,
    // The title goes through conversationTitle before it is sent, so callers can pass on what the
    // user typed.
    rename: (chatId: string, title: string) =>
      describe(chatId, { title: conversationTitle(title) }),
    setPicture: (chatId: string, avatar: string) => describe(chatId, { avatar }),
    rotateKey,
  }
}
