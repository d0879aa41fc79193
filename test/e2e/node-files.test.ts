/*
 * Browser tests of sending and playing files while Anna's account lies behind a local node that
 * stops, restarts, locks or refuses uploads. The tests steer the node directly from the test
 * process: they replace how it answers requests for file bytes or the start of an upload, then
 * watch both users' pages. A replacement stays until it is restored or overwritten, so the order
 * of steps within a test matters. Importing another test file at the top runs its tests against a
 * node too.
 */
import { readFileSync } from 'node:fs'
import { expect, vi } from 'vitest'
import { Refused } from '@dev/node/frame'
import { until } from '../support/until'
import { LOCK_PASSWORD } from './support/behind-node'
import { PHONE, setUpTwoUserChat, test } from './support/screens'

// Anna's account lies in a local node, also in the tests of the imported file.
vi.stubEnv('LOCAL_NODE', 'yes')
// A static import would be hoisted above stubEnv, so the imported file would be evaluated before
// the variable is set.
await import('./sending-files.test')

const fixture = (name: string) => `${process.cwd()}/test/fixtures/media/${name}`

/** Makes the page's shell name the paths of picked files. */
function namePaths(folder: string): void {
  // Playwright runs this function in the page from its source text, so it can use only its
  // argument and the page's globals.
  Object.assign(globalThis, { kivFiles: { pathFor: ({ name }: File) => `${folder}/${name}` } })
}

test('plays a film from the address of the node, even after a restart, and sends a song by its path', async ({
  visitor,
}) => {
  const { anna, boris } = await setUpTwoUserChat(visitor)
  const { node } = anna.node!
  const bytes = readFileSync(fixture('film.mp4'))
  // Until the node restarts, only the first 20 seconds of the film arrive.
  const answer = vi.spyOn(node.bytes, 'answer').mockImplementation(async (_, response) => {
    // Both ends of a content range are inclusive: 100 bytes are announced as 0-99/100. The headers
    // promise the whole film, but only 33,000 bytes follow and the response is not ended, so the
    // player keeps waiting instead of seeing a finished file.
    const range = `bytes 0-${bytes.length - 1}/${bytes.length}`
    response.setHeader('access-control-allow-origin', '*')
    response.writeHead(206, { 'content-length': bytes.length, 'content-range': range })
    response.write(bytes.subarray(0, 33_000))
  })
  await boris.sendFiles(fixture('film.mp4'), 'Look')
  await anna.message('Look').getByTestId('file-press').click()
  const film = anna.page.locator('video')
  const timeOf = () => film.evaluate((video: HTMLVideoElement) => video.currentTime)
  await until(async () => expect(await timeOf()).toBeGreaterThan(0))
  const address = node.endpoint().url!.replace('ws:', 'http:')
  expect(await film.getAttribute('src')).toContain(address)
  answer.mockRestore()
  await node.restart()
  // Second 20 lies beyond the part that has arrived, so the page must fetch it from the restarted
  // node. The check for more than 21 proves that the film plays on, since the seek alone gives 20.
  await film.evaluate((video: HTMLVideoElement) => void (video.currentTime = 20))
  await until(async () => expect(await timeOf()).toBeGreaterThan(21))

  await anna.page.addInitScript(namePaths, fixture(''))
  await anna.page.reload()
  await anna.sendFiles(fixture('song.flac'), 'Listen')
  await boris.message('Listen').getByTestId('file-state').getByText('Downloaded').waitFor()
  const sent = node.received.findLast((frame) => frame.do === 'file.send')
  expect(sent).toMatchObject({ attachments: [{ path: expect.stringMatching(/song\.flac$/) }] })
})

