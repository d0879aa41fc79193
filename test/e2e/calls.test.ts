/*
 * Lets two browsers call each other and checks what is really heard. Each caller gets a tone of a
 * different frequency for a voice, so untilHears on one page can look for the other person's tone,
 * and untilAllOff checks after hanging up that nothing keeps running. The tests build on
 * setUpCallers, which ends with both people in one chat, and then mute, erase the device, cut the
 * network or change tabs.
 */
import { expect } from 'vitest'
import { startTurnServer } from '@dev/turn/turn'
import { until } from '../support/until'
import {
  blockDirectPaths,
  openCaller,
  openTracks,
  untilAllOff,
  untilHears,
} from './support/callers'
import { DESKTOP, PHONE, test, type Visitor } from './support/screens'

/** The frequencies of their voices. */
const [ANNA, BORIS] = [440, 660]

/**
 * Taken from openCaller, so that the visitor fixture can be passed on without naming its type
 * again.
 */
type OpenBrowser = Parameters<typeof openCaller>[0]

/** Sets up Anna on a phone and Boris on a desktop, in one chat. */
async function setUpCallers(open: OpenBrowser) {
  const anna = await openCaller(open, 'Anna', PHONE, ANNA)
  await anna.page.goto('/')
  await anna.createIdentity()
  await anna.createChat('Tea')
  const boris = await openCaller(open, 'Boris', DESKTOP, BORIS)
  await boris.openInvite(await anna.copyLink())
  await boris.createIdentity()
  await boris.isIn('Tea')
  // Anna must see both members before a test goes on, so that a call made right away has someone
  // to reach.
  await anna.see('chat-subtitle').getByText('2 of 2').waitFor()
  return { anna, boris }
}

/**
 * Expects the chat to be open on both sides; elsewhere the call would have to be answered from the
 * overlay.
 */
async function call(from: Visitor, to: Visitor): Promise<void> {
  await from.see('chat-call').click()
  await to.see('call-accept').click()
}

test('two people hear each other until one hangs up, and then nothing stays on', async ({
  visitor,
}) => {
  const { anna, boris } = await setUpCallers(visitor)
  await call(anna, boris)
  await Promise.all([untilHears(anna.page, BORIS), untilHears(boris.page, ANNA)])
  await anna.see('call-mute').click()
  await boris.see('call-participant-muted').waitFor()
  // No frequency is given, since nothing should be heard while Anna is muted.
  await untilHears(boris.page)
  await anna.see('call-mute').click()
  await untilHears(boris.page, ANNA)
  await boris.see('call-leave').click()
  await untilAllOff(anna.page, boris.page)
})

test('files that were not sent when a call came wait until their chat is shown after it', async ({
  visitor,
}) => {
  const { anna, boris } = await setUpCallers(visitor)
  await anna.see('file-input').setInputFiles('test/fixtures/media/photo.jpg')
  await anna.see('file-preview-message').fill('The garden')
  // The call arrives while the photo and its caption are still in the preview. Anna answers,
  // leaves the chat, and returns when the call is over; the caption must have survived all of it.
  await boris.see('chat-call').click()
  await anna.see('call-overlay-accept').click()
  await anna.see('call-leave').waitFor()
  await anna.see('chat-back').click()
  await boris.see('call-leave').click()
  await anna.see('call-overlay').waitFor({ state: 'detached' })
  await anna.choose('Tea')
  expect(await anna.see('file-preview-message').inputValue()).toBe('The garden')
})

test('erasing the device hangs up', async ({ visitor }) => {
  const { anna, boris } = await setUpCallers(visitor)
  await call(anna, boris)
  await Promise.all([untilHears(anna.page, BORIS), untilHears(boris.page, ANNA)])
  for (const step of ['sidebar-tab-settings', 'settings-nav-service', 'reset-app-button'])
    await boris.see(step).click()
  await boris.page.getByRole('button', { name: 'Delete Everything' }).click()
  // The field for a name shows that the app has started over without an account.
  await boris.see('avatar-name-input').waitFor()
  // Anna did nothing, so her card and her released devices show that the erased side ended the
  // call for her too.
  await anna
    .see('call-card')
    .getByText(/^Call · /)
    .waitFor()
  await untilAllOff(anna.page)
})

test('a call survives the relay, and comes back after all paths were cut', async ({
  relay,
  visitor,
}) => {
  let turn = await startTurnServer()
  // Has to be set before the callers open their pages, so that they learn of this server.
  relay.set({ iceServers: [turn.iceServer] })
  const { anna, boris } = await setUpCallers(visitor)
  // With direct paths blocked, sound can pass only through the TURN server. Stopping that server
  // later therefore cuts the call's last path.
  for (const { page } of [anna, boris]) await blockDirectPaths(page)
  await call(anna, boris)
  await Promise.all([untilHears(anna.page, BORIS), untilHears(boris.page, ANNA)])
  await anna.see('call-mute').click()
  await boris.see('call-participant-muted').waitFor()

  await relay.stop()
  // Leaves time for a call that depends on the relay to fall silent. Checking at once could still
  // catch sound from before the stop.
  await anna.page.waitForTimeout(5000)
  await untilHears(anna.page, BORIS)

  await turn.stop()
  await boris.see('call-panel').getByText('Reconnecting…').first().waitFor()
  // The same port keeps the address that the callers were given valid.
  turn = await startTurnServer({ port: turn.port })
  await relay.start()
  await untilHears(anna.page, BORIS)
  // Anna muted herself before the cut, and her state must still be shown after the connection is
  // back.
  await boris.see('call-participant-muted').waitFor()
  await boris.see('call-leave').click()
  await untilAllOff(anna.page, boris.page)
  // This server is started by the test itself and not by a fixture, so the test has to stop it.
  await turn.stop()
})

test('a call rings in all tabs, and moves to another one', async ({ visitor }) => {
  const { anna, boris } = await setUpCallers(visitor)
  // A page in the same context shares Boris's account, so the call has to ring in both of his
  // tabs.
  const tab = await boris.context.newPage()
  await tab.goto(boris.page.url())
  await tab.getByTestId('chat-call').waitFor()
  const callersTab = await anna.context.newPage()
  await callersTab.goto(anna.page.url())
  await callersTab.getByTestId('chat-call').waitFor()
  await anna.see('chat-call').click()
  await tab.getByTestId('call-accept').waitFor()
  await callersTab.getByTestId('call-elsewhere').getByText('You called').waitFor()
  // Closing a tab that merely shows the call must not end it for Anna's other tab.
  await callersTab.close()
  await boris.see('call-accept').click()
  await untilHears(anna.page, BORIS)

  await tab.getByTestId('call-continue-here').click()
  await Promise.all([untilHears(anna.page, BORIS), untilHears(tab, ANNA)])
  // The call has moved: the first tab has given up its microphone track and the second holds one.
  // Two open tracks would mean that both tabs still take part.
  expect([await openTracks(boris.page), await openTracks(tab)]).toEqual([0, 1])
  await boris.see('call-elsewhere').getByText('Answered there').waitFor()

  // The reloaded tab has lost its part in the call but is offered it again, as Anna is still
  // there.
  await tab.reload()
  await tab.getByTestId('call-accept').click()
  await Promise.all([untilHears(anna.page, BORIS), untilHears(tab, ANNA)])
  await anna.see('call-leave').click()
  await untilAllOff(anna.page, boris.page, tab)
  // Answering, moving and answering again still count as one call, so one card remains.
  await until(async () => expect(await anna.see('call-card').count()).toBe(1))
})
