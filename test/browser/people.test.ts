/*
 * Drives the participant list, the participant card and the invite tree in a real browser, with a
 * fake contract in place of the node. Before each test a small screen is mounted that holds an
 * opener button and the dialogs' host. Tests open a dialog through that button or through
 * `people`, push contract values, and read what the page then shows. Pushes may come before or
 * after the opening, since the dialogs have to follow live data. The current identity is shared
 * module state, so it is set before mounting and cleared afterwards.
 */
import '@ionic/vue/css/core.css'
import '@/styles/colours.css'
import '@/styles/base.css'
import '@/styles/buttons.css'
import { IonApp, IonicVue } from '@ionic/vue'
import { type App, createApp, defineComponent, h } from 'vue'
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { setCurrentIdentity } from '@/account/current-user'
import { chatState } from '@/chat/chat-state'
import type { ChatRow, MemberEntry, MembersValue, PeriodEntry } from '@/client/contract/types'
import { confirmDialog } from '@/shell/dialogs/dialog-queue'
import { useFocusReturn } from '@/shell/dialogs/use-focus-return'
import type { AvatarRow } from '@/storage/schema'
import PeopleHost from '@/views/people/PeopleHost.vue'
import { type PeopleDialogs, usePeopleDialogs } from '@/views/people/use-people-dialogs'
import { fakeStores } from '../support/fakes/stores'
import { until } from '../support/until'

const CHAT = 'dev:tea:x'

/**
 * Both ids derive from the name, so 'Anna' gives `did:Anna` and `avatar-Anna`, and tests can write
 * them out by hand. `more` is spread last and overrides any default.
 */
const member = (name: string, more: Partial<MemberEntry> = {}): MemberEntry => ({
  did: `did:${name}`,
  avatarId: `avatar-${name}`,
  name,
  hotPublicKey: 'key',
  joinedAt: new Date(1000),
  isCreator: false,
  ...more,
})
const ANNA = member('Anna', { isCreator: true })
const BORIS = member('Boris', { canRemove: true, inviterDid: ANNA.did })

let app: App
let people: PeopleDialogs
let contract: ReturnType<typeof fakeStores>['contract']

/**
 * Sends a complete value each time: a list left out goes out as empty, not as unchanged. `loaded`
 * is true unless the caller says otherwise.
 */
const pushMembers = (value: Partial<MembersValue>) =>
  contract.push('members', { chatId: CHAT, active: [], former: [], loaded: true, ...value })
const see = (testId: string) => page.getByTestId(testId)
const texts = (selector: string) =>
  [...document.querySelectorAll(selector)].map(({ textContent }) => textContent.trim())

beforeEach(async () => {
  await page.viewport(1280, 800)
  const stores = fakeStores()
  contract = stores.contract
  setCurrentIdentity({ id: ANNA.avatarId, did: ANNA.did, name: 'Anna' } as AvatarRow)
  contract.push('chats', [{ id: CHAT, title: 'Tea', type: 'group' } as ChatRow])
  // The composables have to run in a component's setup, so this screen calls them and hands
  // `people` out to the tests. The opener is a real button because the focus tests need an element
  // that can take the focus back.
  const Screen = defineComponent(() => {
    useFocusReturn()
    people = usePeopleDialogs()
    const opener = { 'data-testid': 'opener', onClick: () => people.openParticipants(CHAT) }
    return () => h(IonApp, () => [h('button', opener, 'Open'), h(PeopleHost, { people })])
  })
  app = createApp(Screen).use(stores.pinia).use(IonicVue, { mode: 'ios' })
  app.mount(document.body.appendChild(document.createElement('main')))
})

afterEach(() => {
  app.unmount()
  document.body.replaceChildren()
  setCurrentIdentity(null)
  vi.restoreAllMocks()
})

