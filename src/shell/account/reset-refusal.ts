/*
 * Turns the result of a reset into a message for the user, and stays silent if it was not refused,
 * so callers can hand over any result.
 */
import type { DeviceResetResult } from '@/account/reset/device-reset'
import { translate } from '@/locales'
import { showOutcome } from '../dialogs/toast'

/** Tells the user why a reset was refused. */
export function showResetRefusal(result: DeviceResetResult): void {
  if (result.type !== 'refused') return
  const message = translate('profile.danger.reset_failed', { error: refusalText(result) })
  showOutcome('danger', message)
}

function refusalText({ reason, retryAfterMs }: Extract<DeviceResetResult, { type: 'refused' }>) {
  const text = translate(`profile.danger.reset_reason.${reason}`)
  // A wait of zero adds no sentence either. Rounding up turns 1200 ms into 2 seconds.
  if (!retryAfterMs) return text
  return `${text} ${translate('node_gate.wait', { seconds: Math.ceil(retryAfterMs / 1000) })}`
}
