/*
 * Plays one long story in a single chat, from inviting a third person to removing her again from
 * another device. Its steps build on each other: the laptop is set up from the backup that
 * `lockKeys` saves and `restore` reads, and must then show what happened before. At the end the
 * frames recorded by the relay are searched for texts that were written on the way.
 */
import { expect } from 'vitest'
import { PHONE, DESKTOP, setUpTwoUserChat, test, type Visitor } from './support/screens'

/**
 * The last check looks for 'only Anna' in the relay's record, so the wording here and the pattern
 * there belong together.
 */
const PASSWORD = 'only Anna knows'

/** Sets a key password, and returns the path of the backup that is saved with it. */
async function lockKeys({ page, see, node }: Visitor): Promise<string> {
  await page.goto('/profile/security')
  // A local node has a password of its own for the keys, so only the backup gets this one.
  const [button, first] = node
    ? ['export-account-button', 'password']
    : ['coldkey-password-button', 'next']
  await see(button).click()
  for (const field of [first, 'confirm']) await see(`confirm-dialog-input-${field}`).fill(PASSWORD)
  // The wait for the download starts before Enter is pressed, as a quick download could otherwise
  // be missed.
  const [backup] = await Promise.all([page.waitForEvent('download'), page.keyboard.press('Enter')])
  return backup.path()
}

async function restore({ page, see }: Visitor, backup: string): Promise<void> {
  await page.goto('/')
  // The file chooser is awaited together with the click that opens it, for the same reason.
  const [picker] = await Promise.all([
    page.waitForEvent('filechooser'),
    see('import-account-button').click(),
  ])
  await picker.setFiles(backup)
  await see('confirm-dialog-input-password').fill(PASSWORD)
  await page.keyboard.press('Enter')
}

test('three people talk, call and share; one moves to a second device and removes another', async ({
  visitor,
  relay,
}) => {
  const { anna, boris } = await setUpTwoUserChat(visitor, 'Walk')
  const clara = await visitor('Clara', PHONE)
  await clara.openInvite(await anna.copyLink())
  await clara.createIdentity()
  await clara.isIn('Walk')

  await anna.say('The **ridge** or the lake?')
  // The asterisks are formatting and do not show, so the rows are found by the text without them.
  const question = 'The ridge or the lake?'
  await boris.openMessageMenu(question)
  await boris.see('quick-reaction-👍').click()
  await clara.useMessageMenu(question, 'pin')
  await anna.see('reaction-badge-👍').waitFor()
  await anna.see('pinned-bar').getByText(question).waitFor()

  await boris.sendFiles('test/fixtures/media/photo.jpg', 'The ridge, last year')
  for (const { see } of [anna, clara]) await see('file-picture').waitFor()

  await boris.context.grantPermissions(['microphone'])
  await boris.see('mic-button').hover()
  // The recording lasts as long as the mouse button is held down over the microphone button.
  await boris.page.mouse.down()
  // A last digit from 1 to 9 means that at least one second has been recorded before the button is
  // released.
  await boris
    .see('voice-timer')
    .getByText(/[1-9]$/)
    .waitFor()
  await boris.page.mouse.up()
  await anna.see('voice-toggle').waitFor()

  await clara.see('chat-call').click()
  for (const { see } of [anna, boris]) await see('call-accept').click()
  // Counting starts at zero, so this waits for the third participant, when all three are in the
  // call.
  await clara.see('call-participant').nth(2).waitFor()
  for (const { see } of [anna, boris]) await see('call-leave').click()
  // The last one's call ends by itself.
  await clara.see('call-panel').waitFor({ state: 'detached' })

  // The chats are listed before the import ends, which must not close the one that was opened.
  const laptop = await visitor('Laptop', DESKTOP)
  // The inner call finishes first: Anna's backup is saved completely before the laptop opens its
  // page.
  await restore(laptop, await lockKeys(anna))
  await laptop.choose('Walk')
  await laptop.message(question).getByTestId('reaction-badge-👍').waitFor()

  // Clara is cut off for two seconds while the laptop sends, so the message has to reach her after
  // she reconnects.
  relay.client('Clara').cut({ abrupt: true, outMs: 2000 })
  await laptop.say('The ridge, then')
  await clara.message('The ridge, then').waitFor()
  await laptop.see('chat-subtitle').click()
  await laptop.page.locator('[data-testid^=participant-row-]', { hasText: 'Clara' }).click()
  await laptop.see('participant-remove').click()
  await laptop.page.locator('[data-testid^=confirm-dialog-button-destructive]').click()
  await clara.see('left-chat-notice').waitFor()

  for (const { complaints } of [anna, boris, clara, laptop]) expect(complaints).toEqual([])
  // The first check proves that frames were recorded at all. On an empty record the second one
  // would pass without meaning anything.
  const record = relay.frames.map(({ text }) => text).join('\n')
  expect(record).toContain('"v":3')
  // These have blanks, which encrypted text never has.
  expect(record).not.toMatch(/the lake|last year|The ridge|only Anna/)
})
