/*
 * Times opening a long Markdown document in the reader and typing into a very long draft, each
 * against a bare browser element. One Vue app stays mounted and `shown` selects the component that
 * it renders, while the bare versions go into a second box. Each run first calls `clear`, which
 * empties both, because the typing test looks up the first textarea in the document and the reader
 * test takes the first message that arrives.
 */
import '@ionic/vue/css/core.css'
import '@/styles/base.css'
import '@/styles/colours.css'
import DOMPurify from 'dompurify'
import MarkdownIt from 'markdown-it'
import { createApp, h, shallowRef } from 'vue'
import { sleep } from '@/base/sleep'
import { ComposerDrafts } from '@/stores/drafts'
import MessageInput from '@/views/messages/composer/MessageInput.vue'
import { readerMeasureScript } from '@/views/messages/reader/frame-messages'
import RichReader from '@/views/messages/reader/RichReader.vue'
import { fakeStores } from '@test/support/fakes/stores'
import { bench } from '../bench'
import { untilDrawn } from '../support/frame-timing'

const SECTION = `## Brewing

Warm the pot, then add **one spoon** of leaves per cup and *one more* for the pot. Pour the water
as soon as it boils, and see [the table](https://tea.example/times) for how long to wait.

- Green: \`80 °C\`, two minutes
- Black: \`95 °C\`, four minutes

| Tea | Minutes |
| --- | --- |
| Oolong | 3 |

> The rain has stopped, and the tea is ready.

`
/**
 * Rounds up to whole repetitions, so the result is never shorter than `length` and no section is
 * cut in the middle.
 */
const repeatTo = (text: string, length: number) => text.repeat(Math.ceil(length / text.length))
const DOCUMENT = repeatTo(SECTION, 100_000)
const DRAFT = repeatTo(SECTION, 1_000_000)

/**
 * Both boxes have the same place and size, so the bare and the real version are laid out in equal
 * space.
 */
const newBox = (): HTMLElement => {
  const box = document.body.appendChild(document.createElement('div'))
  box.style.cssText = 'position: fixed; top: 0; width: 720px; height: 700px'
  return box
}

const shown = shallowRef<'reader' | 'composer'>()
createApp(() => [
  shown.value === 'reader' && h(RichReader, { content: DOCUMENT, format: 'md', title: 'Tea' }),
  shown.value === 'composer' &&
    h(MessageInput, { chatId: 'tea', onSend: async () => ({ ok: true as const }) }),
])
  .use(fakeStores().pinia)
  .mount(newBox())
const bareBox = newBox()

/**
 * Vue removes the old component a little later than the assignment, so the pause also keeps that
 * work out of the next measurement.
 */
async function clear(): Promise<void> {
  shown.value = undefined
  bareBox.replaceChildren()
  await sleep(500)
}

async function untilFrameReports(open: () => void): Promise<number> {
  await clear()
  const start = performance.now()
  open()
  // Messages are delivered as later tasks and `open` runs synchronously, so listening only now
  // cannot miss the report.
  await new Promise((reported) => addEventListener('message', reported, { once: true }))
  return performance.now() - start
}

/**
 * Created at import, so that building the converter is not part of the baseline's time.
 */
const converter = new MarkdownIt({ linkify: true, breaks: true })

function openBareFrame(): void {
  const frame = document.createElement('iframe')
  // The sandbox has to be set before the frame is attached and loads. It lets the script run but
  // keeps the frame in a separate origin, from which it can still post its message.
  frame.sandbox.add('allow-scripts')
  frame.style.cssText = 'width: 100%; height: 100%'
  const html = DOMPurify.sanitize(converter.render(DOCUMENT))
  // The script is added after sanitizing, because DOMPurify would remove it.
  frame.srcdoc = `<!doctype html>${html}<script>${readerMeasureScript}</script>`
  bareBox.append(frame)
}

const KEYS = 3

/** Returns the mean time from a key at the end of the page's only textarea until it is drawn. */
async function timePerKey(): Promise<number> {
  await sleep(500)
  const field = document.querySelector('textarea')!
  field.focus()
  // The cursor goes behind the last character, so the field must already hold the whole draft.
  field.setSelectionRange(DRAFT.length, DRAFT.length)
  await sleep(500)
  let total = 0
  for (let key = 0; key < KEYS; key++)
    total += await untilDrawn(() => document.execCommand('insertText', false, 'a'))
  // `execCommand` does nothing without a focused editable field. The length check keeps such a run
  // from passing as a very quick one.
  if (field.value.length !== DRAFT.length + KEYS) throw new Error('The keys were not typed')
  return total / KEYS
}

export default bench({
  in: 'chromium',
  measures: [
    {
      name: 'opening 100 KB of Markdown in the reader, converter loaded',
      atMost: 1.5,
      bare: () => untilFrameReports(openBareFrame),
      ours: () => untilFrameReports(() => (shown.value = 'reader')),
    },
    {
      name: 'a key in a draft of 1 MB with format detection, until it is drawn',
      atMost: 2,
      async bare() {
        await clear()
        const field = bareBox.appendChild(document.createElement('textarea'))
        field.style.cssText = 'width: 100%; height: 320px'
        field.value = DRAFT
        return timePerKey()
      },
      async ours() {
        await clear()
        // The draft is stored under the composer's chat id before the composer is mounted, so that
        // it can start with the text.
        ComposerDrafts.setDraft('tea', DRAFT)
        shown.value = 'composer'
        return timePerKey()
      },
    },
  ],
})
