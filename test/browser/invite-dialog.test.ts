/*
 * Drives the invite dialog in a real browser over a small fake contract and checks which links it
 * orders, shows, copies and hides. The reactive `dialog` object plays the parent component: tests
 * change it, and the mounted dialog follows. A new app is mounted for each test, but `dialog`
 * keeps its values, so most tests begin by assigning `tea` over it. The QR code is checked by
 * decoding a screenshot, so it has to be truly readable on the page.
 */
import '@ionic/vue/css/core.css'
import '@/styles/colours.css'
import '@/styles/base.css'
import '@/styles/buttons.css'
import { IonApp, IonicVue } from '@ionic/vue'
import decodeQR from 'qr/decode.js'
import { createPinia } from 'pinia'
import { type App, createApp, h, reactive } from 'vue'
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { setCurrentIdentity } from '@/account/current-user'
import type { ContractClient } from '@/client/contract/types'
import { setKeySharingPolicy } from '@/keys/epochs/key-sharing'
import { resetKeySharingAsker, setKeySharingAsker } from '@/keys/epochs/sharing-consent'
import { db } from '@/storage/database'
import type { AvatarRow, ContactRow } from '@/storage/schema'
import { chatStorePorts } from '@/stores/chat/ports'
import { useParticipantsStore } from '@/stores/participants'
import InviteModal from '@/views/invites/InviteModal.vue'
import { until } from '../support/until'

/** Builds a link as long as a real one. */
const linkTo = (chat: string) =>
  `https://kiv.example/invite/${chat}?key=${'%22kty%22%3A'.repeat(165)}`

const BORIS = 'did:kiv:boris'
const CLARA = 'did:kiv:clara'
/**
 * Boris has a seat but no hot public key, which marks him as merely invited. Clara has a key and
 * so counts as somebody who has joined.
 */
const boris = { did: BORIS, hotPublicKey: '' }
const clara = { did: CLARA, hotPublicKey: 'hot' }
const tea = {
  chatId: 'tea',
  chatName: 'Чай',
  chatType: 'group',
  encryptionMode: 'basic',
  inviteMode: 'open',
  pools: [],
}
/**
 * The dialog does not close itself: it calls `onDismiss`, and this sets `isOpen`, which the tests
 * poll.
 */
const dialog = reactive({ isOpen: false, ...tea, onDismiss: () => void (dialog.isOpen = false) })
let app: App
/**
 * Records the order behind each link, so that a test can check for whom it was made.
 */
const ordered = vi.fn<(order: object) => void>()

beforeEach(async () => {
  // The test files that run at the same time share one clipboard, and others paste from it.
  vi.spyOn(navigator.clipboard, 'writeText').mockResolvedValue()
  // With sharing off, no question about keys gets in the way of the links. The test about that
  // question turns it on again.
  setKeySharingPolicy(() => false)
  const contract = {
    // The name of the command is ignored: whatever is ordered, the answer is the link of the chat
    // in the order. The link therefore shows which chat the dialog had in mind.
    command: async (_: string, order: { chat: string }) => {
      ordered(order)
      return { ok: true, value: { url: linkTo(order.chat) } }
    },
    watch(view: string, _: object, deliver: (value: object) => void) {
      const values = {
        chats: [{ id: 'tea', peer: BORIS }],
        members: { loaded: true, active: [clara, boris], former: [] },
        route: { serving: [] },
        presence: { presence: [] },
      }
      const value = values[view as keyof typeof values]
      // Delivered in a microtask, so the caller has its unsubscribe function before the first
      // value arrives. Views without an entry above stay silent.
      if (value) queueMicrotask(() => deliver(value))
      return () => {}
    },
    onAnnounced(start: () => void) {
      start()
      return () => {}
    },
    supportsOption: () => true,
  }
  // The cast covers a contract with just four members. A dialog that starts to use another one
  // needs it added here.
  chatStorePorts.fill({ contract: contract as unknown as ContractClient })
  // The spread happens inside the render function, so it reads every field of `dialog`, and a
  // change to one of them renders the dialog again.
  app = createApp(() => h(IonApp, () => h(InviteModal, { ...dialog })))
  app.use(IonicVue, { mode: 'ios' }).use(createPinia())
  app.mount(document.body.appendChild(document.createElement('main')))
})

afterEach(() => {
  app.unmount()
  // Unmounting leaves the `main` element in the body, as well as anything that was attached
  // outside it.
  document.body.replaceChildren()
  vi.restoreAllMocks()
})

