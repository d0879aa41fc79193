/*
 * Covers the ways out of a chat and back into it: leaving, being removed, deleting, blocking,
 * returning by a button and returning by an invite. The helpers click through the menu and the
 * dialog that follows, and do not wait for the effect, so each test waits for what the other
 * person or tab should then see. The address of a chat is saved before leaving, because it is the
 * way to open the chat again afterwards.
 */
import { expect } from 'vitest'
import { sleep } from '@/base/sleep'
import { RECEIPT_FLUSH_MS } from '@/stores/chat/timeline/receipt-queue'
import { DESKTOP, setUpTwoUserChat, test, type Visitor, waitForTexts } from './support/screens'

async function chooseInMenu(person: Visitor, entry: string): Promise<void> {
  await person.see('chat-menu').click()
  await person.see(`chat-menu-${entry}`).click()
}

/**
 * Matches the start of the test id, so whatever follows the role does not matter. Leaving,
 * removing, deleting and blocking use the destructive button, and renaming the plain one.
 */
const confirm = ({ page }: Visitor, role: 'confirm' | 'destructive') =>
  page.locator(`[data-testid^=confirm-dialog-button-${role}]`).click()

/**
 * Needs the chat open on Anna's side. It returns once the dialog is confirmed, so callers wait for
 * the notice or the member count themselves.
 */
async function removeBoris(anna: Visitor): Promise<void> {
  await anna.see('chat-subtitle').click()
  await anna.page.locator('[data-testid^=participant-row-]').filter({ hasText: 'Boris' }).click()
  await anna.see('participant-remove').click()
  await confirm(anna, 'destructive')
}

test('a member sees a rename, leaves, comes back, is removed and deletes the chat', async ({
  visitor,
}) => {
  const { anna, boris, both } = await setUpTwoUserChat(visitor)
  const address = boris.page.url()
  await chooseInMenu(anna, 'view-info')
  await anna.see('chat-info-rename').click()
  await anna.see('confirm-dialog-inputs').locator('input').fill('Coffee')
  await confirm(anna, 'confirm')
  await boris.isIn('Coffee')
  await anna.see('chat-info-modal-close').click()

  await chooseInMenu(boris, 'leave-chat')
  await confirm(boris, 'destructive')
  await boris.page.waitForURL('/')
  await anna.see('chat-subtitle').getByText('1 of 1').waitFor()
  // Said while Boris is out of the chat. He must still see it on opening the old address, before
  // he chooses to return.
  await anna.say('Missed')
  await boris.page.goto(address)
  await boris.message('Missed').waitFor()
  // Nobody accepts the receipt that goes out now.
  await sleep(2 * RECEIPT_FLUSH_MS)
  await boris.see('left-chat-return').click()
  await waitForTexts(both, ['Missed'])
  // The first receipt for this message found no taker, so the mark can only appear if reading is
  // reported again after the return.
  await anna.message('Missed').getByTestId('read-receipt').waitFor()
  await anna.see('chat-subtitle').getByText('2 of 2').waitFor()

  await removeBoris(anna)
  await boris.see('left-chat-notice').getByText('You were removed from this chat').waitFor()
  // A removed member can still look at the chat but has no field to write in.
  expect(await boris.see('message-input').count()).toBe(0)

  await boris.see('left-chat-purge').click()
  await confirm(boris, 'destructive')
  await boris.page.getByText('Chat deleted for good').waitFor()
  await boris.page.locator('[data-testid^=chat-row-]').waitFor({ state: 'detached' })
})

test('an invite brings somebody back who was removed while the app was closed', async ({
  visitor,
}) => {
  const { anna, boris, both } = await setUpTwoUserChat(visitor)
  // Unloads the app, so Boris cannot notice the removal when it happens and must find out later.
  await boris.page.goto('about:blank')
  await removeBoris(anna)
  await anna.see('chat-subtitle').getByText('1 of 1').waitFor()
  await anna.page.keyboard.press('Escape')
  await boris.openInvite(await anna.copyLink())
  await anna.see('chat-subtitle').getByText('2 of 2').waitFor()
  await boris.say('Back')
  await waitForTexts(both, ['Back'])
})

test('a blocked chat is listed in the settings, where it can be unblocked', async ({ visitor }) => {
  const anna = await visitor('Anna', DESKTOP)
  await anna.page.goto('/')
  await anna.createIdentity()
  await anna.createChat('Tea')
  const address = anna.page.url()
  const otherTab = await anna.context.newPage()
  // The chat's address already carries a query, hence the `&`. After leaving, only the settings
  // part of it may remain.
  await otherTab.goto(`${address}&settings=look`)
  await otherTab.getByTestId('chat-display-card').waitFor()
  await chooseInMenu(anna, 'leave-chat')
  await confirm(anna, 'destructive')
  await anna.page.waitForURL('/')
  // The other tab leaves the chat too, but not the settings that cover it.
  await otherTab.waitForURL('/?settings=look')
  await otherTab.close()
  await anna.page.goto(address)
  await anna.see('left-chat-block').click()
  await confirm(anna, 'destructive')
  await anna.page.getByText('Chat blocked').waitFor()

  await anna.page.goto('/profile/privacy')
  await anna.page.getByText('Blocked chats: 1').waitFor()
  await anna.page.locator('[data-testid^=unblock-]').click()
  await anna.see('blocked-empty').waitFor()
  expect(anna.complaints).toEqual([])
})
