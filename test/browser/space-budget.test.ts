/*
 * Runs the storage limit sheet, the storage card and a chat's storage page in a real browser, on a
 * real settings row and a faked space source. Tests steer the app through three module variables:
 * the fake source reads `usage` afresh for each view, while `isCardOpen` and `isBusy` re-render
 * the mounted root. `maybeAsk` resolves to whether the sheet was opened, without waiting for an
 * answer, so a test can go on to press its buttons. Answers are then checked in the local user's
 * settings, which is why that user has to be recreated before each app is mounted.
 */
import '@ionic/vue/css/core.css'
import '@/styles/colours.css'
import '@/styles/base.css'
import '@/styles/buttons.css'
import { IonApp, IonicVue } from '@ionic/vue'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { type App, createApp, h, ref } from 'vue'
import { fakeStores } from '@test/support/fakes/stores'
import { localUser, setLocalUser } from '@/account/current-user'
import { adoptSettings } from '@/account/device-owner'
import type { SpaceView } from '@/files/space/types'
import { db } from '@/storage/database'
import { storagePorts } from '@/storage/ports'
import { spaceStorePorts, useSpaceStore } from '@/stores/space'
import ChatStorageDetailPage from '@/pages/storage/ChatStorageDetailPage.vue'
import SpaceCard from '@/pages/storage/SpaceCard.vue'
import SpaceBudgetHost from '@/views/chat/screen/hosts/SpaceBudgetHost.vue'

const GIB = 1024 ** 3
const NONE = { bytes: 0, count: 0 }

const chatInfo = { chat: 'dev:tea:x', bytes: 2 * GIB, sharedBytes: 0 }

const isCardOpen = ref(false)
const isBusy = ref(false)
let app: App
let usage: number

beforeEach(async () => {
  // Both refs outlive a test, so without this reset a card or busy state left by the previous test
  // would be in the first render.
  isCardOpen.value = isBusy.value = false
  usage = 9 * GIB
  await page.viewport(390, 844)
  // The row is deleted before it is ensured, so that no earlier answer or postponement survives.
  // `setLocalUser` then makes the new row the one that `localUser` returns.
  await db.localUsers.clear()
  setLocalUser(await db.ensureLocalUser())
  storagePorts.fill({ account: { localUser, adoptSettings } })
  // Built anew at each call, so a test can change `usage` after mounting. With 9 GiB in use and 1
  // GiB only here, 8 GiB is recoverable, which gives the "8.0 GB" texts below.
  const view = (budget: number | null): SpaceView => ({
    usage,
    budget,
    quota: null,
    free: 50 * GIB,
    recoverable: usage - GIB,
    onlyHere: GIB,
    chunks: NONE,
    copies: NONE,
    heldForever: [],
  })
  spaceStorePorts.fill({
    loadSource: async (budget) => ({
      view: async () => view(budget()),
      onlyHereByChat: async () => [{ chat: 'dev:tea:x', bytes: GIB, count: 1 }],
      dropOnlyHere: async () => 0,
      // Nothing is freed and `short` is handed straight back. The last test depends on this, as
      // its files have to be still there after the button was pressed.
      reclaim: async (short) => ({ bytes: 0, short }),
    }),
  })
  // The root is a render function that reads the refs, so setting one swaps or updates the page
  // below. The sheet's host stays mounted in either case.
  app = createApp(() =>
    h(IonApp, () => [
      h(SpaceBudgetHost),
      isCardOpen.value ? h(SpaceCard) : h(ChatStorageDetailPage, { chatInfo, busy: isBusy.value }),
    ]),
  )
  app.use(fakeStores().pinia).use(IonicVue, { mode: 'ios', animated: false })
  app.mount(document.body.appendChild(document.createElement('main')))
})

afterEach(() => {
  // The app is unmounted while its elements are still in the document; only then is the body
  // emptied.
  app.unmount()
  document.body.replaceChildren()
  vi.restoreAllMocks()
})

/**
 * A locator looks its element up at each use, so it can be created once, before any app is
 * mounted.
 */
const save = page.getByTestId('space-ask-save')
/**
 * A function, because `localUser()` has to be asked again after a save to see the new settings.
 */
const settings = () => localUser()!.settings
const maybeAsk = () => useSpaceStore().maybeAsk()

