/*
 * Settles each run by hand through `ends`, so the test decides when a run is over and which one
 * fails.
 */
import { expect, it } from 'vitest'
import { SharedRuns } from './shared-runs'

it('shares one follow-up run among the callers that arrive during a run, even if it fails', async () => {
  const ends: ((failure?: Error) => void)[] = []
  const runs = new SharedRuns(
    (subject) =>
      new Promise<string>((resolve, reject) => {
        const number = ends.length + 1
        ends.push((failure) => (failure ? reject(failure) : resolve(`${subject}${number}`)))
      }),
  )
  const [first, second, third] = [runs.run('a'), runs.run('a'), runs.run('a')]
  const other = runs.run('b')
  // Two and not four: the later calls for `a` wait, while `b` has its own run.
  expect(ends).toHaveLength(2)

  ends[0]!(new Error('disk full'))
  ends[1]!()
  await expect(first).rejects.toThrow('disk full')
  expect(await other).toBe('b2')
  // The follow-up starts some microtasks after the failure, so its start is polled for.
  await expect.poll(() => ends.length).toBe(3)
  ends[2]!()
  expect(await Promise.all([second, third])).toEqual(['a3', 'a3'])
})
