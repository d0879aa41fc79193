import type { CommandAnswer } from '@/client/contract/types'

/** Logs a command's answer if it is a refusal, and returns the answer. */
export function logRefusal<Answer extends CommandAnswer<unknown>>(
  command: string,
  answer: Answer,
): Answer {
  if (!answer.ok) console.warn(`[ChatStore] ${command}: ${answer.code} ${answer.message}`)
  return answer
}

/** Throws a refused command's message as an error. */
export function throwRefusal(answer: CommandAnswer<unknown>): void {
  if (!answer.ok) throw new Error(answer.message)
}
