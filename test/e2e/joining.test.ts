/*
 * Checks invite links through the app's screens: joining as a new user, passwords, unreadable
 * links, lost connections, and links affected by a removal or departure. Anna usually creates the
 * chat on a desktop and passes a link to guests on phones. `copyLink` takes the link from the
 * screen, while `linkBy` and `ownLinkBy` ask the engine for special kinds. The tests count a join
 * as done when the chat opens, its messages arrive or the other side shows the new number of
 * members.
 */
import { expect } from 'vitest'
import {
  DESKTOP,
  PHONE,
  setUpTwoUserChat,
  test,
  type Visitor,
  waitForTexts,
} from './support/screens'

const TITLE = 'Чай 100% + "co" & more'

/** Creates a password-protected invite link through the engine. */
const linkBy = (visitor: Visitor, password: string): Promise<string> =>
  visitor.withEngine(
    async (params) => {
      // `withEngine` adds the `chat` to the given parameters, as `ownLinkBy` shows by passing an
      // empty object and still reading it. A refusal returns its message in place of the link.
      const answer = await engine.client.command('invite.create', { ...params, confirmed: true })
      return answer.ok ? answer.value.url : answer.message
    },
    { password },
  )

/** Creates an invite link through the engine that only its author could use. */
const ownLinkBy = (visitor: Visitor): Promise<string> =>
  visitor.withEngine(async ({ chat }) => {
    // Makes the author the one person the link is for, so that anybody else must be turned away.
    const personalFor = (await engine.db.avatars.toCollection().first())!.did!
    const params = { chat, personalFor, confirmed: true }
    const answer = await engine.client.command('invite.create', params)
    return answer.ok ? answer.value.url : answer.message
  }, {})

/** Navigates to a link without reloading the page, like an in-app link. */
const follow = ({ page }: Visitor, link: string) =>
  page.evaluate(
    (url) => {
      // `pushState` itself fires no `popstate` event, so one is sent by hand to tell the page that
      // its address has changed.
      history.pushState({}, '', url)
      dispatchEvent(new PopStateEvent('popstate', { state: {} }))
    },
    link.replace('/invite/', '/join/'),
  )

test('an invite link takes a new user without any configuration into the chat', async ({
  visitor,
}) => {
  const anna = await visitor('Anna', DESKTOP)
  const boris = await visitor('Boris', PHONE)
  // Serves an empty configuration, so that all Boris needs has to come from the link. It is set
  // before his first navigation.
  await boris.context.route('/config.js', (route) => route.fulfill({ body: '' }))
  await anna.page.goto('/')
  await anna.createIdentity()
  await anna.createChat(TITLE)
  const link = await anna.copyLink()

  await boris.openInvite(link)
  await boris.see('invite-chat-title').getByText(`Join ${TITLE}`, { exact: true }).waitFor()
  await boris.see('avatar-name-input').fill('Boris')
  // A double click must still lead to a single join, which the member count of 2 confirms below.
  await boris.see('join-chat-button').dblclick()
  await boris.isIn(TITLE)
  // The details of the invite must be gone from the address, leaving just the id of the chat.
  expect([...new URL(boris.page.url()).searchParams.keys()]).toEqual(['chatId'])
  await anna.see('chat-subtitle').getByText('2 of 2').waitFor()

  // An existing member goes straight to the chat.
  await boris.openInvite(link)
  await boris.isIn(TITLE)
  expect(await boris.see('welcome-card').count()).toBe(0)
  expect([...anna.complaints, ...boris.complaints]).toEqual([])
})

test('asks for the password of a protected invite link', async ({ visitor }) => {
  const anna = await visitor('Anna', DESKTOP)
  const boris = await visitor('Boris', PHONE)
  await anna.page.goto('/')
  await anna.createIdentity()
  await anna.createChat('Tea')
  // This link is made before the next chat is created, since `linkBy` does not name the chat it is
  // for.
  const tea = await linkBy(anna, 'lemon')
  await anna.createChat('Coffee')
  const coffee = await linkBy(anna, 'sugar')

  await boris.openInvite(tea)
  await boris.createIdentity()
  const field = boris.see('invite-password-field')
  // `sugar` is wrong for Tea but right for Coffee. Typing it now gives the error that the next
  // link has to clear.
  await field.fill('sugar')
  await field.press('Enter')
  await boris.see('invite-password-error').getByText('Wrong password').waitFor()

  // The page is not reloaded, so whatever it remembers of the first link is still there. The
  // error, the typed password and the name Tea must all disappear.
  await follow(boris, coffee)
  await boris.see('invite-password-error').waitFor({ state: 'detached' })
  expect(await field.inputValue()).toBe('')
  expect(await boris.see('welcome-card').innerText()).not.toContain('Tea')
  await field.fill('sugar')
  await field.press('Enter')
  await boris.see('join-chat-button').click()
  await boris.isIn('Coffee')
  await boris.see('chat-subtitle').getByText('2 of 2').waitFor()

  // An existing member goes straight to the chat, once the password has told which one it is.
  await boris.openInvite(coffee)
  await field.fill('sugar')
  await field.press('Enter')
  await boris.isIn('Coffee')
})

