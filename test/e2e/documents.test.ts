/*
 * Sends files of many kinds into a chat and checks what the viewer makes of them. `FILES` pairs
 * each document with the element expected for it: a frame, a table, plain text or a stub that
 * offers a download. Several contain markup that would leave a mark on the page if it ran, and the
 * first test looks for that mark after opening them all. The second test covers an audio book,
 * whose playback has to go on after the viewer is closed.
 */
import { readFileSync } from 'node:fs'
import { expect } from 'vitest'
import { mediaFixture } from '../support/files/media-fixtures'
import { DESKTOP, test, testInWholeBrowser } from './support/screens'

/** A PDF with one line of text. Readers rebuild its missing table of objects. */
const pdfOf = (text: string): string => {
  // The text goes into the PDF unescaped, so it must have no parentheses or backslashes. It should
  // also be plain ASCII, because the stream's length below counts characters where PDF expects
  // bytes.
  const drawing = `BT /F1 40 Tf 40 100 Td (${text}) Tj ET`
  return `%PDF-1.4
1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj
2 0 obj<</Type/Pages/Kids[3 0 R]/Count 1>>endobj
3 0 obj<</Type/Page/Parent 2 0 R/MediaBox[0 0 300 200]/Contents 4 0 R/Resources<</Font<</F1 5 0 R>>>>>>endobj
4 0 obj<</Length ${drawing.length}>>stream
${drawing}
endstream endobj
5 0 obj<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>endobj
trailer<</Size 6/Root 1 0 R>>
%%EOF`
}

/**
 * Both parts write to `top`, the outermost window, because the viewer shows documents in frames
 * while the final check looks at the page itself.
 */
const ATTACK = '<img src=x onerror="top.hacked=1"><script>top.hacked=1</script>'

/** A drawing of a few lines in which each one draws the next ten times. */
const HEAVY_SVG = `<svg xmlns="http://www.w3.org/2000/svg">${Array.from(
  { length: 12 },
  (_, at) => `<g id="g${at}">${`<use href="#g${at + 1}"/>`.repeat(10)}</g>`,
).join('')}<rect id="g12" width="9" height="9"/></svg>`

/** Each file's name, declared type and text, and the test id of what the viewer shows for it. */
const FILES = [
  ['tea.pdf', 'application/pdf', pdfOf('Green tea'), 'lightbox-doc-frame'],
  ['page.pdf', 'application/pdf;,text/html', ATTACK, 'lightbox-doc-frame'],
  ['notes.md', '', `# Tea\n\n${ATTACK}`, 'reader-frame'],
  ['guide.adoc', '', `= Tea\n\n++++\n${ATTACK}\n++++\n\nGreen`, 'reader-frame'],
  ['page.html', 'text/html', `<h1>Tea</h1>${ATTACK}`, 'reader-frame'],
  ['prices.csv', 'text/csv', `Tea;2,50;${ATTACK}\n`.repeat(501), 'lightbox-doc-table'],
  ['commas.csv', 'text/csv', `a,b\n${','.repeat(1_000_000)}`, 'lightbox-doc-plain'],
  ['main.go', '', `package main // ${ATTACK}`, 'code-reader-frame'],
  ['slow.ini', '', 'a'.repeat(100_000), 'code-reader-plain'],
  ['empty.txt', 'text/plain', '', 'lightbox-doc-stub'],
  ['heavy.svg', 'image/svg+xml', HEAVY_SVG, 'lightbox-doc-stub'],
  ['archive.zip', 'application/zip', 'PK', 'lightbox-doc-stub'],
] as const

// Only the whole browser shows PDF files.
testInWholeBrowser(
  'shows documents without running what is in them, and offers the rest for download',
  async ({ visitor }) => {
    const anna = await visitor('Anna', DESKTOP)
    const { page } = anna
    await page.goto('/')
    await anna.createIdentity()
    await anna.createChat('Tea')
    // The files are created and sent inside the page, so they get there as names, types and texts.
    // Each message has its file's name as text.
    await anna.withEngine(
      async ({ chat, files }) => {
        for (const [name, type, text] of files) {
          const file = new File([text], name, { type })
          const id = await engine.service.fileService!.sendFile(chat, file)
          await engine.service.sendMessageWithFiles(name, [id], chat)
        }
      },
      { files: FILES },
    )

    for (const [name, , , shown] of FILES) {
      await anna.see('file-press').filter({ hasText: name }).click()
      await anna.see(shown).waitFor()
      // The file has 501 rows, one more than the table shows at first, so the button for more has
      // exactly one row left to add.
      if (name === 'prices.csv') {
        const rows = anna.see(shown).locator('tr')
        expect(await rows.count()).toBe(500)
        await anna.see('lightbox-doc-more').click()
        await expect.poll(() => rows.count()).toBe(501)
      }
      if (name === 'archive.zip') {
        // The wait starts before the click so that the download is not missed. Its content must be
        // the very bytes that were sent.
        const saving = page.waitForEvent('download')
        await anna.see('lightbox-doc-download').click()
        expect(readFileSync(await (await saving).path(), 'utf8')).toBe('PK')
      }
      await anna.see('lightbox-close').click()
      // The viewer has to be gone before the next round, or it would cover the file to be clicked.
      await anna.see('image-lightbox').waitFor({ state: 'detached' })
    }
    // One look is enough for the whole list, because the page was not reloaded in between and a
    // mark would have stayed.
    expect(await page.evaluate(() => 'hacked' in globalThis)).toBe(false)
  },
)

test("shows a book's details, and plays on from a chapter after the viewer has closed", async ({
  visitor,
}) => {
  const anna = await visitor('Anna', DESKTOP)
  await anna.page.goto('/')
  await anna.createIdentity()
  await anna.createChat('Tea')
  // The bytes travel into the page as a plain array of numbers and are turned back into a
  // `Uint8Array` there.
  await anna.withEngine(
    async ({ chat, bytes }) => {
      const file = new File([new Uint8Array(bytes)], 'book.m4a', { type: 'audio/mp4' })
      const id = await engine.service.fileService!.sendFile(chat, file)
      await engine.service.sendMessageWithFiles('Book', [id], chat)
    },
    { bytes: [...mediaFixture('book.m4a')] },
  )

  await anna.see('file-press').click()
  await anna.see('lightbox-chapters').waitFor()
  expect(await anna.see('lightbox-audio-detail').allInnerTexts()).toEqual([
    'Tales · 2021',
    '№ 3 · Jazz',
  ])
  await anna.see('lightbox-chapter').getByText('Rain').click()
  // The chapter must become the current one, which shows that the click moved the playback and did
  // not just select a line.
  await anna.page.locator('.lightbox-chapter-current').getByText('Rain').waitFor()
  await anna.page.keyboard.press('Escape')
  await anna.see('image-lightbox').waitFor({ state: 'detached' })
  // The toggle is labelled with what a click would do, so 'Pause' means that the book is still
  // playing.
  await expect.poll(() => anna.see('mini-player-toggle').getAttribute('aria-label')).toBe('Pause')
  expect(anna.complaints).toEqual([])
})
