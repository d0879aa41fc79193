// Renews the picture in the README from a real conversation in the built app: npm run screenshot
import { writeFile } from 'node:fs/promises'
import { chromium } from 'playwright'
import { build } from 'vite'
import { devConfig } from './config-script.mjs'
import { importTypeScript } from './modules.mjs'
import { chromiumOptions } from './setup.mjs'

/**
 * This path and the next are relative to the working directory, so the script has to start in the
 * project root.
 */
const PICTURE = 'docs/screenshot.webp'
const BUILD = 'node_modules/.cache/screenshot'
/**
 * signUp compares the device with this very object to choose the light theme, so a copy of it
 * would not count as the desktop.
 */
const DESKTOP = { viewport: { width: 1040, height: 760 } }
const PHONE = { viewport: { width: 360, height: 760 }, hasTouch: true }
const GROUP = 'Saturday hike'
/** The colours that each person may have, so that the three are easy to tell apart. */
const COLOURS = {
  Anna: ['#FF6B6B', '#FF9F43', '#FECA57'],
  Boris: ['#4ECDC4', '#96CEB4', '#00D2D3'],
  Vera: ['#FF9FF3', '#5F27CD'],
}

await build({ logLevel: 'warn', build: { outDir: BUILD } })
const { startRelay } = await importTypeScript('dev/relay/relay.ts')
const { servePage } = await importTypeScript('dev/page/serve.ts')
const { colorForName } = await importTypeScript('src/views/people/name-colour.ts')
const relay = await startRelay({ record: false })
/**
 * The relay must run first, because the served page gets its address through the configuration.
 */
const server = await servePage(BUILD, devConfig(relay.url))
const browser = await chromium.launch(chromiumOptions())
// The browser, the server and the relay are stopped even if a step of the conversation fails. The
// picture is written only after the whole conversation, so such a failure leaves the old one in
// place.
try {
  const pages = await holdConversation()
  await writeFile(PICTURE, await sideBySide(pages))
  console.log(`Wrote ${PICTURE}`)
} finally {
  await browser.close()
  await server.close()
  await relay.stop()
}

/** Returns the pages to show: Anna's desktop and Boris's phone. */
async function holdConversation() {
  const anna = await signUp('Anna', DESKTOP)
  // These chats fill Anna's list. They have no other members, so nobody has to answer.
  for (const [title, text] of [
    ['Recipes', 'Plum cake: 40 minutes at 180 °C'],
    ['Family', 'Landed! See you all on Sunday'],
    ['Book club', 'Chapters 4 to 7 for next week'],
  ]) {
    await createChat(anna, title)
    await say(anna, text)
  }
  await createChat(anna, GROUP)
  // One link serves both guests. Each signs up first and then opens it in the same page, which
  // keeps the identity.
  const link = await createInvite(anna)
  const boris = await join(await signUp('Boris', PHONE), link)
  await anna.getByTestId('chat-subtitle').getByText('2 of 2').waitFor()
  const vera = await join(await signUp('Vera', DESKTOP), link)
  await anna.getByTestId('chat-subtitle').getByText('3 of 3').waitFor()

  // The third item, if present, is the text of an earlier message to reply to. It must match that
  // message exactly, because it is used to find it.
  for (const [author, text, replyTo] of [
    [anna, 'Sun all Saturday. Lake trail or the ridge?'],
    [vera, 'The ridge! We can swim on the way down.'],
    [boris, 'There is a train at 8:12. Too early?'],
    [vera, 'Not if somebody brings coffee'],
    [anna, 'Perfect. Platform 2, and the coffee is on me.', 'There is a train at 8:12. Too early?'],
    [boris, 'Then I will take care of the sandwiches'],
  ]) {
    // At a human pace: the timeline does not follow a burst of messages.
    await author.waitForTimeout(3000)
    if (replyTo) {
      await message(author, replyTo).click({ button: 'right' })
      await author.getByTestId('context-menu-reply').click()
    }
    await say(author, text)
    // The next person writes only when all three see this message, so that the order is the same
    // on every screen.
    for (const page of [anna, boris, vera]) await message(page, text).waitFor()
  }
  for (const page of [anna, boris]) {
    // Index 1 is the second match, so this waits until at least two messages are marked as read.
    // Reloading sooner could leave them without the mark.
    await page.locator('[data-status=read]').nth(1).waitFor()
    // The line above new messages stays until the chat is opened again.
    await page.reload()
  }
  // After the reload, the member count, the toast and the read marks have to settle again before
  // the pictures are taken.
  for (const page of [anna, boris]) {
    await page.getByTestId('chat-subtitle').getByText('3 of 3').waitFor()
    await page.locator('ion-toast').waitFor({ state: 'hidden' })
    await page.locator('[data-status=read]').nth(1).waitFor()
    // Moves the pointer to the corner, so that no element under it shows its hover style.
    await page.mouse.move(0, 0)
  }
  return [anna, boris]
}

