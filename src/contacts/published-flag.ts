import { readLocalStorage, writeLocalStorage } from '@/platform/local-storage'

const storageKey = (localUserId: string, storageChat: string) =>
  `kiv.contacts.published.v2:${localUserId} ${storageChat}`

/** Whether the contacts that the account's storage chat lacked have been sent to the other devices. */
export const contactsPublished = (localUserId: string, storageChat: string): boolean =>
  readLocalStorage(storageKey(localUserId, storageChat)) === '1'

export const markContactsPublished = (localUserId: string, storageChat: string): void =>
  writeLocalStorage(storageKey(localUserId, storageChat), '1')
