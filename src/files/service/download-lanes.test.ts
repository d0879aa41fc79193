/*
 * Checks how urgency and received bytes decide which downloads count against the limit of two.
 */
import { expect, test } from 'vitest'
import { DownloadLanes } from './download-lanes'

test('downloads that nobody has answered delay only what is no more urgent', async () => {
  const lanes = new DownloadLanes()
  const request = (background: boolean, mayLackHolder = false) => ({
    background,
    mayLackHolder,
    hasReceived: false,
  })
  const resumed = [request(true, true), request(true, true)] as const
  const news = [request(true), request(true)]
  for (const each of [...resumed, ...news]) await lanes.take(each)
  const promoted = request(true)
  const whenPromoted = lanes.take(promoted)
  expect(lanes.state).toEqual({ active: 4, waiting: 1, waitingFront: 0 })

  // Only the foreground request has urgency 2, so none of the four unanswered background downloads
  // counts against it.
  promoted.background = false
  lanes.fill()
  const release = await whenPromoted
  // Received bytes make this one count despite its urgency of 0. With the promoted one, both lanes
  // are taken.
  resumed[0].hasReceived = true
  const last = lanes.take(request(false))
  expect(lanes.state).toEqual({ active: 5, waiting: 1, waitingFront: 1 })
  release()
  await last
})