/** Creates identities until one has a wanted colour, which is derived from its random DID. */
async function signUp(name, device) {
  // A page opened directly from the browser has a context of its own, so each person has separate
  // storage and thus a separate identity. The scale turns 1040 × 760 into 1560 × 1140 pixels.
  const page = await browser.newPage({ ...device, locale: 'en', deviceScaleFactor: 1.5 })
  // The script runs before the page's own code on every load, so the theme also holds after the
  // reload.
  if (device === DESKTOP) await page.addInitScript(chooseLightTheme)
  await page.goto(server.url)
  await page.getByTestId('avatar-name-input').fill(name)
  await page.getByTestId('join-chat-button').click()
  await page.getByTestId('welcome-card').waitFor({ state: 'detached' })
  // With an unwanted colour, the page and its storage are dropped and the whole sign-up starts
  // again. There is no limit on the attempts.
  if (COLOURS[name].includes(colorForName(await page.evaluate(readOwnDid)))) return page
  await page.close()
  return signUp(name, device)
}

/** Runs in the browser. */
function chooseLightTheme() {
  localStorage.setItem('kiv.theme', '{ "id": "light", "base": "light" }')
}

/** Runs in the browser. */
async function readOwnDid() {
  // Turns a database request into a promise. It has to be defined in here, because only this
  // function's own source is sent to the browser.
  const resultOf = (request) =>
    new Promise((resolve) => request.addEventListener('success', () => resolve(request.result)))
  const db = await resultOf(indexedDB.open('ChatDB'))
  const [{ did }] = await resultOf(db.transaction('avatars').objectStore('avatars').getAll())
  db.close()
  return did
}

async function join(page, link) {
  await page.goto(link)
  await page.getByTestId('continue-in-browser-button').click()
  await page.getByTestId('join-chat-button').click()
  return page
}

async function createChat(page, title) {
  await page.getByTestId('sidebar-create-chat').click()
  await page.getByTestId('chat-name-input').locator('input').fill(title)
  await page.getByTestId('create-chat-submit').click()
  await page.getByTestId('chat-title').getByText(title).waitFor()
  // Waits until the dialog is gone, since it could cover the button that the next step clicks.
  await page.getByTestId('create-chat-modal').waitFor({ state: 'hidden' })
}

async function createInvite(page) {
  // The link is taken from the clipboard, so the page needs permission to write it with the Copy
  // button and to read it back.
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write'])
  await page.getByTestId('chat-invite').click()
  await page.getByTestId('generate-invite-button').click()
  await page.getByTestId('invite-modal').getByRole('button', { name: 'Copy' }).click()
  await page.getByTestId('invite-modal-close').click()
  return page.evaluate(() => navigator.clipboard.readText())
}

async function say(page, text) {
  await page.getByTestId('message-input').fill(text)
  await page.getByTestId('send-button').click()
  await message(page, text).waitFor()
}

/**
 * The exact match keeps a short text from finding a longer message that contains it. Texts must be
 * unique within a chat, because most actions on a locator fail if it finds two elements.
 */
function message(page, text) {
  return page.getByTestId('msg-text').getByText(text, { exact: true })
}

async function sideBySide(pages) {
  const shots = await Promise.all(pages.map((page) => page.screenshot({ animations: 'disabled' })))
  // An empty page serves as the drawing tool. Only serializable values can pass to and from it, so
  // the pictures go in as data URLs and the result comes back as base64.
  const sheet = await browser.newPage()
  const base64 = await sheet.evaluate(
    drawInFrames,
    shots.map((png) => `data:image/png;base64,${png.toString('base64')}`),
  )
  return Buffer.from(base64, 'base64')
}

/** Runs in the browser. Returns a WebP image with a transparent background, as base64. */
async function drawInFrames(sources) {
  const [GAP, MARGIN, RADIUS] = [40, 2, 20]
  const images = sources.map((src) => Object.assign(new Image(), { src }))
  // The sizes are known only after decoding, and the canvas needs them.
  await Promise.all(images.map((image) => image.decode()))
  const canvas = document.createElement('canvas')
  // The start value takes back the gap after the last image. Widths of 1560 and 540 give -36 +
  // 1600 + 580 = 2144, which is both images, one gap and two margins.
  canvas.width = images.reduce((sum, { width }) => sum + width + GAP, 2 * MARGIN - GAP)
  canvas.height = images[0].height + 2 * MARGIN
  const context = Object.assign(canvas.getContext('2d'), { strokeStyle: '#8889', lineWidth: 2 })
  // The outline is 2 pixels wide and centred on the edge, so half of it lies outside the image.
  // The margin keeps it from being cut off.
  context.translate(MARGIN, MARGIN)
  for (const image of images) {
    context.beginPath()
    context.roundRect(0, 0, image.width, image.height, RADIUS)
    // Filling a rounded shape with the image as a pattern cuts off its corners. The pattern moves
    // with the translation, so each image starts at its own corner.
    context.fillStyle = context.createPattern(image, 'no-repeat')
    context.fill()
    context.stroke()
    context.translate(image.width + GAP, 0)
  }
  // Drops the prefix of the data URL up to the comma, because the caller decodes only the base64
  // part.
  return canvas.toDataURL('image/webp', 0.8).split(',')[1]
}
