import { shallowRef } from 'vue'

/** The DIDs of the user's keepers, as far as known. They have seats in chats, but answer no calls. */
export const keeperDids = shallowRef<ReadonlySet<string>>(new Set())