it('lists members by presence once they have loaded, with the key notice and a search', async () => {
  // Nothing has been pushed for the members yet, so the list must say that it is loading and not
  // that it is empty.
  await see('opener').click()
  await expect.element(page.getByText('Loading participants...')).toBeVisible()
  const vera = member('Vera', { leftAt: new Date(2000), leftReason: 'removed' })
  pushMembers({
    active: [member('Gleb'), BORIS, ANNA],
    former: [vera],
    keyRotation: 'due',
    keyRotationCause: 'removal',
    keyRotationCauseTarget: 'era',
  })
  const lines = () => texts('.sections .heading, .sections .name')
  // Pushed as Gleb, Boris, Anna but shown by name within each group. Anna, the current user,
  // counts as connected without any presence. The former group shows its count but no names until
  // it is unfolded.
  await until(() =>
    expect(lines()).toEqual([
      'Connected (1)',
      'Anna',
      'Unknown (2)',
      'Boris',
      'Gleb',
      'Former (1)',
    ]),
  )
  await expect.element(see('participants-key-notice')).toHaveTextContent(/Vera. was removed/)

  // 'away' still counts as connected, so Gleb changes groups and the counts go from 1 and 2 to 2
  // and 1.
  contract.push('presence', { chatId: CHAT, presence: [{ id: 'did:Gleb', state: 'away' }] })
  await see('participants-former').click()
  expect(lines().join()).toBe('Connected (2),Anna,Gleb,Unknown (1),Boris,Former (1),Vera')
  // The capitals and the trailing space must not matter. Groups without a match lose their
  // headings too.
  await see('search-bar-input').fill('BOR ')
  expect(lines()).toEqual(['Unknown (1)', 'Boris'])
  await see('search-bar-input').fill('nobody')
  await expect.element(page.getByText('No participants match "nobody"')).toBeVisible()
})

it('counts on since when a member is offline while the list is open', async () => {
  // `setTimeout` stays real, so waiting for elements still works while the clock and the intervals
  // are under the test's control.
  vi.useFakeTimers({ toFake: ['Date', 'setInterval', 'clearInterval'] })
  onTestFinished(() => void vi.useRealTimers())
  await see('opener').click()
  pushMembers({ active: [ANNA, BORIS] })
  const offline = { id: BORIS.did, state: 'unknown' as const, lastHeard: Date.now() - 60_000 }
  contract.push('presence', { chatId: CHAT, presence: [offline] })
  const row = see('participant-row-did:Boris')
  await expect.element(row).toHaveTextContent('Last seen 1m ago')
  // The member was heard 60 s before the start, and 120 s more make 180 s, hence 3m. No new
  // presence is pushed, so the list's own interval has to update the text.
  await vi.advanceTimersByTimeAsync(120_000)
  await expect.element(row).toHaveTextContent('Last seen 3m ago')
})

it('tells only those who may not change the key that an admin has to', async () => {
  const { membershipCache } = chatState()
  onTestFinished(() => void membershipCache.delete(CHAT))
  pushMembers({ active: [ANNA, BORIS], keyRotation: 'pending-admin' })
  await see('opener').click()
  const notice = see('participants-key-notice')
  await expect.element(notice).toHaveTextContent('you have no right to rotate it')
  // Once the cache lists Anna, who is the creator, the sentence about lacking the right must go
  // from the notice that is already open.
  membershipCache.showMembers(CHAT, [ANNA])
  await expect.element(notice).not.toHaveTextContent('you have no right to rotate it')
})

it('keeps the card open after a refused removal, and returns the focus after a successful one', async () => {
  vi.spyOn(confirmDialog, 'confirmDestructive').mockResolvedValue(true)
  vi.spyOn(console, 'error').mockImplementation(() => {})
  pushMembers({ active: [ANNA, BORIS] })
  await see('opener').click()
  await see('participant-row-did:Anna').click()
  await expect.element(see('participant-name')).toHaveTextContent('Anna')
  // This is the user's own card, so it offers no blocking.
  await expect.element(see('participant-block')).not.toBeInTheDocument()
  await see('participant-card-close').click()
  await expect.element(see('opener')).toHaveFocus()

  // Enter reaches the opener only because the focus has returned to it; this reopens the list
  // without a click.
  await userEvent.keyboard('{Enter}')
  await see('participant-row-did:Boris').click()
  // The last argument limits the refusal to one call, so the second press of the same button
  // succeeds.
  contract.refuse('member.remove', 'denied', 1)
  await see('participant-remove').click()
  await expect.element(page.getByText('Could not remove the participant')).toBeVisible()
  await see('participant-remove').click()
  await expect.element(see('opener')).toHaveFocus()
  // The refused request is recorded as well, which is why two equal ones are expected.
  const removals = contract.asked.filter(({ name }) => name === 'member.remove')
  expect(removals.map(({ params }) => params)).toEqual(
    Array(2).fill({ chat: CHAT, did: BORIS.did }),
  )
})

