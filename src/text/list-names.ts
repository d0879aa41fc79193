import { translate } from '@/locales'

const ALL_NAMED = 3
const NAMED_OF_MANY = 2

/** Splits a list of more than three into the first two, which are named, and the number of the others. */
export function splitNamed<Item>(all: readonly Item[]): { named: readonly Item[]; others: number } {
  const others = all.length > ALL_NAMED ? all.length - NAMED_OF_MANY : 0
  return { named: all.slice(0, all.length - others), others }
}

/** Lists names in a sentence, such as "a.jpg, b.jpg and 78 others". */
export function listNames(names: readonly string[]): string {
  const { named, others } = splitNamed(names)
  const list = named.join(', ')
  return others ? `${list} ${translate('chat.system.and_n_others', { count: others })}` : list
}