async function openSheet(): Promise<void> {
  expect(await maybeAsk()).toBe(true)
  // The ratio demands practically the whole button on the 844 pixel high screen, so a sheet that
  // is cut off at the bottom fails here.
  await expect.element(save).toBeInViewport({ ratio: 0.99 })
}

const closed = () => expect.element(save).not.toBeInTheDocument()

it('asks a new user from 8 GiB on, and remembers the recommended budget', async () => {
  usage = 7 * GIB
  expect(await maybeAsk()).toBe(false)
  usage = 9 * GIB
  await openSheet()
  await expect.element(page.getByText('Chat files now take 9.0 GB')).toBeVisible()
  await expect.element(page.getByRole('radio', { name: '16 GB recommended' })).toBeChecked()

  await save.click()
  await closed()
  expect(settings()).toMatchObject({ spaceBudgetBytes: 16 * GIB, spaceBudgetAsked: true })
  expect(await maybeAsk()).toBe(false)
})

it('takes "Later" and Escape as a postponement, which ends when the usage doubles', async () => {
  // The rounds share one user. The first postpones at 9 GiB, then doubles `usage` to 18 GiB, and
  // the second `openSheet` passes only if that is enough to ask again.
  for (const dismiss of [
    () => page.getByTestId('space-ask-later').click(),
    () => userEvent.keyboard('{Escape}'),
  ]) {
    await openSheet()
    await dismiss()
    await closed()
    // Polled, because the sheet's disappearance does not prove that the setting has been written.
    await expect.poll(() => settings().spaceBudgetPostponedUsage).toBe(usage)
    expect(await maybeAsk()).toBe(false)
    usage *= 2
  }
})

it('stays open with a toast if saving fails, and then saves "No limit"', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  // Only one read is rejected; later calls reach the real method, so the second save can succeed.
  // As the spy is in place before the sheet opens, opening it must not use up that rejection.
  vi.spyOn(db.localUsers, 'get').mockRejectedValueOnce(new Error('unreadable'))
  await openSheet()
  await page.getByTestId('space-ask-option-unlimited').click()
  await save.click()
  await expect.element(page.getByText('The limit was not saved. Try again.')).toBeVisible()

  await save.click()
  await closed()
  // "No limit" is stored as an absent budget, so only the flag tells this answer from never having
  // been asked.
  expect([settings().spaceBudgetBytes, settings().spaceBudgetAsked]).toEqual([undefined, true])
  expect(await maybeAsk()).toBe(false)
})

// Each row holds the earlier limit and the budget expected from it. A limit of 0 meant no limit,
// so it becomes undefined and not a budget of zero bytes.
it.each([
  [5 * GIB, 5 * GIB],
  [0, undefined],
])('adopts a limit of %i that the user set earlier, without asking', async (limit, budget) => {
  await db.updateLocalUserSettings(localUser()!.id, { storageLimits: { maxStorageBytes: limit } })
  // The limit was written to the database only, so the user is loaded again before the store looks
  // at it.
  setLocalUser(await db.ensureLocalUser())
  expect(await maybeAsk()).toBe(false)
  expect([settings().spaceBudgetBytes, settings().spaceBudgetAsked]).toEqual([budget, true])
})

it("tells how much of a chat's media would be lost before it is cleared", async () => {
  await expect.element(page.getByText('1.0 GB exists only on this device.')).toBeVisible()
})

it('shows that a press on "Clear" is at work while others are asked for their copies', async () => {
  const spinner = () => page.getByTestId('clear-chat-media').element().querySelector('ion-spinner')
  expect(spinner()).toBeNull()
  isBusy.value = true
  await expect.poll(spinner).toBeVisible()
})

it('does not promise again that files come back once nobody has confirmed having them', async () => {
  isCardOpen.value = true
  const recoverable = page.getByTestId('space-recoverable')
  await expect.element(recoverable).toHaveTextContent('8.0 GB will come back')
  await page.getByTestId('space-free-button').click()
  await expect.element(recoverable).toHaveTextContent('8.0 GB stays')

  // Removing the card and mounting it again shows that the outcome is kept outside the component.
  // The sheet opened afterwards has to know it too.
  isCardOpen.value = false
  await expect.element(recoverable).not.toBeInTheDocument()
  isCardOpen.value = true
  await expect.element(recoverable).toHaveTextContent('8.0 GB stays')

  isCardOpen.value = false
  await openSheet()
  await expect.element(page.getByText('8.0 GB stays')).toBeVisible()
})
