/*
 * Takes three messages through reacting, pinning, selecting and forwarding in a single test, with
 * most effects checked on the other person's page. The steps build on each other: the messages
 * Boris selects with the mouse are the ones he then drags to another chat.
 */
import { expect } from 'vitest'
import { until } from '../support/until'
import { accessibilityFaults } from './support/accessibility'
import { setUpTwoUserChat, test, waitForTexts } from './support/screens'

test('reacts to, pins, sweeps over and forwards messages', async ({ visitor }) => {
  const { anna, boris, both } = await setUpTwoUserChat(visitor)
  const texts = ['One', 'Two', 'Three']
  for (const text of texts) await anna.say(text)
  await waitForTexts(both, texts)

  await anna.openMessageMenu('One')
  expect(await accessibilityFaults(anna.page)).toEqual([])
  await anna.see('quick-reaction-👍').click()
  expect(await anna.see('reaction-badge-👍').getAttribute('aria-pressed')).toBe('true')
  await boris.see('reaction-badge-👍').click()
  await until(async () =>
    expect(await anna.see('reaction-badge-👍').getAttribute('title')).toBe('Anna, Boris'),
  )

  await boris.useMessageMenu('Two', 'pin')
  await anna.see('pinned-bar').getByText('Two').waitFor()

  await boris.createChat('Notes')
  await boris.choose('Tea')
  await boris.message('Three').hover()
  await boris.page.mouse.down()
  // Sweeping from "Three" up to "One" also takes in "Two" between them, hence a count of 3.
  await boris.message('One').hover()
  await boris.page.mouse.up()
  await boris.see('selection-count').getByText('Selected: 3').waitFor()
  expect(await accessibilityFaults(boris.page)).toEqual([])

  const notes = boris.page.locator('[data-testid^=chat-row-]').filter({ hasText: 'Notes' })
  // Only "Two" is dragged, but it belongs to the selection, so all three go along.
  await boris.message('Two').dragTo(notes)
  await boris.page.getByText('Forwarded to Notes: 3').waitFor()
  await boris.choose('Notes')
  // The messages were selected from the bottom up but must arrive in their old order.
  await waitForTexts([boris], texts)
  expect(await boris.see('forward-origin').first().innerText()).toBe('Anna wrote in Tea')
  for (const { complaints } of both) expect(complaints).toEqual([])
})
