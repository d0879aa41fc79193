import { useChatStore } from '../chat'

/** Whether no file can arrive, nor anybody tell who has it: there is no network, or no relay can be reached. */
export const isOffline = (): boolean => !navigator.onLine || useChatStore().isDisconnected
