/*
 * Compares the message search panel with a bare search whose hits are drawn as plain paragraphs,
 * over 50,000 stored messages. Both sides use the same local client, which has to be set as the
 * search facade first. The baseline sleeps for the debounce time, so that this wait is not counted
 * against the panel.
 */
import '@/styles/colours.css'
import '@/styles/base.css'
import { createApp, h } from 'vue'
import { sleep } from '@/base/sleep'
import { LocalClient } from '@/client/local/local-client'
import { i18n } from '@/locales'
import { messageSearchSource, searchMessages, setSearchFacade } from '@/search/contract'
import MessageSearchPanel from '@/views/search/MessageSearchPanel.vue'
import { fakeStores } from '@test/support/fakes/stores'
import { bench } from '../bench'
import { storeSearchableMessages } from '../support/searchable-messages'

const HITS = 30
const DEBOUNCE_MS = 150

const { engine } = await storeSearchableMessages(50_000)
const client = new LocalClient({ search: messageSearchSource(engine) })
setSearchFacade(() => client)
const { pinia } = fakeStores()

/**
 * The timeout set within the animation frame fires after that frame, so its layout and painting
 * are counted too.
 */
const nextFrame = () => new Promise((drawn) => requestAnimationFrame(() => setTimeout(drawn)))

async function drawPlainHits(query: string): Promise<void> {
  await sleep(DEBOUNCE_MS)
  const { hits } = await searchMessages(query, { limit: HITS, prefixLast: true })
  const list = document.body.appendChild(document.createElement('div'))
  for (const { snippet } of hits)
    list.appendChild(document.createElement('p')).textContent = snippet.text
  await nextFrame()
  list.remove()
}

async function typeIntoPanel(query: string): Promise<number> {
  const root = document.body.appendChild(document.createElement('div'))
  const names = { senderName: () => 'Boris', chatTitle: () => 'Tea' }
  const app = createApp(() =>
    h(MessageSearchPanel, { query: '', scope: 'all', sort: 'date', ...names }),
  )
  app.use(i18n).use(pinia).mount(root)
  // Lets the work of mounting and the panel's first, empty query pass before the clock starts.
  await sleep(2 * DEBOUNCE_MS)

  const start = performance.now()
  const field = Object.assign(root.querySelector('input')!, { value: query })
  // Setting `value` from code fires no event, so the panel is told by hand. The whole query
  // arrives as one input.
  field.dispatchEvent(new Event('input'))
  await new Promise<void>((resolve) =>
    new MutationObserver(() => {
      // The count must be exactly 30, so a query needs at least that many hits or the wait does
      // not end.
      if (root.querySelectorAll('[data-testid^=search-result-]').length === HITS) resolve()
    }).observe(root, { childList: true, subtree: true }),
  )
  await nextFrame()
  const taken = performance.now() - start
  app.unmount()
  root.remove()
  return taken
}

const searching = (query: string) => ({
  name: `from the last key of "${query}" until ${HITS} hits in 50,000 messages are drawn`,
  atMost: 1.3,
  bare: () => drawPlainHits(query),
  ours: () => typeIntoPanel(query),
})

export default bench({ in: 'chromium', measures: [searching('самовар'), searching('чай')] })
