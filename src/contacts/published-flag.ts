import { readLocalStorage, writeLocalStorage } from '@/platform/local-storage'

const storageKey = (localUserId: string) => `kiv.contacts.published.v1:${localUserId}`

/** Whether the contacts kept before devices shared them have been sent to the other devices. */
export const contactsPublished = (localUserId: string): boolean =>
  readLocalStorage(storageKey(localUserId)) === '1'

export const markContactsPublished = (localUserId: string): void =>
  writeLocalStorage(storageKey(localUserId), '1')