it('does not speak of granting if a co-author could not be revoked', async () => {
  const { membershipCache } = chatState()
  onTestFinished(() => void membershipCache.delete(CHAT))
  contract.push('chats', [{ id: CHAT, title: 'Tea', type: 'channel' } as ChatRow])
  membershipCache.showMembers(CHAT, [ANNA])
  // Revoking goes through `member.grant` too: Boris already has the admin role, so the press below
  // takes it away. The toast must therefore report the timeout and not a failed grant.
  contract.refuse('member.grant', 'timeout')
  people.openCard(CHAT, BORIS.did)
  pushMembers({ active: [ANNA, { ...BORIS, roles: ['admin'] }] })
  await see('participant-coauthor').click()
  await until(() => expect(texts('ion-toast')).toHaveLength(1))
  expect(document.querySelector('ion-toast')!.message).toMatch(/^No answer in time/)
})

it('opens a live card by avatar id, and survives an endless name and invalid values', async () => {
  // The name has 8 × 12,500 = 100,000 characters, '!!' is no valid language tag, and formatting an
  // invalid date with `Intl` throws. None of these may keep the card from rendering.
  const odd = { name: '<b>x</b>'.repeat(12_500), language: '!!', joinedAt: new Date(Number.NaN) }
  people.openCard(CHAT, BORIS.avatarId)
  pushMembers({ active: [ANNA, { ...BORIS, ...odd }] })
  // The shown name is 8 + 55 characters and an ellipsis, 64 in all. The tags must appear as text,
  // not as markup.
  await expect.element(see('participant-name')).toHaveTextContent(/^<b>x<\/b>.{55}…$/)
  await expect.element(see('participant-language')).toHaveTextContent('!!')

  // The card stays open while Boris moves to the former members. Without a `leftReason` the
  // departure reads as 'left', and the removal button goes.
  const { canRemove: _, ...former } = BORIS
  pushMembers({ active: [ANNA], former: [{ ...former, leftAt: new Date(2000) }] })
  await expect.element(see('participant-departure')).toHaveTextContent('left')
  await expect.element(see('participant-remove')).not.toBeInTheDocument()
})

it('dates a member from their join, not from the invite before it', async () => {
  people.openCard(CHAT, BORIS.did)
  pushMembers({ active: [ANNA, { ...BORIS, joinedAt: new Date(2025, 0, 1, 10, 33) }] })
  await expect.element(page.getByText(/10:33/)).toBeVisible()
  // Until periods arrive, the card falls back on `joinedAt`, 10:33. Then the start of the current
  // period wins, 10:34, and not that of the membership which ended in 2024.
  const period = { did: BORIS.did, name: 'Boris', isCreator: false }
  const periods = [
    { ...period, from: new Date(2024, 0, 1), to: new Date(2024, 5, 1) },
    { ...period, from: new Date(2025, 0, 1, 10, 34) },
  ]
  contract.push('periods', { chatId: CHAT, loaded: true, periods })
  await expect.element(page.getByText(/10:34/)).toBeVisible()
})

it('draws one tree node for each membership period, under the inviter of that period', async () => {
  const period = (name: string, from: number, more: Partial<PeriodEntry> = {}): PeriodEntry => ({
    did: `did:${name}`,
    name,
    from: new Date(from),
    isCreator: false,
    ...more,
  })
  people.openInviteTree(CHAT)
  await expect.element(see('invite-tree-modal-close')).toBeVisible()
  // Periods that have not loaded must not be reported as an empty tree.
  await expect.element(page.getByText('No membership data available')).not.toBeInTheDocument()
  // Boris is a member from 2 to 4 and again from 6. Vera, at 3, hangs under his first period, and
  // his second hangs under Vera. Gleb, at 5, falls into the gap, so he has no inviter node and
  // becomes a root among the orphans.
  const periods = [
    period('Anna', 1, { isCreator: true }),
    period('Boris', 2, { invitedBy: 'did:Anna', to: new Date(4) }),
    period('Vera', 3, { invitedBy: 'did:Boris' }),
    period('Gleb', 5, { invitedBy: 'did:Boris' }),
    period('Boris', 6, { invitedBy: 'did:Vera' }),
  ]
  contract.push('periods', { chatId: CHAT, periods, loaded: true })
  await expect.element(see('invite-tree-orphans')).toHaveTextContent('Gleb')
  const nodes = see('invite-tree-node').elements()
  expect(
    nodes.map((node) => `${node.ariaLevel} ${node.querySelector('bdi')?.textContent}`),
  ).toEqual(['1 Anna', '2 Boris', '3 Vera', '4 Boris', '1 Gleb'])
  await see('invite-tree-modal-close').click()
  // Closing the tree must also end its subscription to the periods.
  await until(() => expect(contract.watched('periods')).toEqual([]))
})
