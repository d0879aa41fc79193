/*
 * Provides the participant card's commands and the flags that say which of them to offer. Each
 * command notes the member's ids when it starts, because the card may show someone else by the
 * time a dialog or request ends. Blocking and removal ask first, then run under the busy flag, and
 * close the card on success. A refused block comes back as a value, whereas failed role changes
 * and removals are caught as errors.
 */
import { computed } from 'vue'
import { isOwnIdentity } from '@/account/current-user'
import type { ChatRow } from '@/client/contract/types'
import { translate as t } from '@/locales'
import { failureWords, reasonWords, refusalWords } from '@/locales/refusal-words'
import { confirmDialog } from '@/shell/dialogs/dialog-queue'
import { showOutcome } from '@/shell/dialogs/toast'
import { mayBlockPeople, useBlockedList } from '@/stores/blocked-list'
import { useOwnStanding } from '@/stores/chat/use-own-standing'
import { type ParticipantView, useParticipantsStore } from '@/stores/participants'
import { useBusy } from '@/stores/use-busy'
import { bidiIsolated } from '@/text/bidi-isolated'
import { escapeHtml } from '@/text/escape-html'

/**
 * These are getters and not values, so that the flags follow the card to another member and a
 * finished command can see whom the card shows now.
 */
export interface MemberActionsDeps {
  chat: () => ChatRow
  member: () => ParticipantView
  name: () => string
  /** Closes the card after a successful block or removal. */
  close: () => void
}

/** The participant card's actions: co-author rights, blocking and removal. */
export function useMemberActions({ chat, member, name, close }: MemberActionsDeps) {
  const store = useParticipantsStore()
  const standing = useOwnStanding(() => chat().id)
  const blocked = useBlockedList()
  const { busy, whileBusy } = useBusy()

  // The creator counts as a co-author too. A member without roles does not.
  const isCoauthor = computed(() =>
    Boolean(member().roles?.some((role) => role === 'admin' || role === 'creator')),
  )

  async function toggleCoauthor(): Promise<void> {
    if (busy.value) return
    const { chatId, avatarDid } = member()
    // Decided before the request, because a successful change may flip `isCoauthor` before the
    // message is chosen.
    const isGrant = !isCoauthor.value
    try {
      await whileBusy(() => store.grantRole(chatId, avatarDid, isGrant ? 'admin' : 'member'))
      const message = t(isGrant ? 'participants.coauthor_granted' : 'participants.coauthor_revoked')
      showOutcome('success', message)
    } catch (error) {
      const reason = reasonWords(error, t)
      showOutcome('danger', isGrant ? t('participants.coauthor_failed', { reason }) : reason)
    }
  }

  async function block(): Promise<void> {
    const { id, avatarDid } = member()
    const isSure = await confirmDialog.confirmDestructive(
      t('blocked.block_title'),
      t('blocked.block_message'),
      t('blocked.block_confirm'),
      { testId: 'participant-block-confirm' },
    )
    if (!isSure) return
    const refusal = await whileBusy(() => blocked.setPersonBlocked(avatarDid, true))
    if (refusal) showOutcome('danger', refusalWords(refusal, t, 'blocked.block_failed'))
    else closeIfShowing(id)
  }

  async function remove(): Promise<void> {
    const { id, chatId, avatarDid } = member()
    // The name is escaped first and isolated second, so markup characters in it stay text and its
    // writing direction does not reorder the sentence around it.
    const isSure = await confirmDialog.confirmDestructive(
      t('participant_card.remove_title'),
      t('participant_card.remove_message', { name: bidiIsolated(escapeHtml(name())) }),
      t('participant_card.remove_btn'),
      { testId: 'participant-remove-confirm' },
    )
    if (!isSure) return
    try {
      await whileBusy(() => store.removeParticipant(chatId, avatarDid))
      closeIfShowing(id)
    } catch (error) {
      console.error('[ParticipantCard] Could not remove the participant:', error)
      // Somebody who has left since the question was asked is a former member, and the card says so.
      const isGone = store.getParticipant(chatId, avatarDid)?.isActive === false
      // `isGone` needs `isActive` to be exactly false. For a member whom the store cannot find it
      // is undefined, so the failure is still reported.
      if (!isGone) showOutcome('danger', failureWords(error, t, 'participants.remove_failed'))
    }
  }

  /** A slow command must not close a card that has been reopened for someone else. */
  const closeIfShowing = (id: string) => member().id === id && close()

  // The commands do not consult the `may...` flags themselves, so the view should offer a command
  // only while its flag is true.
  return {
    busy,
    isCoauthor,
    isBlocked: computed(() => blocked.isPersonBlocked(member().avatarDid)),
    maySetCoauthor: computed(() => {
      const { isActive, isCreator } = member()
      return chat().type === 'channel' && standing.value.isCreator && isActive && !isCreator
    }),
    mayBlock: computed(
      () =>
        mayBlockPeople() &&
        member().avatarDid !== store.myDid() &&
        !isOwnIdentity(member().avatarDid),
    ),
    mayRemove: computed(() => member().canRemove && standing.value.mayPost),
    toggleCoauthor,
    block,
    remove,
  }
}
