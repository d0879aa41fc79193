/*
 * Checks how messages with HTML, Markdown or AsciiDoc are shown, both in the chat bubble and in
 * the reader, which renders into a frame. The first test sends markup that tries to run scripts or
 * load resources, inspects the result, and then provokes its elements while `escapes` records what
 * gets out. The second uses one long message to check the reading position and links. Both begin
 * with `startChat`, since a message needs an identity and a chat.
 */
import { expect } from 'vitest'
import { until } from '../support/until'
import {
  BUBBLE_ATTRIBUTES,
  forbiddenMarkup,
  provokeEveryElement,
  recordEscapes,
} from './support/markup-judge'
import { DESKTOP, test, type Visitor } from './support/screens'

/**
 * The entries try different ways to run a script, load something or leave the page. The alerts are
 * numbered, so that one which does open can be traced to its entry.
 */
const ATTACKS = [
  '<script>alert(1)</script>',
  '<img src="x" onerror="alert(2)"><details open ontoggle="alert(3)"></details>',
  '<a href="jav&#9;ascript:alert(4)">a</a><a href="data:text/html,a">b</a>',
  '<img src="https://a.example/pixel.png" srcset="https://a.example/2.png 2x">',
  '<img src="data:image/svg+xml;base64,PHN2Zy8+"><svg onload="alert(5)"></svg>',
  '<p style="background:url(https://a.example/b)">a</p><link rel="stylesheet" href="/a.css">',
  '<meta http-equiv="refresh" content="0;url=https://a.example"><base href="https://a.example">',
  '<iframe srcdoc="<script>alert(6)</script>"></iframe><object data="/a"></object>',
  '<form action="https://a.example"><input name="firstChild" autofocus onfocus="alert(7)"></form>',
  '<math><mtext><table><mglyph><style><img src=x onerror=alert(8)></style></table></math>',
  '<noscript><p title="</noscript><img src=x onerror=alert(9)>"></noscript>',
].join('\n')

async function startChat(anna: Visitor): Promise<void> {
  await anna.page.goto('/')
  await anna.createIdentity()
  await anna.createChat('Tea')
}

const frameOf = (person: Visitor) => person.see('reader-frame').contentFrame()

test('hostile markup runs nothing and fetches nothing, in the bubble or the reader', async ({
  visitor,
}) => {
  const anna = await visitor('Anna', DESKTOP)
  await startChat(anna)
  // Recording starts before the first message is sent, because markup could already act while its
  // bubble is being rendered.
  const escapes = await recordEscapes(anna.page)
  // In AsciiDoc, `++++` encloses a passthrough block, whose content is meant to reach the output
  // as it is. Without it, the markup would be escaped as plain text.
  const texts = [`<p>html</p>${ATTACKS}`, `# md\n${ATTACKS}`, `= adoc\n\n++++\n${ATTACKS}\n++++`]
  // One message is sent per round, so `at` also picks the matching reader button and bubble. With
  // `at` = 1, both belong to the Markdown message.
  for (const [at, text] of texts.entries()) {
    await anna.say(text)
    await anna.see('msg-open-reader').nth(at).click()
    const body = frameOf(anna).locator('body')
    // Waits for the harmless word of this message. A frame that is still empty would pass the next
    // check without being tested.
    await body.getByText(/^(html|md|adoc)$/).waitFor()
    expect(await forbiddenMarkup(body)).toEqual([])
    await provokeEveryElement(body)
    await anna.see('message-reader-close').click()

    const bubble = anna.see('msg-text').nth(at)
    // The bubble is judged with its own list of attributes, unlike the reader.
    expect(await forbiddenMarkup(bubble, BUBBLE_ATTRIBUTES)).toEqual([])
    await provokeEveryElement(bubble)
  }
  expect(escapes).toEqual([])
})

test('the reader returns to its place at another width, and opens links outside', async ({
  visitor,
}) => {
  const anna = await visitor('Anna', DESKTOP)
  await startChat(anna)
  // Makes the text much longer than the screen, with part 40 in the middle. The filler is 14 × 14
  // = 196 characters, so the paragraphs wrap differently once the window is narrow.
  const paragraphs = Array.from(
    { length: 80 },
    (_, at) => `Part ${at}. ${'Tea and rain. '.repeat(14)}`,
  )
  await anna.say(`# Tea\n\n[Shop](https://shop.example/)\n\n${paragraphs.join('\n\n')}`)
  await anna.see('msg-open-reader').click()

  const part = frameOf(anna).getByText('Part 40.')
  // With the part at 460 and the scroller at 60, this gives 400, and adding 400 to `scrollTop`
  // brings the part to the top. Above the top it is negative, which scrolls back.
  const distanceFromTop = async () =>
    (await part.boundingBox())!.y - (await anna.see('reader-scroller').boundingBox())!.y
  await until(async () => {
    // While the reader slides in, a measured distance is soon wrong.
    const distance = await distanceFromTop()
    await anna.see('reader-scroller').evaluate((box, by) => void (box.scrollTop += by), distance)
    expect(Math.abs(await distanceFromTop())).toBeLessThan(5)
  })
  // The click moves the focus into the frame, so this also checks that Escape closes the reader
  // from there.
  await part.click()
  await anna.page.keyboard.press('Escape')
  await anna.see('message-reader').waitFor({ state: 'hidden' })

  await anna.page.setViewportSize({ width: 420, height: 800 })
  await anna.see('msg-open-reader').click()
  // The tolerance is wider than the 5 pixels above, since the text has been wrapped anew for the
  // narrow window.
  await until(async () => expect(Math.abs(await distanceFromTop())).toBeLessThan(150))

  // This comes last, because a page behind a new tab may draw no more frames.
  await anna.context.route('https://shop.example/', (route) => route.fulfill({ body: 'Shop' }))
  // Waiting starts before the click, or the new tab could be missed. The route is set on the
  // context, because one set on the page would not cover that tab.
  const opening = anna.context.waitForEvent('page')
  await frameOf(anna).getByRole('link').click()
  await (await opening).waitForURL('https://shop.example/')
  expect(anna.complaints).toEqual([])
})
