/** The stored name of the account's storage chat. Screens show it in the user's language. */
export const STORAGE_CHAT_NAME = 'Sync'
