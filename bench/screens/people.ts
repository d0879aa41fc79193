/*
 * Measures how fast the participants list and the invite tree open for a chat of 500 members, and
 * how many list rows render again when one member's presence changes. The fixture is built once:
 * it fills the membership cache, then pushes members, presence and periods through the fake
 * contract, from which the store loads the chat. Both dialogs stay mounted in one app, and
 * `opened` decides which of them is open. A run must close its dialog and undo its changes,
 * because the next run uses the same app and stores.
 */
import '@ionic/vue/css/core.css'
import '@/styles/colours.css'
import '@/styles/base.css'
import '@/styles/buttons.css'
import { IonApp, IonicVue } from '@ionic/vue'
import { createApp, h, nextTick, shallowRef } from 'vue'
import { chatState } from '@/chat/chat-state'
import { buildMembershipTree, type MembershipPeriod } from '@/chat/rosters/periods'
import type { MemberEntry, PresenceEntry } from '@/client/contract/types'
import { translate } from '@/locales'
import { abbreviateDid } from '@/protocol/crypto/did'
import { memberDate } from '@/views/people/member-texts'
import ParticipantsList from '@/views/people/participants/ParticipantsList.vue'
import InviteTreeModal from '@/views/people/tree/InviteTreeModal.vue'
import { fakeStores } from '@test/support/fakes/stores'
import { bench } from '../bench'
import { drawPlain, plainElement } from '../support/drawing'
import { nextFrame, untilDrawn } from '../support/frame-timing'

const MEMBERS = 500
/** The dialogs count as drawn with this many rows. Those further down follow in steps. */
const SCREENFUL = 20
const OTHER_CHATS = 999
const CHAT = 'dev:big:2NEpo7TZRRrL'
/**
 * Members join one hour apart, so the first joined 500 hours ago and the last one hour ago.
 */
const START = Date.now() - MEMBERS * 3_600_000
const NAMES = ['Anna', 'Борис', 'Vera', 'Émile', 'gleb', 'Zoë', 'Дарья']

// Fixture: one chat of 500 members, half of them connected, among a thousand loaded rosters

const didOf = (at: number) => `did:kiv:avatar-2NEpo7TZRRrLZSi2U${at}`
/**
 * 7919 and 500 share no factor, so the numbers in the names are all different and out of order:
 * member 1 is "Борис 419", member 2 "Vera 338". Each member invites up to three others: 0 invites
 * 1 to 3, and 1 invites 4 to 6.
 */
const members = Array.from({ length: MEMBERS }, (_, at): MemberEntry => ({
  did: didOf(at),
  name: `${NAMES[at % NAMES.length]} ${(at * 7919) % MEMBERS}`,
  avatarId: `avatar-${at}`,
  hotPublicKey: 'key',
  joinedAt: new Date(START + at * 3_600_000),
  isCreator: at === 0,
  inviterDid: at ? didOf(Math.floor((at - 1) / 3)) : undefined,
}))
/**
 * Periods count in microseconds, hence the factor 1000 here and the division by 1000 wherever a
 * `Date` is made from `from`.
 */
const periods = members.map(
  ({ did, name = '', joinedAt, isCreator, inviterDid }): MembershipPeriod => ({
    did,
    name,
    from: joinedAt.getTime() * 1000,
    isCreator,
    ...(inviterDid && { inviterDid }),
  }),
)
const presence = members.map(({ did }, at): PresenceEntry => ({
  id: did,
  state: at % 2 ? 'away' : 'unknown',
}))

const { membershipCache } = chatState()
// Each of these chats gets five members in a row. The start wraps at 490, so the last slice ends
// at 494 and is never cut short by the end of the array.
for (let chat = 0; chat < OTHER_CHATS; chat++)
  for (const member of members.slice(chat % 490, (chat % 490) + 5))
    membershipCache.getOrCreate(`dev:chat-${chat}:x`).addMember(member)
for (const member of members) membershipCache.getOrCreate(CHAT).addMember(member)

const { pinia, contract, participants } = fakeStores()
contract.push('members', { chatId: CHAT, active: members, former: [], loaded: true })
contract.push('presence', { chatId: CHAT, presence })
contract.push('periods', {
  chatId: CHAT,
  loaded: true,
  periods: periods.map(({ did, name, from, isCreator, inviterDid }) => ({
    did,
    name,
    isCreator,
    from: new Date(from / 1000),
    ...(inviterDid && { invitedBy: inviterDid }),
  })),
})
participants.loadParticipants(CHAT)

