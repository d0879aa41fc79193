/*
 * Runs tests with Anna's account in a local node, which they stop and restart to see what becomes
 * of messages, drafts and the scroll position. The variable is set before any test runs and is not
 * reset here, so it holds for the imported search tests as well as for those below. Boris is the
 * ordinary other side, whose page shows what really got through.
 */
import { expect, vi } from 'vitest'
import { until } from '../support/until'
import {
  DESKTOP,
  rowsInView,
  setUpTwoUserChat,
  test,
  type Visitor,
  waitForTexts,
} from './support/screens'

// Anna's account lies in a local node. So do the tests of the imported files run again here; with
// the variable set by hand, any others do.
vi.stubEnv('LOCAL_NODE', 'yes')
// A static import would run before the variable is set, so this one is dynamic and awaited.
// Loading the file registers its tests here a second time.
await import('./search.test')

/** A busy relay can deliver a signal so late that it no longer counts, so one letter is not enough. */
const typeUntilSeen = (writer: Visitor, reader: Visitor) =>
  until(async () => {
    // Each try types one more letter and looks for the sign at once, so letters pile up in the
    // field. Callers that go on to use the field have to empty it.
    await writer.see('message-input').press('a')
    const sign = reader.see('activity-indicator').getByText(writer.name)
    expect(await sign.isVisible()).toBe(true)
  })

test('a text sent while the node is away arrives once, and the timeline keeps its place', async ({
  visitor,
}) => {
  const { anna, boris } = await setUpTwoUserChat(visitor)
  // Sixty messages make the timeline long enough to scroll up in, so that a jump would show.
  await anna.sendNumbers(1, 60)
  await anna.message('60').waitFor()
  await anna.scroll(-700)
  const { node } = anna.node!
  // The status of a message may change meanwhile, as Boris reads.
  const places = async () => (await rowsInView(anna)).map(([text, , top]) => [text, top])
  // Each place is a text with its distance from the top. Equal lists before and after mean that
  // neither the restart nor the new message below has moved what Anna is reading.
  const before = await places()
  await node.restart()
  await boris.say('What a restart')
  // The badge must say 1: the messages loaded again after the restart do not count as new. It also
  // shows that Boris's text has arrived before the places are compared.
  await anna.see('back-to-latest').getByText('1').waitFor()
  expect(await places()).toEqual(before)

  await node.stop()
  await anna.say('Are you still there?')
  await node.restart()
  await boris.message('Are you still there?').waitFor()
  await anna.message('Are you still there?').waitFor({ state: 'attached' })

  // A node that is away for long puts sending on hold.
  await node.stop()
  await anna.see('message-input').fill('Hello?')
  await anna.see('offline-banner').waitFor({ state: 'attached' })
  await anna.see('chat-subtitle').getByText('1 of 2').waitFor()
  await anna.see('send-button').click()
  await anna.see('send-hold-notice').waitFor()
  // Reloaded while the node is still away, so the page cannot get at the account yet. The unsent
  // text has to outlive both the reload and the wait.
  await anna.page.reload()
  await anna.see('identity-pending').waitFor()
  await node.restart()
  await until(async () => expect(await anna.see('message-input').inputValue()).toBe('Hello?'))
  await anna.see('send-button').click()
  await boris.message('Hello?').waitFor()
  const texts = await boris.texts()
  // The last three texts prove order and number at once. If "Are you still there?" had arrived
  // twice in a row, "What a restart" would no longer be among them.
  expect(texts.slice(-3)).toEqual(['What a restart', 'Are you still there?', 'Hello?'])
  expect(anna.complaints).toEqual([])
})

test('leads to a message that came late, which then counts as read', async ({ visitor }) => {
  const { anna, boris } = await setUpTwoUserChat(visitor)
  // Boris writes first but is offline, so Anna's sixty messages are there before his. His text is
  // then reached by the jump button.
  await boris.context.setOffline(true)
  await boris.say('the valve leaks')
  await anna.sendNumbers(1, 60)
  await boris.context.setOffline(false)
  await anna.see('jump-to-unread').click()
  await anna.page.locator('[data-testid^=chat-unread-]').waitFor({ state: 'detached' })
})

test('starts an empty node from an invite, shows who types, and tells of messages elsewhere', async ({
  visitor,
}) => {
  const [anna, boris] = await Promise.all([visitor('Anna', DESKTOP), visitor('Boris', DESKTOP)])
  await boris.page.goto('/')
  await boris.createIdentity()
  await boris.createChat('Tea')
  await anna.openInvite(await boris.copyLink())
  await anna.createIdentity()
  await anna.isIn('Tea')

  await typeUntilSeen(anna, boris)
  await typeUntilSeen(boris, anna)
  // A node that locks itself when idle must know that this was the user.
  const typing = { do: 'activity.announce', origin: 'user' }
  // `objectContaining` lets the recorded command carry further fields; only these two are
  // compared.
  expect(anna.node!.node.received).toContainEqual(expect.objectContaining(typing))
  await anna.see('message-input').fill('')

  const chat = new URL(anna.page.url()).searchParams.get('chatId')!
  const notice = anna.see(`in-app-notice-${chat}`)
  await boris.say('Hello')
  await anna.message('Hello').waitFor()
  await anna.createChat('Work')
  // "Hello" was read in the open chat, so moving to another chat must not raise a notice for it.
  // "News" comes while "Work" is open, and does raise one.
  expect(await notice.count()).toBe(0)
  await anna.stopWriting()
  await boris.say('News')
  await notice.getByText('News').waitFor()
  await anna.choose('Tea')
  await waitForTexts([anna, boris], ['Hello', 'News'])
  await until(async () =>
    expect(await boris.message('News').getAttribute('data-status')).toBe('read'),
  )
  expect([...anna.complaints, ...boris.complaints]).toEqual([])
})

test('a call needs the microphone, and names only the others as those in it', async ({
  visitor,
}) => {
  const { anna, boris } = await setUpTwoUserChat(visitor)
  const allowMicrophone = (granted: boolean) =>
    anna.page.evaluate((isGranted) => {
      // This function runs inside the page, so the answer has to be passed in as an argument.
      // Calling the helper again replaces the whole object, and the next call attempt gets the new
      // answer.
      const plugin = () => ({ requestMicrophone: async () => ({ granted: isGranted }) })
      Object.assign(globalThis, { kivShell: { platform: 'android', plugin } })
    }, granted)
  await allowMicrophone(false)
  await anna.see('chat-call').click()
  await anna.page.locator('ion-toast').getByText('microphone not allowed').waitFor()

  await allowMicrophone(true)
  await anna.see('chat-call').click()
  await boris.see('call-accept').click()
  await anna.see('call-active').getByText('Participants: 2').waitFor()
  const named = await anna.see('call-expand').locator('bdi').innerText()
  const listed = await anna.see('call-participant').locator('bdi').allInnerTexts()
  // Sorted because the order of the participants is not part of the check. The button names just
  // Boris, while the list also has Anna as "You".
  expect([named, listed.sort()]).toEqual(['Boris', ['Boris', 'You']])
})
