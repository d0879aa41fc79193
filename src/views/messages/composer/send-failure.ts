/*
 * Recognises a refused answer and words its reason within the message that sending failed.
 */
import { type RefusalInfo, refusalWords } from '@/locales/refusal-words'

type Translate = (key: string, named?: Record<string, unknown>) => string

/**
 * Null and primitives fail `instanceof`, so `in` cannot throw.
 */
export const isRefusalAnswer = (value: unknown): value is RefusalInfo & { ok: false } =>
  value instanceof Object && 'ok' in value && value.ok === false

export const sendFailedText = (answer: RefusalInfo, t: Translate): string =>
  t('chat.send_failed', { reason: refusalWords(answer, (key) => t(key), 'refusal.internal') })
