import { expect, test } from 'vitest'
import { DownloadLanes } from './download-lanes'

test('downloads that nobody has answered delay each other, but not what the user asks for', async () => {
  const lanes = new DownloadLanes()
  const request = (background: boolean) => ({ background, hasReceived: false })
  const unanswered = [request(true), request(true)] as const
  for (const each of unanswered) await lanes.take(each)
  const promoted = request(true)
  const whenPromoted = lanes.take(promoted)
  expect(lanes.state).toEqual({ active: 2, waiting: 1, waitingFront: 0 })

  promoted.background = false
  lanes.fill()
  const release = await whenPromoted
  unanswered[0].hasReceived = true
  const last = lanes.take(request(false))
  expect(lanes.state).toEqual({ active: 3, waiting: 1, waitingFront: 1 })
  release()
  await last
})
