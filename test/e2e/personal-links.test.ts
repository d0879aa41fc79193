/*
 * Tests links that are tied to a person: a link for writing to its owner, and an invite that only
 * one recipient can use. The links are made in one user's page and opened in another's, in part
 * before the second user has an identity, so the app has to remember the link while the identity
 * is created. Some checks read the page's stored tables or send engine commands, where the screens
 * do not show or offer enough.
 */
import { expect } from 'vitest'
import type { KnockRecord } from '@/storage/schema'
import { until } from '../support/until'
import { readTable } from './support/people'
import {
  DESKTOP,
  PHONE,
  setUpTwoUserChat,
  test,
  type Visitor,
  waitForTexts,
} from './support/screens'

async function linkToWriteTo({ page }: Visitor): Promise<string> {
  await page.goto('/?settings=account')
  await page.getByTestId(/^avatar-keys-/).click()
  await page.getByRole('button', { name: 'Share a link to me' }).click()
  // The clipboard is read only after this notice, since copying may not be finished before.
  await page.getByText('The link to you is copied').waitFor()
  return page.evaluate(() => navigator.clipboard.readText())
}

test('a "write me" link takes a stranger through a new identity into a chat with its owner', async ({
  visitor,
}) => {
  const [anna, boris] = await Promise.all([visitor('Anna', PHONE), visitor('Boris', DESKTOP)])
  await boris.page.goto('/')
  await boris.createIdentity()
  await boris.see('pool-welcome').waitFor()
  // Refuse requests from strangers. A person who has the link can send one nevertheless.
  await boris.page.goto('/profile/privacy')
  await boris.see('strangers-may-knock-toggle').click()
  const link = await linkToWriteTo(boris)
  // These clicks leave entries in the history for the two steps back at the end.
  await boris.page.goto('/')
  await boris.see('sidebar-tab-settings').click()
  await boris.see('settings-nav-network').click()
  await boris.see('network-diagnostics-link').click()
  await boris.see('network-back-button').waitFor()

  // The whole link differs only in its fragment, so the browser keeps the page.
  await anna.page.goto('/me#cut-off')
  await anna.see('error-message').waitFor()
  await anna.openInvite(link)
  await anna.see('write-me-create-profile').click()
  await anna.createIdentity()
  await anna.see('write-me-button').click()
  await anna.say('Tea?')
  await anna.say('Or coffee?')
  // The request is repeated until he answers, and each repeat is stored.
  await until(async () => {
    // Repeats must not add up to several pending requests, so exactly one is expected although
    // Anna has written two messages.
    const knocks = (await readTable(boris.page, 'knocks')) as KnockRecord[]
    expect(knocks.filter(({ status }) => status === 'pending')).toHaveLength(1)
  })
  // Without chats, a narrow window shows the chat list only to show requests.
  await boris.page.setViewportSize(PHONE.viewport!)
  await boris.page.goBack()
  await boris.page.goBack()
  await boris.page.getByRole('button', { name: 'Accept', exact: true }).click()
  await waitForTexts([anna, boris], ['Tea?', 'Or coffee?'])
  expect([...anna.complaints, ...boris.complaints]).toEqual([])
})

test('an invite takes a new user into its chat, although they had opened a "write me" link before', async ({
  visitor,
}) => {
  const [anna, boris] = await Promise.all([visitor('Anna', PHONE), visitor('Boris', DESKTOP)])
  await boris.page.goto('/')
  await boris.createIdentity()
  await boris.createChat('Tea')
  // Taken first, because linkToWriteTo leaves the chat for the settings.
  const invite = await boris.copyLink()
  await anna.openInvite(await linkToWriteTo(boris))
  await anna.see('write-me-create-profile').click()
  // The form for the name is open but not sent when the invite is opened, so the later link must
  // take the place of the earlier one.
  await anna.see('avatar-name-input').waitFor()
  await anna.openInvite(invite)
  await anna.createIdentity()
  await anna.isIn('Tea')
})

test('a personal invite lets only its recipient into an enhanced chat', async ({ visitor }) => {
  const { anna, boris } = await setUpTwoUserChat(visitor)
  // Boris's identifier comes from the storage of his own page. The invite is issued to it, and not
  // to whoever holds the link.
  const [{ did }] = (await readTable(boris.page, 'avatars')) as [{ did: string }]
  await anna.see('chat-back').click()
  await anna.see('sidebar-create-chat').click()
  await anna.see('chat-name-input').locator('input').fill('Secret')
  await anna.see('security-mode-enhanced').click()
  await anna.see('create-chat-submit').click()
  await anna.isIn('Secret')

  await anna.see('chat-invite').click()
  await anna.see('mode-by-did').click()
  await anna.see('personal-invite-did-input').fill(did)
  await anna.see('generate-invite-button').click()
  const link = await anna.see('invite-link-display').inputValue()
  await anna.see('invite-modal-close').click()
  // Sent before Boris joins, and he must still be able to read it once he is in.
  await anna.say('For you only')

  const clara = await visitor('Clara', DESKTOP)
  await clara.openInvite(link)
  await clara.see('invite-error').getByText('issued to someone else').waitFor()
  // He is connected, but has not joined yet.
  await anna.see('chat-subtitle').getByText('1 of 2').waitFor()
  await boris.openInvite(link)
  await boris.see('join-chat-button').click()
  await boris.message('For you only').waitFor()
  await anna.see('chat-subtitle').getByText('2 of 2').waitFor()
})

test('does not report success to somebody who joins a closed chat after having been removed', async ({
  visitor,
}) => {
  const { anna, boris } = await setUpTwoUserChat(visitor)
  const [{ did }] = (await readTable(boris.page, 'avatars')) as [{ did: string }]
  await anna.see('chat-back').click()
  await anna.createChat('Secret')
  const link = await anna.withEngine(
    async ({ chat, guest }) => {
      // The order matters: the chat is closed, the invite is made for Boris, and only then is he
      // removed, so his link is older than the removal.
      const { client } = engine
      await client.command('chat.access', { chat, invite: 'closed' })
      const invite = { chat, personalFor: guest, confirmed: true }
      const answer = await client.command('invite.create', invite)
      await client.command('member.remove', { chat, did: guest })
      return answer.ok ? answer.value.url : answer.message
    },
    { guest: did },
  )

  await boris.openInvite(link)
  await boris.see('join-chat-button').click()
  const success = boris.page.locator('ion-toast').getByText('Successfully joined')
  // Either outcome ends the wait, and first() allows for both at once. Only after that does a
  // count of zero mean that no success was reported, since count() does not wait.
  await success.or(boris.see('left-chat-notice')).first().waitFor()
  expect(await success.count()).toBe(0)
})
