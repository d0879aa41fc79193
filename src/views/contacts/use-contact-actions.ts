/*
 * Lets a view add, save or remove a contact of the current identity. The three actions differ only
 * in the service call and the texts that they hand to `change`, which sets the busy state, catches
 * failures, shows the toast and turns the outcome into a boolean.
 */
import { currentIdentity } from '@/account/current-user'
import { logError } from '@/base/errors'
import type { ContactDetails, ContactParticipant } from '@/contacts/contacts-service'
import { translate as t } from '@/locales'
import { showOutcome } from '@/shell/dialogs/toast'
import type { ContactRow } from '@/storage/schema'
import { useBusy } from '@/stores/use-busy'
import { bidiIsolated } from '@/text/bidi-isolated'
import { NAME_MAX_CHARS, shortLabel } from '@/text/short-label'

/**
 * Imported on first use, so the contacts service is not loaded together with the view.
 */
const loadContacts = async () => (await import('@/contacts/contacts-service')).getContactsService()

/** The user's changes to one contact. Each reports its outcome in a toast. */
export function useContactActions() {
  const { busy, whileBusy } = useBusy()

  /** Runs the change in the current identity's address book. Resolves to whether it was stored. */
  function change(
    work: (contacts: Awaited<ReturnType<typeof loadContacts>>, owner: string) => Promise<unknown>,
    done: string,
    failed: string,
  ): Promise<boolean> {
    // Read before any waiting, so the change goes to the identity that was current when the user
    // asked for it.
    const owner = currentIdentity()
    // Without an identity there is no toast and no busy state, only `false`.
    if (!owner) return Promise.resolve(false)
    return whileBusy(async () => {
      try {
        // Loading happens inside the `try`, so a failed import is reported like a failed change.
        await work(await loadContacts(), owner.id)
        showOutcome('success', done)
        return true
      } catch (error) {
        logError('[Contacts] The change was not stored:')(error)
        // `failed` is a text key that is translated only here, while `done` arrives translated
        // because it may contain a name.
        showOutcome('danger', t(failed))
        return false
      }
    })
  }

  return {
    busy,

    add(person: ContactParticipant): Promise<boolean> {
      const name = bidiIsolated(shortLabel(person.currentName, NAME_MAX_CHARS))
      return change(
        (contacts, owner) => contacts.addToContacts(owner, person),
        t('contacts.added_name', { name }),
        'contacts.error_add_failed',
      )
    },

    save({ avatarDid, nickname = '' }: ContactRow, details: ContactDetails): Promise<boolean> {
      // A missing nickname counts as empty: a row without one that is saved with `''` gets the
      // general text, not the one about nicknames.
      const isRenamed = details.nickname !== nickname
      return change(
        (contacts, owner) => contacts.updateContact(owner, avatarDid, details),
        t(isRenamed ? 'contacts.nickname_saved' : 'contacts.saved'),
        'contacts.save_failed',
      )
    },

    remove: (did: string) =>
      change(
        (contacts, owner) => contacts.removeFromContacts(owner, did),
        t('contacts.removed'),
        'contacts.error_remove_failed',
      ),
  }
}