const link = page.getByTestId('invite-link-display')
const generate = page.getByTestId('generate-invite-button')

/** Takes a screenshot of the QR code and decodes it. */
async function scanned(): Promise<string> {
  const code = page.getByAltText('QR Code')
  // A code that is cut off by the edge of the screen would be cut off in the screenshot too, and
  // could not be decoded.
  await expect.element(code).toBeInViewport({ ratio: 0.99 })
  const base64 = await page.screenshot({ element: code, save: false })
  const png = await (await fetch(`data:image/png;base64,${base64}`)).blob()
  const image = await createImageBitmap(png)
  // The size is taken from the picture, since a screenshot can hold more pixels than the element
  // measures in CSS pixels.
  const { width, height } = image
  const canvas = new OffscreenCanvas(width, height).getContext('2d')!
  canvas.drawImage(image, 0, 0)
  return decodeQR({ width, height, data: canvas.getImageData(0, 0, width, height).data })
}

it('shows a scannable QR code at phone and desktop size, and clears the link for the next chat', async () => {
  const copied = vi.spyOn(navigator.clipboard, 'writeText')
  const ways: [width: number, close: () => Promise<void>][] = [
    [390, () => page.getByTestId('invite-modal-close').click()],
    // Escape must close the dialog even while the "copied" toast is showing.
    [1280, () => userEvent.keyboard('{Escape}')],
  ]
  for (const [width, close] of ways) {
    await page.viewport(width, 720)
    dialog.isOpen = true
    await generate.click()
    await expect.element(link).toHaveValue(linkTo('tea'))
    expect(await scanned()).toBe(linkTo('tea'))
    expect(copied).toHaveBeenLastCalledWith(linkTo('tea'))
    await close()
    await expect.poll(() => dialog.isOpen).toBe(false)
    // Reopen immediately, while the dialog is still closing.
    Object.assign(dialog, { isOpen: true, chatId: 'coffee' })
    // The reopened dialog belongs to 'coffee' and must start without a link. One left over from
    // 'tea' would invite people to the wrong chat.
    await expect.element(generate).toBeVisible()
    await expect.element(link).not.toBeInTheDocument()
    // The key press is part of what is repeated, because one that comes while the dialog is still
    // opening may have no effect.
    await until(async () => {
      await userEvent.keyboard('{Escape}')
      expect(dialog.isOpen).toBe(false)
    })
    await expect.element(generate).not.toBeInTheDocument()
    // Changed back once the dialog is gone, since the next round expects the link of 'tea'.
    dialog.chatId = 'tea'
  }
})

it('offers only personal links for a closed or end-to-end encrypted chat', async () => {
  Object.assign(dialog, { isOpen: true, inviteMode: 'closed' })
  await expect.element(page.getByTestId('invite-closed-notice')).toBeVisible()
  dialog.encryptionMode = 'enhanced'
  await expect.element(page.getByTestId('invite-enhanced-notice')).toBeVisible()
  // Nobody has been named yet, and this chat offers no open link to fall back on.
  await expect.element(generate).toBeDisabled()
  await page.getByTestId('mode-by-did').click()
  // The spaces around the DID must not keep the link from being made.
  await page.getByTestId('personal-invite-did-input').fill(' did:kiv:boris ')
  await userEvent.keyboard('{Enter}')
  await expect.element(link).toHaveValue(linkTo('tea'))
  await expect.element(page.getByAltText('QR Code')).not.toBeInTheDocument()
})

it('asks whether to share the key of a chat, unless that is not encrypted', async () => {
  const asked = vi.fn(async () => true)
  setKeySharingPolicy(() => true)
  setKeySharingAsker(asked)
  onTestFinished(resetKeySharingAsker)
  // The calls add up over the loop: none after 'none', one after 'basic'. Each round uses a chat
  // id of its own, so the link of the round before cannot satisfy the check.
  for (const [encryptionMode, times] of [
    ['none', 0],
    ['basic', 1],
  ] as const) {
    Object.assign(dialog, tea, { isOpen: true, chatId: encryptionMode, encryptionMode })
    await generate.click()
    await expect.element(link).toHaveValue(linkTo(encryptionMode))
    expect(asked).toHaveBeenCalledTimes(times)
  }
})

