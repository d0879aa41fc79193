import type { RetentionRule } from '@/storage/schema'

/** How long a chat's files are protected from eviction. */
const FILE_RULES = {
  default: {},
  forever: { forever: true },
  years3: { days: 1095 },
  year1: { days: 365 },
  months6: { days: 182 },
} satisfies Record<string, RetentionRule>

/** How many days of history are kept. Zero keeps everything. */
const HISTORY_DAYS = { all: 0, year1: 365, months6: 182, months3: 91, days30: 30 }

export type RetentionChoice = keyof typeof FILE_RULES
/** "exact" stands for a horizon that is none of the presets. */
export type HistoryChoice = keyof typeof HISTORY_DAYS | 'exact'

export const RETENTION_CHOICES = ['default', 'forever', 'years3', 'year1', 'months6'] as const
const HISTORY_PRESETS = ['year1', 'months6', 'months3', 'days30'] as const

export const retentionRuleOf = (choice: RetentionChoice): RetentionRule => FILE_RULES[choice]

/** Returns the file choice nearest to a stored rule. On a tie the longer period wins. */
export function retentionChoiceOf({ forever, days }: RetentionRule = {}): RetentionChoice {
  if (forever) return 'forever'
  if (!days) return 'default'
  const distance = (choice: 'years3' | 'year1' | 'months6') =>
    Math.abs(FILE_RULES[choice].days - days)
  return (['years3', 'year1', 'months6'] as const).reduce((nearest, choice) =>
    distance(choice) < distance(nearest) ? choice : nearest,
  )
}

export function historyChoiceOf(horizonDays = 0): HistoryChoice {
  if (horizonDays <= 0) return 'all'
  return HISTORY_PRESETS.find((choice) => HISTORY_DAYS[choice] === horizonDays) ?? 'exact'
}

/** Returns the choice that describes what a rule does. Files that are kept forever keep all history. */
export const historyHintOf = ({ forever, horizonDays }: RetentionRule): HistoryChoice =>
  forever ? 'all' : historyChoiceOf(horizonDays)

export const historyChoicesFor = (horizonDays?: number): HistoryChoice[] =>
  historyChoiceOf(horizonDays) === 'exact'
    ? ['all', 'exact', ...HISTORY_PRESETS]
    : ['all', ...HISTORY_PRESETS]

export const historyDaysOf = (choice: HistoryChoice, horizonDays = 0): number =>
  choice === 'exact' ? horizonDays : HISTORY_DAYS[choice]

/** Joins a file rule and a history horizon into the parameters of "chat.retention". */
export function retentionParams({ forever, days }: RetentionRule, horizonDays = 0) {
  const rule = {
    ...(forever ? { forever } : days && { days }),
    ...(horizonDays > 0 && { horizonDays }),
  }
  return Object.keys(rule).length ? rule : { clear: true }
}
