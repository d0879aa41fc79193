/*
 * Follows calls through the screens of two users who share the chat Tea: ringing, answering,
 * moving between chats, hanging up, and the card that stays in the chat. Where the callee is
 * looking decides which controls appear, so the tests put Boris or Anna into another chat or view
 * before a call and then use the overlay's buttons instead of the panel's. talksWith is the common
 * sign that a call stands.
 */
import { expect } from 'vitest'
import { until } from '../support/until'
import { accessibilityFaults } from './support/accessibility'
import { setUpTwoUserChat, test, type Visitor } from './support/screens'

/**
 * nth counts from zero, so this waits for a second connected participant; one alone is not a
 * conversation.
 */
const talksWith = (visitor: Visitor) =>
  visitor.page.locator('[data-testid=call-participant][data-state=connected]').nth(1).waitFor()

/** Counts the streams that the page plays aloud. */
const voices = ({ page }: Visitor) =>
  page.evaluate(
    () =>
      [...document.querySelectorAll<HTMLMediaElement>('audio, video')].filter(
        ({ srcObject, muted, paused }) => srcObject && !muted && !paused,
      ).length,
  )

test('a call is answered from another chat, follows the user around, and leaves one card', async ({
  visitor,
}) => {
  const { anna, boris, both } = await setUpTwoUserChat(visitor)
  // Takes Boris out of Tea, so that the call reaches him as an overlay over another chat.
  await boris.createChat('Work')
  // The accessibility check waits for animations to end, and the caller's picture pulses.
  await boris.page.emulateMedia({ reducedMotion: 'reduce' })

  await anna.see('chat-call').click()
  await boris.see('call-overlay-incoming').waitFor()
  expect(await boris.see('call-overlay-from').innerText()).toBe('Anna')
  // Typing goes on in the composer, so Enter answers nothing.
  await boris.see('message-input').press('Enter')
  expect(await accessibilityFaults(boris.page)).toEqual([])
  // Answering has to lead him back to Tea and put the keyboard focus on the call panel, which the
  // next lines wait for.
  await boris.see('call-overlay-accept').press('Enter')
  await boris.isIn('Tea')
  await boris.page.locator('[data-testid=call-panel]:focus').waitFor()
  await Promise.all(both.map(talksWith))
  expect(await accessibilityFaults(boris.page)).toEqual([])

  // Leaving the chat during the call brings the overlay back, now with buttons to mute and to
  // return. Muting there must reach Anna as well.
  await boris.choose('Work')
  await boris.see('call-overlay-mute').click()
  await anna.see('call-participant-muted').waitFor()
  await boris.see('call-overlay-return').click()
  await boris.isIn('Tea')
  await boris.see('call-overlay').waitFor({ state: 'detached' })

  await boris.see('call-expand').click()
  await until(async () =>
    expect(await boris.see('call-tile-name').allInnerTexts()).toEqual(['Anna', 'You']),
  )
  // One voice is Anna's. Two would mean that Boris hears himself, or hears Anna from both the
  // panel and the large view.
  await until(async () => expect(await voices(boris)).toBe(1))
  expect(await accessibilityFaults(boris.page)).toEqual([])
  // Escape closes the large view but not the call, which Anna ends afterwards.
  await boris.page.keyboard.press('Escape')
  await boris.see('call-stage').waitFor({ state: 'detached' })

  await anna.see('call-leave').click()
  for (const { see } of both) {
    await see('call-card')
      .getByText(/^Call · /)
      .waitFor()
    // Counted after the card has appeared on that side, since a count does not wait by itself.
    expect(await see('call-card').count()).toBe(1)
  }
  expect([...anna.complaints, ...boris.complaints]).toEqual([])
})

test('a missed call can be returned from its card', async ({ visitor }) => {
  const { anna, boris } = await setUpTwoUserChat(visitor)
  await anna.see('chat-call').click()
  await boris.see('call-incoming').waitFor()
  // Anna gives up before anyone answers, which makes it a missed call for Boris. His call back
  // from the card is then declined, and that must close the panel on both sides.
  await anna.see('call-leave').click()
  await boris.see('call-card').getByText('Missed call from Anna').waitFor()
  await boris.see('call-card-callback').click()
  await anna.see('call-decline').click()
  await boris.see('call-card').getByText('Call declined').waitFor()
  await anna.see('call-panel').waitFor({ state: 'detached' })
})

test('a call stops ringing when its caller closes the app', async ({ visitor }) => {
  const { anna, boris } = await setUpTwoUserChat(visitor)
  await anna.see('chat-call').click()
  await boris.see('call-incoming').waitFor()
  // Her own card shows that the call has reached the chat before her page goes away.
  await anna.see('call-card').waitFor()
  // Nobody presses a leave button here, so Boris's side has to stop ringing without one.
  await anna.page.close()
  await boris.page.getByText('Unanswered call').waitFor()
  await boris.see('call-panel').waitFor({ state: 'detached' })
})

test('a double press answers once, and no dialog stays over the call', async ({ visitor }) => {
  const { anna, boris, both } = await setUpTwoUserChat(visitor)
  await boris.see('chat-call').click()
  // The second click may land after the first has already answered, or on whatever has taken the
  // button's place. Neither may end the call or start another.
  await anna.see('call-accept').dblclick()
  await Promise.all(both.map(talksWith))
  await boris.see('call-leave').click()
  await anna.see('call-panel').waitFor({ state: 'detached' })

  // Opens the details over the chat, which is why the call is answered from the overlay this time.
  await anna.see('chat-title').click()
  await boris.see('chat-call').click()
  await anna.see('call-overlay-accept').click()
  await Promise.all(both.map(talksWith))
  // Playwright clicks only what nothing covers, so a dialog left over the call would make this
  // step time out.
  await anna.see('call-leave').click()
  await boris.see('call-panel').waitFor({ state: 'detached' })
})

test('a call can be answered over a video note, which then waits to be sent', async ({
  visitor,
}) => {
  const { anna, boris, both } = await setUpTwoUserChat(visitor)
  await boris.context.grantPermissions(['microphone', 'camera'])
  await boris.createChat('Work')
  await boris.tap(boris.see('mic-button'))
  await boris.see('mic-button').press('Enter')
  // Waits for at least 0:01, so that there is a recording to keep when the call arrives.
  await boris
    .see('video-note-timer')
    .getByText(/0:0[1-9]/)
    .waitFor()

  await anna.see('chat-call').click()
  await boris.see('call-overlay-accept').click()
  // Answering ends the recording without sending or losing it. Discarding it afterwards must leave
  // the call standing.
  await boris.see('video-note-overlay').getByText('Ready to send').waitFor()
  await boris.see('video-note-cancel-btn').click()
  await Promise.all(both.map(talksWith))
})
