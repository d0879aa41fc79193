/*
 * Measures the time from handing over 2 MiB of comma-separated text until 500 table rows are in
 * the document, for the app's reader and for a hand-built table. Both sides have a box of their
 * own on the same page, and `untilRowsDrawn` empties both before it starts the clock.
 */
import '@/styles/base.css'
import '@/styles/colours.css'
import { createApp, h, shallowRef } from 'vue'
import { sleep } from '@/base/sleep'
import { i18n } from '@/locales'
import { decodeTextBytes } from '@/text/charset'
import TableReader from '@/views/viewer/documents/TableReader.vue'
import { bench } from '../bench'
import { untilDrawn } from '../support/frame-timing'

const ROWS = 500
const LINE = 'Green tea from the hills,2.50,Anna,fresh and light\n'
/**
 * A line is 51 bytes, so 41,120 whole lines fit, 2,097,120 bytes in all.
 */
const BYTES = new TextEncoder().encode(LINE.repeat(Math.floor((2 * 1024 * 1024) / LINE.length)))

const newBox = (): HTMLElement => {
  const box = document.body.appendChild(document.createElement('div'))
  box.style.cssText = 'position: fixed; inset: 0; overflow: auto'
  return box
}

const text = shallowRef('')
createApp(() => text.value && h(TableReader, { text: text.value, delimiter: ',', title: 'Prices' }))
  .use(i18n)
  .mount(newBox())
const bareBox = newBox()

async function untilRowsDrawn(open: () => void): Promise<number> {
  // The same text is set in every run, and a shallowRef ignores an equal value. The rows must also
  // go because the count below covers the whole document.
  text.value = ''
  bareBox.replaceChildren()
  await sleep(500)
  return untilDrawn(open, () => document.querySelectorAll('tr').length === ROWS)
}

function drawBare(): void {
  // Splits all the lines, although only the first 500 are drawn.
  const lines = new TextDecoder().decode(BYTES).split('\n')
  const rows = lines.map((line) => line.split(','))
  const table = document.createElement('table')
  for (const fields of rows.slice(0, ROWS)) {
    const row = table.insertRow()
    for (const field of fields) row.insertCell().textContent = field
  }
  bareBox.append(table)
}

export default bench({
  in: 'chromium',
  measures: [
    {
      name: `a table of 2 MiB until ${ROWS} rows are drawn`,
      atMost: 2,
      bare: () => untilRowsDrawn(drawBare),
      ours: () => untilRowsDrawn(() => (text.value = decodeTextBytes(BYTES))),
    },
  ],
})
