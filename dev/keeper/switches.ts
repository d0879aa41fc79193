/** How the lobby and its keepers misbehave. */
export interface KeeperSwitches {
  /** The lobby ignores all requests. */
  silent: boolean
  /** How long a keeper waits before it introduces itself, in milliseconds. */
  slowMs: number
  /** Once a request has been served, another keeper introduces itself without being asked. */
  unasked: boolean
  /** Whom the lobby's assignment names and when it was signed. */
  assignment: 'valid' | 'wrong' | 'old'
  /** A third member has a seat in the management chat. */
  crowded: boolean
  /** The keeper takes the grant, but never joins the storage chat. */
  neverJoins: boolean
}

export const WELL_BEHAVED: Readonly<KeeperSwitches> = {
  silent: false,
  slowMs: 0,
  unasked: false,
  assignment: 'valid',
  crowded: false,
  neverJoins: false,
}

/** The faults that can be named on the command line. */
const FAULTS: Record<string, Partial<KeeperSwitches>> = {
  silent: { silent: true },
  slow: { slowMs: 30_000 },
  unasked: { unasked: true },
  'wrong-assignment': { assignment: 'wrong' },
  'old-assignment': { assignment: 'old' },
  crowded: { crowded: true },
  'never-joins': { neverJoins: true },
}

export function switchesFor(faults: readonly string[]): Partial<KeeperSwitches> {
  const unknown = faults.find((fault) => !Object.hasOwn(FAULTS, fault))
  if (unknown !== undefined)
    throw new Error(`Unknown fault "${unknown}". Known: ${Object.keys(FAULTS).join(', ')}`)
  return Object.assign({}, ...faults.map((fault) => FAULTS[fault])) as Partial<KeeperSwitches>
}
