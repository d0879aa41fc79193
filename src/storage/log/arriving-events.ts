/**
 * The messages of this page's arrivals that are not in the event log yet. Kept in memory only: the
 * next start logs what is left in the `arrivals` table.
 */
export class ArrivingEvents {
  /** The id of the arrival that holds each event, by event id. */
  readonly #arrivals = new Map<string, number>()

  add(arrival: number, eventIds: readonly string[]): void {
    for (const id of eventIds) this.#arrivals.set(id, arrival)
  }

  delete(eventIds: readonly string[]): void {
    for (const id of eventIds) this.#arrivals.delete(id)
  }

  forget(arrival: number): void {
    for (const [id, held] of this.#arrivals) if (held === arrival) this.#arrivals.delete(id)
  }

  has = (eventId: string): boolean => this.#arrivals.has(eventId)
  arrivalOf = (eventId: string): number | undefined => this.#arrivals.get(eventId)
  holds = (arrival: number): boolean => [...this.#arrivals.values()].includes(arrival)

  arrivalsOf = (eventIds: readonly string[]): number[] => [
    ...new Set(eventIds.flatMap((id) => this.arrivalOf(id) ?? [])),
  ]
}
