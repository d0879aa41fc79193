/** The collection that names blocked chats and people. */
export const BLOCKED = 'blocked'
