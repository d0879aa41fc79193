// Rules for the space budget: the user's limit on how much room chat files may take.

const GIB = 1024 ** 3

/** The user is not asked for a budget until files take this much. */
export const SPACE_ASK_FROM_BYTES = 8 * GIB
/** If the user postpones choosing a budget, ask again once usage has grown by this factor. */
export const SPACE_ASK_GROWTH = 2
/** If the user postpones choosing a budget, ask again after this long at the latest. */
export const SPACE_ASK_AGAIN_MS = 7 * 86_400_000
export const SPACE_BUDGET_OPTIONS: readonly number[] = [2, 4, 8, 16, 32, 64].map((n) => n * GIB)
/** A budget is tight when no more than this share of it is left. */
export const SPACE_TIGHT_SHARE = 0.1

export interface BudgetQuestion {
  usage: number
  budget: number | null
  /** Whether the user has already answered. */
  asked: boolean
  /** When the user last chose "Later", and the usage at that time. */
  postponedAt?: number | undefined
  postponedAtUsage?: number | undefined
  now: number
}

export function shouldAskBudget(question: BudgetQuestion): boolean {
  const { usage, budget, asked, postponedAt, postponedAtUsage = 0, now } = question
  if (asked || budget !== null || usage < SPACE_ASK_FROM_BYTES) return false
  if (postponedAt === undefined) return true
  return now - postponedAt >= SPACE_ASK_AGAIN_MS || usage >= postponedAtUsage * SPACE_ASK_GROWTH
}

/** Returns the budgets that fit the device. The recommended one takes a quarter of the free space. */
export function budgetChoices(
  usage: number,
  free: number,
): { options: number[]; recommended: number } {
  const room = Math.max(0, free)
  const affordable = SPACE_BUDGET_OPTIONS.filter((option) => option <= usage + room)
  const fitting = affordable.filter((option) => option >= usage)
  const options = fitting.length ? fitting : [affordable.at(-1) ?? 2 * GIB]
  const distance = (option: number) => Math.abs(option - (usage + room / 4))
  const recommended = options.reduce((best, next) =>
    distance(next) < distance(best) ? next : best,
  )
  return { options, recommended }
}

/** Converts the storage limit of older installations, where zero meant no limit, into a budget. */
export function adoptLegacyLimit(maxStorageBytes: number | undefined): {
  budget: number | null
  asked: boolean
} {
  if (maxStorageBytes === undefined) return { budget: null, asked: false }
  return { budget: maxStorageBytes > 0 ? maxStorageBytes : null, asked: true }
}

export const budgetTight = (usage: number, budget: number | null): boolean =>
  budget !== null && budget > 0 && budget - usage <= budget * SPACE_TIGHT_SHARE

export const overBudget = (usage: number, budget: number | null): boolean =>
  budget !== null && usage > budget
