import { normalizeText } from './terms'

/**
 * Returns a function that tells whether any of its texts contains the query, as the search of messages would:
 * case and the accents of Latin letters make no difference. An empty query is in every text.
 */
export function textFilter(query: string): (...texts: (string | undefined)[]) => boolean {
  // A phone's keyboard puts a space after a suggested word.
  const wanted = normalizeText(query.trim())
  return (...texts) => texts.some((text = '') => normalizeText(text).includes(wanted))
}
