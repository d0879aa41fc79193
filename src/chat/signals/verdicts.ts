/*
 * Declares the signatures of three lookups by chat: its promises, the verdict for one feature, and
 * the refusal of one event. The same imported `notBuilt` stands behind each of them.
 */
import type { ChatContext } from '../context'
import type { ChatFeature, ChatPromises, PromiseVerdict } from '../membership/promises'
import { notBuilt } from '../not-built'

export const chatPromises: (context: ChatContext, chatId: string) => Promise<ChatPromises> =
  notBuilt

export const chatSignalVerdict: (
  context: ChatContext,
  chatId: string,
  feature: ChatFeature,
) => Promise<PromiseVerdict> = notBuilt

/** Null when the signal is allowed. */
export const refusedSignal: (
  context: ChatContext,
  chatId: string,
  feature: ChatFeature,
  eventId: string,
  verdicts?: Map<ChatFeature, PromiseVerdict>,
) => Promise<'deny' | 'wait' | null> = notBuilt