it('keeps a contact chosen while another device changes the contacts', async () => {
  // A contact row this time, not the member of the same name above. Its `localUserId` equals the
  // `id` of the identity set below, which makes it a contact of the current user.
  const boris = { id: 'boris', localUserId: 'anna', avatarDid: BORIS, coldPublicKey: 'key' }
  await db.contacts.put({ ...boris, lastKnownName: 'Boris' } as ContactRow)
  setCurrentIdentity({ id: 'anna', did: 'did:kiv:anna' } as AvatarRow)
  onTestFinished(() => setCurrentIdentity(null))
  Object.assign(dialog, tea, { isOpen: true, inviteMode: 'closed' })
  const contact = page.getByTestId('contacts-list').getByRole('button')
  await contact.click()
  // Writing to the database directly takes the place of the other device. Once 'Borya' appears,
  // the list has been read again, and only then does the check of the selection mean anything.
  await db.contacts.update('boris', { nickname: 'Borya' })
  await expect.element(contact).toHaveTextContent('Borya')
  await expect.element(contact).toHaveAttribute('aria-pressed', 'true')
})

it('hides the link for one person while another is chosen', async () => {
  Object.assign(dialog, tea, { isOpen: true, inviteMode: 'closed' })
  await page.getByTestId('mode-by-did').click()
  const did = page.getByTestId('personal-invite-did-input')
  await did.fill(BORIS)
  await generate.click()
  await expect.element(link).toBeVisible()
  await did.fill('did:kiv:clara')
  await expect.element(link).not.toBeInTheDocument()
  // The link for Boris comes back without being generated again, so changing the DID hides it but
  // does not discard it.
  await did.fill(BORIS)
  await expect.element(link).toBeVisible()
})

it('says that a person has joined already, but not when they were only invited', async () => {
  useParticipantsStore().loadParticipants('tea')
  Object.assign(dialog, tea, { isOpen: true, inviteMode: 'closed' })
  await page.getByTestId('mode-by-did').click()
  const did = page.getByTestId('personal-invite-did-input')
  const notice = page.getByTestId('invite-already-member')
  await did.fill(CLARA)
  await expect.element(notice).toBeVisible()
  // Boris is in the active list as well, so being on that list is not enough for the notice.
  await did.fill(BORIS)
  await expect.element(notice).not.toBeInTheDocument()
})

it('offers an open link once the chat allows one, unless somebody has been named', async () => {
  const did = page.getByTestId('personal-invite-did-input')
  Object.assign(dialog, tea, { isOpen: true, inviteMode: 'closed' })
  await page.getByTestId('mode-by-did').click()
  await did.fill(BORIS)
  // While Boris is named, the kind stays 'personal', although the chat now allows open links.
  dialog.inviteMode = 'open'
  await expect
    .element(page.getByRole('radio', { checked: true }))
    .toHaveAttribute('value', 'personal')
  // With the field empty, the chat is closed and opened once more, so that the dialog meets the
  // same change again. This time it moves to 'open'.
  await did.fill('')
  dialog.inviteMode = 'closed'
  await expect.element(page.getByTestId('invite-closed-notice')).toBeVisible()
  dialog.inviteMode = 'open'
  await expect.element(page.getByRole('radio', { checked: true })).toHaveAttribute('value', 'open')
})

it('forgets whom to invite when another kind is chosen, and the kind when it closes', async () => {
  Object.assign(dialog, tea, { isOpen: true })
  await page.getByTestId('invite-type-personal').click()
  await page.getByTestId('mode-by-did').click()
  await page.getByTestId('personal-invite-did-input').fill('did:kiv:boris')
  await expect.element(generate).toBeEnabled()
  await page.getByTestId('invite-type-open').click()
  await page.getByTestId('invite-type-personal').click()
  // Going to the open kind and back has dropped the DID, so there is nobody to make a personal
  // link for.
  await expect.element(generate).toBeDisabled()
  dialog.isOpen = false
  await expect.element(generate).not.toBeInTheDocument()
  dialog.isOpen = true
  // The button is enabled without a name, which shows that the dialog has returned to the open
  // kind.
  await expect.element(generate).toBeEnabled()
})

it('names the person of a direct chat only to the user, who may have given them a nickname', async () => {
  const chat = { chatType: 'direct', encryptionMode: 'enhanced', inviteMode: 'closed' }
  Object.assign(dialog, { ...chat, isOpen: true, chatName: 'Granny', peer: BORIS })
  await generate.click()
  await expect.element(link).toBeVisible()
  // In the form, and beside the link.
  expect(page.getByText('Inviting: Granny').elements()).toHaveLength(2)
  // The whole order is compared, so the nickname 'Granny' would be noticed if it were sent along.
  // Boris appears in it just by his DID.
  expect(ordered).toHaveBeenLastCalledWith({ chat: 'tea', personalFor: BORIS, confirmed: true })
})
