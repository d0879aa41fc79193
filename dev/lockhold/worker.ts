/*
 * Passes each message to `answer` with the sender's origin as the browser reports it, and returns
 * a value or an error text.
 */
import { isRecord } from '@/protocol/encoding'
import { errorMessageOf } from '@/base/errors'
import { answer } from './operations'

chrome.runtime.onMessage.addListener((message, { origin = '' }, respond) => {
  // A message that is no record yields the operation "undefined", which is refused with an error.
  const { operation, argument } = isRecord(message) ? message : {}
  answer(origin, String(operation), argument).then(
    (value) => respond({ value }),
    (error: unknown) => respond({ error: errorMessageOf(error) ?? String(error) }),
  )
  return true
})

chrome.action.onClicked.addListener(() => void chrome.runtime.openOptionsPage())