/**
 * Holds one name or undefined, so at most one dialog is open at a time.
 */
const opened = shallowRef<'list' | 'tree'>()
const chat = { chatId: CHAT, chatName: 'Neighbours' }
createApp(() =>
  h(IonApp, () => [
    h(ParticipantsList, { ...chat, isOpen: opened.value === 'list' }),
    h(InviteTreeModal, { ...chat, isOpen: opened.value === 'tree' }),
  ]),
)
  .use(pinia)
  .use(IonicVue, { mode: 'ios' })
  .mount(document.body.appendChild(document.createElement('main')))

// Measurement helpers

const ROWS = '[data-testid^=participant-row-], [data-testid=invite-tree-node]'
/**
 * Counts rows only inside a modal that is shown, and gives 0 while there is none.
 */
const shownRows = () =>
  document.querySelector('ion-modal.show-modal')?.querySelectorAll(ROWS).length ?? 0
const dialogEvent = (name: string) =>
  new Promise((resolve) => document.addEventListener(name, resolve, { once: true }))

/** Opens a dialog, runs `work` in it and closes it. Returns the milliseconds until it was drawn. */
async function openDialog(name: 'list' | 'tree', work?: () => Promise<void>): Promise<number> {
  // The listener has to be in place before the dialog opens, or an early event would be missed and
  // the wait below would not end.
  const presented = dialogEvent('ionModalDidPresent')
  const taken = await untilDrawn(
    () => (opened.value = name),
    () => shownRows() >= SCREENFUL,
  )
  await presented
  // The figure is already taken at 20 rows. Waiting for all 500 lets `work` see the whole list,
  // and keeps late rows out of the next run.
  while (shownRows() < MEMBERS) await nextFrame()
  await work?.()
  opened.value = undefined
  while (document.querySelector(ROWS)) await nextFrame()
  return taken
}

/** Connects one more member, and returns how many rows rendered again. */
async function rowsDrawnByPresenceChange(): Promise<number> {
  // A set of DIDs counts a row once, however often it renders.
  const drawn = new Set<string>()
  await openDialog('list', async () => {
    // Only the row component reads `isVerified`. The changed member gets a new row object.
    const before = participants.participants
    for (const row of before)
      Object.defineProperty(row, 'isVerified', { get: () => void drawn.add(row.avatarDid) })
    // Member 2 has an even index and so starts as 'unknown', which makes 'away' a real change.
    // `with` returns a copy and leaves the fixture as it was.
    contract.push('presence', {
      chatId: CHAT,
      presence: presence.with(2, { id: didOf(2), state: 'away' }),
    })
    await nextTick()
    // A replaced row object lacks the getter installed above, so it is found by identity instead.
    for (const row of participants.participants) if (!before.includes(row)) drawn.add(row.avatarDid)
  })
  // Puts the old presence back, so that the next run has a change to make again.
  contract.push('presence', { chatId: CHAT, presence })
  return drawn.size
}

export default bench({
  in: 'chromium',
  measures: [
    {
      name: 'opening the participants list of 500 members',
      atMost: 3,
      bare: () =>
        drawPlain(() => {
          const { compare } = new Intl.Collator()
          const sorted = members.toSorted((a, b) => compare(a.name!, b.name!))
          return sorted.map(({ name = '', did }, at) => {
            const state = at % 2 ? [translate('participants.connected')] : []
            return plainElement('button', [name[0], name, abbreviateDid(did), ...state])
          })
        }),
      ours: () => openDialog('list'),
    },
    {
      name: 'rows re-rendered by one presence change',
      atMost: 1,
      unit: 'rows',
      ours: rowsDrawnByPresenceChange,
    },
    {
      name: 'opening the invite tree of 500 periods',
      atMost: 3,
      bare: () =>
        drawPlain(() => {
          // The tree itself is not used: the baseline pays for building it and then draws the
          // periods as a flat list.
          buildMembershipTree(periods)
          return periods.map(({ name, from }) => {
            const date = memberDate(new Date(from / 1000))
            return plainElement('div', [
              name[0],
              name,
              translate('participants.joined_at', { date }),
            ])
          })
        }),
      ours: () => openDialog('tree'),
    },
  ],
})
