/*
 * Lets identity code renew or give up a seat in a chat through a port bound to one context. Both
 * calls wait for the services before they send their event.
 */
import type { SeatAnnouncer } from '@/account/identity/profile-ports'
import type { ChatContext } from '../../chat-context'
import { ensureServicesReady } from '../../start/connecting'
import { sendIntroductionMessage } from './introduction'
import { sendLeaveEvent } from '../leaving'

export const seatAnnouncer = (context: ChatContext): SeatAnnouncer => ({
  async update(avatar, chatId) {
    await ensureServicesReady(context)
    await sendIntroductionMessage(context, avatar, chatId, undefined, { isUpdate: true })
  },
  async leave(avatar, chatId) {
    await ensureServicesReady(context)
    await sendLeaveEvent(context, chatId, avatar.id)
  },
})
