import { RefusedError } from '@/locales/refusal-words'
import type { CommandAnswer } from './types'

/** Returns the value of a command's answer. Throws a `RefusedError` if the command was refused. */
export function valueOrThrow<Value>(answer: CommandAnswer<Value>): Value {
  if (!answer.ok) throw new RefusedError(answer)
  return answer.value
}
