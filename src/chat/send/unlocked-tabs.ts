import { perOwner } from '@/base/per-owner'
import { createTabChannel } from '@/platform/tabs/tab-channel'
import type { ChatDatabase } from '@/storage/database'

/**
 * The keys are unlocked in each tab separately. Through this channel, a tab where they are locked asks the
 * others to send what was written in it.
 */
export const unlockedTabs = perOwner(({ name }: ChatDatabase) =>
  createTabChannel<'send'>(
    `kiv.unlocked:${name}`,
    '[ChatService] Messages of a locked tab not sent:',
  ),
)
