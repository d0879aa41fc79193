/*
 * Adds a person to the address book from a business card or a public key, either typed into a
 * dialog or handed over as text. Both ways end in `add`, which reads its input through a lookup by
 * field name, so a caller with nothing but a card answers the other fields with an empty text. It
 * returns a problem in words instead of throwing, and the dialog uses that to stay open for a
 * correction.
 */
import { currentIdentity, isOwnIdentity } from '@/account/current-user'
import { translate as t } from '@/locales'
import { failureWords } from '@/locales/refusal-words'
import { ContactKeyError, getContactsService } from '@/contacts/contacts-service'
import { generateDID } from '@/keys/crypto/did-crypto'
import { confirmDialog } from '@/shell/dialogs/dialog-queue'
import { showOutcome } from '@/shell/dialogs/toast'
import { parseContactCardText } from './parse-contact-card'

/**
 * Covers the reasons from the card parser, the codes of `ContactKeyError` and the two refusals
 * made in `add`. A code that is not listed gets the general message.
 */
const REFUSALS = new Map([
  ['empty', 'contacts.error_card_empty'],
  ['key_required', 'contacts.error_card_empty'],
  ['no_key', 'contacts.error_card_no_key'],
  ['address', 'contacts.error_card_address'],
  ['several_keys', 'contacts.error_card_several'],
  ['several_dids', 'contacts.error_card_several'],
  ['key_invalid', 'contacts.error_key_invalid'],
  ['did_mismatch', 'contacts.error_did_mismatch'],
  ['own_card', 'contacts.error_own_card'],
])

/** Asks for a business card or a public key, and adds its owner to the address book. */
export async function addContactByHand(): Promise<void> {
  const owner = currentIdentity()
  if (!owner) return
  // The dialog resolves with a role only, so the handler leaves its result here for the toast
  // after closing.
  let added: Added = {}
  const { role } = await confirmDialog.present({
    title: t('contacts.add_manual'),
    message: t('contacts.add_manual_hint'),
    testId: 'add-contact',
    inputs: [
      { name: 'key', type: 'text', label: t('contacts.field_card'), placeholder: 'MFkwEw...' },
      textInput('name', 'contacts.field_name', 'contacts.field_name'),
      textInput('nickname', 'contacts.field_nickname', 'contacts.field_nickname_hint'),
      {
        name: 'did',
        type: 'text',
        label: t('contacts.field_did_optional'),
        placeholder: 'did:kiv:avatar-...',
      },
    ],
    buttons: [
      { text: t('common.cancel'), role: 'cancel' },
      {
        text: t('contacts.add_button'),
        role: 'confirm',
        testId: 'add-contact-submit',
        /** Returns false if the contact was not added. The dialog then stays open. */
        handler: async (values) => {
          added = await add(owner.id, (name) => {
            const value = values[name]
            return typeof value === 'string' ? value.trim() : ''
          })
          if (added.problem) showOutcome('danger', added.problem)
          return !added.problem
        },
      },
    ],
    defaultRole: 'confirm',
  })
  if (role === 'confirm')
    showOutcome('success', t(added.isKnown ? 'contacts.already_added' : 'contacts.added'))
}

/** Adds the owner of a business card to the address book. Resolves with the reason if that failed. */
export async function addContactByCard(card: string): Promise<string | undefined> {
  const owner = currentIdentity()
  if (!owner) return undefined
  return (await add(owner.id, (name) => (name === 'key' ? card : ''))).problem
}

const textInput = (name: string, label: string, placeholder: string) => ({
  name,
  type: 'text' as const,
  label: t(label),
  placeholder: t(placeholder),
})

interface Added {
  /** Why the contact was not added. */
  problem?: string
  /** Whether the person was in the address book already. */
  isKnown?: boolean
}

/**
 * Parses and compares first, then derives the DID, and turns to the contacts service last, so a
 * refused card leaves the address book unchanged.
 */
async function add(ownerId: string, field: (name: string) => string): Promise<Added> {
  // A card is easily pasted into the wrong field.
  const inNameField = field('key') ? undefined : parseContactCardText(field('name'))
  // If the key field is empty and the name field holds a card, that card is used. Otherwise the
  // key field is parsed, even when empty, because its refusal is the one to show.
  const card = inNameField?.ok ? inNameField : parseContactCardText(field('key'))
  if (!card.ok) return refused(card.reason)
  const typedDid = field('did')
  // Only two DIDs that differ are refused here. If just one is given, on the card or typed, it
  // becomes `expectedDid`.
  if (typedDid && card.did && typedDid !== card.did) return refused('did_mismatch')

  const { coldPublicKey } = card
  const expectedDid = card.did ?? typedDid
  // If no DID can be derived, the checks for the user's own card and for a known contact are
  // skipped, and `addContactByKey` has to judge the key.
  const did = await generateDID(coldPublicKey).catch(() => undefined)
  if (did && isOwnIdentity(did)) return refused('own_card')
  // A card pasted into the name field must not become the person's name.
  const typedName = inNameField?.ok ? '' : field('name')
  const nickname = field('nickname')
  try {
    const service = getContactsService()
    // Has to be asked before adding, since afterwards the person is a contact either way.
    const isKnown = did !== undefined && (await service.isContact(ownerId, did))
    // The name is the typed one, else the card's, else the last eight characters of the key. The
    // DID and the nickname are left out of the object when empty.
    const contact = await service.addContactByKey(ownerId, {
      coldPublicKey,
      name: typedName || card.name || coldPublicKey.slice(-8),
      ...(expectedDid && { expectedDid }),
      ...(nickname && { nickname }),
    })
    const { avatarDid } = contact
    // A person who was in the address book already is returned as they are.
    if (nickname && contact.nickname !== nickname)
      await service.updateContact(ownerId, avatarDid, { nickname })
    // Read afresh, because the calls above took time and the identity may be gone by now; then the
    // common chats are not synced.
    const ownDid = currentIdentity()?.did
    if (ownDid) await service.syncCommonChats(ownerId, avatarDid, ownDid)
    return { isKnown }
  } catch (error) {
    // These errors carry a code with its own message. Any other error is logged, as the user sees
    // only general words for it.
    if (error instanceof ContactKeyError) return refused(error.code)
    console.error('[Contacts] The contact was not added:', error)
    return { problem: failureWords(error, t, 'contacts.error_add_failed') }
  }
}

const refused = (reason: string): Added => ({
  problem: t(REFUSALS.get(reason) ?? 'contacts.error_add_failed'),
})
