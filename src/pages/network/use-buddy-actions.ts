/*
 * Provides three actions on history bots: requesting one, renaming one and removing one. Renaming
 * and removing ask first, change the store only after a confirmation, and report success once the
 * store's promise has resolved. Only the request catches errors and shows them in a toast; those
 * of the other two reach the caller.
 */
import { valueOrThrow } from '@/client/contract/value-or-throw'
import { translate as t } from '@/locales'
import { caughtWords } from '@/locales/refusal-words'
import { confirmDialog } from '@/shell/dialogs/dialog-queue'
import { showOutcome, showToast } from '@/shell/dialogs/toast'
import type { BuddyBotRecord } from '@/storage/schema'
import { useBuddyBotStore } from '@/stores/buddy-bots'
import { chatContract } from '@/stores/chat/chat-contract'
import { escapeHtml } from '@/text/escape-html'

const NAME_MAX_CHARS = 50

/** The actions on history bots, with their questions and toasts. */
export function useBuddyActions() {
  const store = useBuddyBotStore()

  async function request(): Promise<void> {
    try {
      // A refusal comes back as an answer with `ok` false, and `valueOrThrow` hands it to the
      // catch below. After a timeout the store's pending request decides instead, so the success
      // toast waits for it, and its rejection is shown like a refusal.
      const answer = await chatContract().command('buddy.request', {})
      // The command gives up after a few seconds, but the request may go on for minutes.
      if (!answer.ok && answer.code === 'timeout' && store.request) await store.request
      else valueOrThrow(answer)
      await showToast({ message: t('buddy.ready'), duration: 3000, color: 'success' })
    } catch (error) {
      const message = caughtWords(error, t, 'buddy.request_failed')
      await showToast({ message, duration: 4000, color: 'danger' })
    }
  }

  async function rename({ id, name: value }: BuddyBotRecord): Promise<void> {
    const { role, data } = await confirmDialog.present({
      title: t('buddy.edit_name'),
      inputs: [
        {
          name: 'botName',
          type: 'text',
          value,
          placeholder: t('buddy.name_placeholder'),
          attributes: { minlength: 1, maxlength: NAME_MAX_CHARS },
        },
      ],
      buttons: [
        { text: t('common.cancel'), role: 'cancel' },
        { text: t('common.save'), role: 'confirm' },
      ],
    })
    const name = data.botName?.trim()
    // A name of nothing but spaces is trimmed to empty and leaves the bot as it was, even after a
    // confirmation.
    if (role !== 'confirm' || !name) return
    await store.updateBuddy(id, { name })
    showOutcome('success', t('buddy.toast.name_updated'))
  }

  async function remove({ id, name }: BuddyBotRecord): Promise<void> {
    // The name is free text, so it is escaped before it becomes part of the question.
    const question = t('buddy.remove_message', { name: escapeHtml(name) })
    const title = t('buddy.remove_title')
    if (!(await confirmDialog.confirmDestructive(title, question, t('buddy.remove_btn')))) return
    await store.removeBuddy(id)
    showOutcome('success', t('buddy.removed', { name }))
  }

  return { request, rename, remove }
}
