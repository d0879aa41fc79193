/*
 * Brings the account up before anything is shared through it: the page's account starts first,
 * then the hot key follower, and only then are the records connected to the account's collections
 * and given the list of shared things.
 */
import { sharedPicture } from '@/account/identity/shared-picture'
import { engineThings } from '@/chat/devices/engine-things'
import { describeThisDevice } from '@/chat/devices/this-device'
import { sharedChatService } from '@/chat/shared-chat-service'
import { accountRecords } from '@/collections/personal/account-records'
import { initPersonalState } from '@/collections/personal/personal-state'
import { HotKeyFollower } from '@/stores/chat/account/hot-key-follower'
import { pageAccount } from './account-wiring'
import { sharedThings } from './shared-things'

/** Starts sharing personal state with the account's other devices. */
export async function startAccount(): Promise<void> {
  // If this rejects, nothing below runs; `startChats` logs the error and carries on.
  await pageAccount.start()
  const hotKeys = new HotKeyFollower(sharedChatService)
  hotKeys.start()
  accountRecords.connect(pageAccount.collections, pageAccount.watchAccount)
  // The device description is passed as a function, so it is not computed here.
  initPersonalState(accountRecords, () => describeThisDevice(sharedChatService.db), [
    ...sharedThings(),
    ...engineThings(sharedChatService, accountRecords, hotKeys.adopt),
    sharedPicture,
  ])
}