test('shows an error and a way back for a malformed or expired invite link', async ({
  visitor,
}) => {
  const boris = await visitor('Boris', PHONE)
  await boris.page.goto('/')
  await boris.createIdentity()
  await boris.see('pool-welcome').waitFor()
  const unreadable = 'This link could not be read'
  // The last row has a date in the past and must be reported as expired, whereas the others are
  // reported as unreadable.
  for (const [address, words] of [
    ['/join/dev:tea:abc?key=%7B%22id%22%3A%22dev', unreadable], // cut short
    ['/join/dev:tea:abc?name=Tea', unreadable],
    ['/join/dev:tea:abc?key=%E0%A4%A&name=%E0', unreadable], // a malformed escape
    [`/join/${'x'.repeat(300)}?key=x`, unreadable],
    ['/join/dev:tea:abc', unreadable],
    ['/join/dev:tea:abc?code=x&key=none&exp=2020-01-01T00:00:00.000Z', 'has expired'],
  ] as const) {
    await boris.page.goto(address)
    await boris.see('invite-error').getByText(words).waitFor()
    await boris.see('invite-error').getByRole('button').click()
    // Each round has to end on the start screen, so that the error of one link cannot satisfy the
    // check for the next.
    await boris.see('pool-welcome').waitFor()
  }
})

test('a new user who loses the connection while typing a name gets into the chat once it is back', async ({
  visitor,
}) => {
  const [anna, boris] = await Promise.all([visitor('Anna', DESKTOP), visitor('Boris', PHONE)])
  await anna.page.goto('/')
  await anna.createIdentity()
  await anna.createChat('Tea')
  const link = await anna.copyLink()
  // Said before Boris joins. Seeing it at the end proves that he has received the history and not
  // just an empty chat.
  await anna.say('Milk?')

  // Otherwise the page might reload after the outage, which would hide a failed join.
  const canWarn = boris.page.waitForResponse(/assets\/toast-overlay-/)
  await boris.openInvite(link)
  await boris.see('invite-details').waitFor()
  // `finished` waits for the whole body. The response alone may arrive while the file is still
  // loading, and going offline would cut it off.
  await (await canWarn).finished()
  await boris.context.setOffline(true)
  const isMissing = boris.page.waitForEvent('requestfailed', (request) =>
    /assets\/services-/.test(request.url()),
  )
  await boris.createIdentity()
  // Makes sure that the page has really tried to load the services and failed, so that the test
  // covers a join begun without them.
  await isMissing
  // Joining must wait for the connection, and not fail meanwhile.
  await boris.page.waitForTimeout(3000)
  await boris.context.setOffline(false)
  await boris.message('Milk?').waitFor()
})

test('completes an interrupted join at the next start', async ({ visitor, relay }) => {
  const anna = await visitor('Anna', DESKTOP)
  const boris = await visitor('Boris', PHONE)
  await anna.page.goto('/')
  await anna.createIdentity()
  await anna.createChat('Tea')
  const link = await anna.copyLink()
  await boris.openInvite(link)
  await boris.see('invite-details').waitFor()
  // Stalled once the invite is on the screen, so the join can begin but gets no answer.
  relay.set({ stalled: true })
  // This line in the console shows that the join has begun. Waiting starts before the click, or
  // the line could be missed.
  const opening = boris.page.waitForEvent('console', (line) => /Открытие/.test(line.text()))
  await boris.createIdentity()
  await opening
  // The relay answers again before the page is loaded anew. The chat must then be joined without
  // opening the link a second time.
  relay.set({ stalled: false })
  await boris.page.goto('/')
  await boris.page.locator('[data-testid^=chat-row-]').click()
  await anna.see('chat-subtitle').getByText('2 of 2').waitFor()
})

test('lets in a guest whose link is from before a removal, but not by the link of who was removed', async ({
  visitor,
}) => {
  const { anna, boris } = await setUpTwoUserChat(visitor)
  // Both links are copied while Boris is still a member. Anna's is from somebody who stays,
  // Boris's from the one who is removed.
  const [outdated, worthless] = [await anna.copyLink(), await boris.copyLink()]
  await anna.see('chat-subtitle').getByText('2 of 2').click()
  await anna.page.locator('[data-testid^=participant-row-]').filter({ hasText: 'Boris' }).click()
  await anna.see('participant-remove').click()
  await anna.page.locator('[data-testid^=confirm-dialog-button-destructive]').click()
  await boris.see('left-chat-notice').waitFor()
  await boris.context.close()
  // Said after the removal, so reading it takes more than what the old links were made with.
  await anna.say('Among us')

  const [vera, gleb] = await Promise.all([visitor('Vera', PHONE), visitor('Gleb', PHONE)])
  // Gleb goes first and must be left waiting. His banner can change only when somebody answers
  // him, which happens once Vera is in.
  await gleb.openInvite(worthless)
  await gleb.createIdentity()
  await gleb.see('assembly-banner').getByText('let you in').waitFor()
  await vera.openInvite(outdated)
  await vera.createIdentity()
  await waitForTexts([vera], ['Among us'])
  // What let her in has also told him who the members are, but not their key.
  await gleb.see('assembly-banner').getByText('ask for a new link').waitFor()
  // A link made after the removal lets him in, although his first attempt is still pending.
  await gleb.openInvite(await anna.copyLink())
  await waitForTexts([gleb], ['Among us'])
})

test("tells a guest whose inviter has left to ask for a new link, and that somebody else's does not help", async ({
  visitor,
}) => {
  const { anna, boris } = await setUpTwoUserChat(visitor)
  const link = await boris.copyLink()
  await boris.see('chat-menu').click()
  await boris.see('chat-menu-leave-chat').click()
  await boris.page.locator('[data-testid^=confirm-dialog-button-destructive]').click()
  // Waits until Anna's side knows that Boris has left, so that Vera arrives in a chat without her
  // inviter.
  await anna.see('chat-subtitle').getByText('1 of 1').waitFor()

  const vera = await visitor('Vera', PHONE)
  await vera.openInvite(link)
  await vera.createIdentity()
  await vera.see('assembly-banner').getByText('ask for a new link').waitFor()
  // This link comes from a current member but is issued to Anna herself, so it must not let Vera
  // in.
  await vera.openInvite(await ownLinkBy(anna))
  await vera.see('invite-error').getByText('issued to someone else').waitFor()
})
