import { shallowRef } from 'vue'
import type { ChatOpeningStep } from '@/chat/ports'

/**
 * The current step of opening a chat. "store" means that its rows are being read from the database.
 */
export type OpeningStep = 'store' | ChatOpeningStep

export interface OpeningTrace {
  step: OpeningStep
  /** When the step began, in milliseconds. */
  since: number
}

const traces = shallowRef<ReadonlyMap<string, OpeningTrace>>(new Map())

export const openingTrace = (chatId: string): OpeningTrace | undefined => traces.value.get(chatId)

export function noteChatOpeningStep(chatId: string, step: OpeningStep, now = Date.now()): void {
  const last = openingTrace(chatId)
  if (last?.step === step) return
  const taken = last && last.step !== 'done' ? `, ${last.step} ${now - last.since} мс` : ''
  console.log(`[Открытие] ${chatId}: ${step}${taken}`)
  traces.value = new Map(traces.value).set(chatId, { step, since: now })
}
