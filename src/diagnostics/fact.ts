import { translate } from '@/locales'
import type { PoolRelayStatus } from '@/views/chat/notices/pool-status'

/** One row of a diagnostics card. */
export interface Fact {
  label: string
  /** A fact without a value is not shown. */
  value: string | number | undefined
  testId?: string | undefined
  /** Shows the value in a fixed-width font. */
  isCode?: boolean
  /** Shows a dot in the colour of this status before the value. */
  status?: PoolRelayStatus
}

export const fact = (labelKey: string, value: Fact['value'], testId?: string): Fact => ({
  label: translate(labelKey),
  value,
  testId,
})

/** Creates a fact whose value is an id or an address. */
export const codeFact = (...parts: Parameters<typeof fact>): Fact => ({
  ...fact(...parts),
  isCode: true,
})
