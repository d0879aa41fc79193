import { BaseSequencer } from 'vitest/node'

/**
 * Files that take long because they wait for the app's own timers. If they started late, they would
 * run on when all others have ended.
 */
const WAITING = ['e2e/history', 'e2e/joining', 'e2e/reading', 'e2e/silent-relay', 'e2e/calls']

/** Starts the files that wait the longest before all others. */
export class WaitingFirst extends BaseSequencer {
  /** @param {import('vitest/node').TestSpecification[]} files */
  async sort(files) {
    const sorted = await super.sort(files)
    const isWaiting = ({ moduleId }) => WAITING.some((name) => moduleId.includes(`/${name}.`))
    return [...sorted.filter(isWaiting), ...sorted.filter((file) => !isWaiting(file))]
  }
}
