import type { RetentionRule } from '@/storage/schema'
import type { CommandParams } from '../contract/types'

const isDayCount = (days: number | undefined): days is number =>
  Number.isFinite(days) && Number(days) > 0

/** Returns the rule that a "chat.retention" command sets. An empty object means no rule. */
export function retentionRuleFrom(params: CommandParams['chat.retention']): RetentionRule {
  const { clear, forever, days, horizonDays } = params
  if (clear) return {}
  const horizon = isDayCount(horizonDays) && { horizonDays }
  if (forever) return { forever: true, ...horizon }
  return { ...(isDayCount(days) && { days }), ...horizon }
}