test('goes on with an upload after the node has restarted, or was locked', async ({ visitor }) => {
  const { anna, boris } = await setUpTwoUserChat(visitor)
  const { node } = anna.node!
  // Bound before spying, because spyOn replaces the method. Both mocks below pass requests on to
  // this original.
  const answer = node.bytes.answer.bind(node.bytes)
  let first: Promise<void> | undefined
  let isRestarted = false
  vi.spyOn(node.bytes, 'answer').mockImplementation(async (request, response) => {
    if (request.method !== 'POST' || isRestarted) return answer(request, response)
    if (!first) return (first = answer(request, response))
    // Set before the waiting starts, so that an upload repeated after the restart is let through
    // and does not restart the node again.
    isRestarted = true
    await anna.see('activity-indicator').getByText('0/2 — photo.jpg').waitFor()
    // The node loses the first file, which has arrived, and the one that is on its way.
    await first
    await node.restart()
  })
  await anna.sendFiles([fixture('photo.jpg'), fixture('song.flac')], 'The garden')
  await boris.message('The garden').waitFor()
  expect(await boris.texts()).toEqual(['The garden'])
  // Without a second POST the node would not have restarted, and the message alone would not
  // reveal that.
  expect(isRestarted).toBe(true)

  // A node locks itself while the user only waits for the upload.
  vi.spyOn(node.bytes, 'answer').mockImplementation(async (request, response) => {
    if (request.method === 'POST') node.lock()
    return answer(request, response)
  })
  await anna.sendFiles(fixture('photo.jpg'), 'The house')
  await anna.see('node-gate-password').fill(LOCK_PASSWORD)
  await anna.see('node-gate-submit').click()
  await boris.message('The house').waitFor()
})

test('says after a reload that a file never reached the node', async ({ visitor }) => {
  const { anna, boris } = await setUpTwoUserChat(visitor)
  const { node } = anna.node!
  const loss = anna.page.locator('ion-toast').getByText('Failed to send: photo.jpg')
  await node.stop()
  await anna.sendFiles(fixture('photo.jpg'))
  await anna.see('file-preview-send').waitFor({ state: 'hidden' })
  await anna.page.reload()
  await loss.waitFor()

  await node.restart()
  await anna.sendFiles(fixture('photo.jpg'), 'The garden')
  await boris.message('The garden').waitFor()
  await anna.page.reload()
  // The count below does not wait, so the message must first show that the reloaded page has drawn
  // the chat.
  await anna.message('The garden').waitFor()
  expect(await loss.count()).toBe(0)
})

test('counts the used space again once the node is back', async ({ visitor }) => {
  const anna = await visitor('Anna', PHONE)
  await anna.page.goto('/')
  await anna.createIdentity()
  await anna.see('pool-welcome-create').waitFor()
  await anna.page.goto('/?settings=network')
  await anna.see('settings-previous').waitFor()
  await anna.node!.node.stop()
  await anna.see('settings-previous').click()
  await anna.see('space-unknown').waitFor()
  await anna.node!.node.restart()
  await anna.see('space-unknown').waitFor({ state: 'hidden' })
})

test('says that a file was not sent if the node does not take it', async ({ visitor }) => {
  const { anna, boris } = await setUpTwoUserChat(visitor)
  const { node } = anna.node!
  const takeUpload = node.bytes.begin.bind(node.bytes)
  const refusals = [
    () => {
      throw new Refused('internal', 'no ticket')
    },
    (params: object) => {
      // The start succeeds here, but its ticket has expired before the page can use it, so the
      // upload fails one step later than with the refusal above.
      const ticket = takeUpload({ ...params })
      node.bytes.expireTickets()
      return ticket
    },
  ]
  for (const refuse of refusals) {
    node.content.setAnswer('upload.begin', refuse)
    await anna.sendFiles(fixture('photo.jpg'), 'The garden')
    await until(async () => expect(await anna.see('message-input').inputValue()).toBe('The garden'))
    // Text left over from this round could satisfy the check of the next one at once.
    await anna.see('message-input').fill('')
  }
  node.content.setAnswer('upload.begin', takeUpload)
  await anna.sendFiles(fixture('photo.jpg'), 'The house')
  await boris.message('The house').waitFor()
  expect(await boris.texts()).toEqual(['The house'])
  await anna.see('file-picture').waitFor()
})
