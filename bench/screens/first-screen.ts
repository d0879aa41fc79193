import '@ionic/vue/css/core.css'
import { IonApp, IonicVue } from '@ionic/vue'
import { createPinia } from 'pinia'
import { createApp, h } from 'vue'
import { createI18n } from 'vue-i18n'
import { createMemoryHistory, createRouter } from 'vue-router'
import { ChatTables } from '@/storage/db/tables'
import { bench } from '../bench'

const EMPTY = 'bench-first-screen'

/** Baseline: mounts an empty app with the same libraries and opens a new database. */
async function openEmptyPage(): Promise<void> {
  const history = createMemoryHistory()
  const router = createRouter({ history, routes: [{ path: '/', component: IonApp }] })
  const db = new ChatTables(EMPTY)
  const app = createApp({ render: () => h(IonApp, () => 'Empty') })
  app
    .use(createPinia())
    .use(IonicVue)
    .use(router)
    .use(createI18n({ legacy: false }))
  await Promise.all([db.open(), router.push('/')])
  app.mount(document.body)
  db.close()
}

/** When loaded in an iframe with this hash, this module acts as the empty baseline page. */
const EMPTY_PAGE = '#empty'
if (location.hash === EMPTY_PAGE) await openEmptyPage()

/** Opens an address in an iframe, runs `work` on it and then removes the iframe. */
async function beside<Result>(
  address: string,
  work: (frame: HTMLIFrameElement) => Promise<Result>,
): Promise<Result> {
  const frame = Object.assign(document.createElement('iframe'), { width: 800, height: 800 })
  frame.src = address
  document.body.append(frame)
  try {
    return await work(frame)
  } finally {
    frame.remove()
  }
}

/** Returns the milliseconds until an element matching the selector appears in the iframe. */
async function timeUntil(frame: HTMLIFrameElement, selector: string): Promise<number> {
  const start = performance.now()
  while (!frame.contentDocument?.querySelector(selector))
    await new Promise((drawn) => requestAnimationFrame(drawn))
  return performance.now() - start
}

async function forget(name: string): Promise<void> {
  await new Promise((done) => {
    const request = indexedDB.deleteDatabase(name)
    request.onsuccess = request.onerror = done
  })
}

const FRAME = '[data-testid=pool-welcome]'

let introduced: Promise<unknown> | undefined

/** Creates an identity through the welcome card. Runs only once. */
const introduce = () =>
  (introduced ??= beside('/', async (frame) => {
    await timeUntil(frame, '[data-testid=welcome-card]')
    const see = (testId: string) =>
      frame.contentDocument!.querySelector<HTMLInputElement>(`[data-testid=${testId}]`)!
    see('avatar-name-input').value = 'Anna'
    see('avatar-name-input').dispatchEvent(new Event('input'))
    await new Promise((drawn) => requestAnimationFrame(drawn))
    see('join-chat-button').click()
    await timeUntil(frame, FRAME)
  }))

/** Replaces the iframe's WebSocket, before the app's code loads, with one that never connects. */
async function silenceRelay({ contentWindow: page }: HTMLIFrameElement): Promise<void> {
  while (page!.location.href === 'about:blank') await new Promise((later) => setTimeout(later))
  class Silent extends EventTarget {
    readyState = WebSocket.CONNECTING
    send() {}
    close() {}
  }
  Object.assign(page!, { WebSocket: Object.assign(Silent, { CONNECTING: 0, OPEN: 1, CLOSED: 3 }) })
}

export default bench({
  in: 'chromium',
  measures: [
    {
      name: 'first load until the welcome card is rendered',
      atMost: 1.5,
      async bare() {
        await forget(EMPTY)
        return beside(`/bench.html${EMPTY_PAGE}`, (frame) => {
          frame.addEventListener('load', () => {
            const script = document.createElement('script')
            Object.assign(script, { type: 'module', src: import.meta.url })
            frame.contentDocument?.body.append(script)
          })
          return timeUntil(frame, 'ion-app')
        })
      },
      async ours() {
        await forget('ChatDB')
        return beside('/', (frame) => timeUntil(frame, '[data-testid=welcome-card]'))
      },
    },
    {
      name: 'reload with an identity until the main screen is rendered, with an unresponsive relay',
      atMost: 1.1,
      async bare() {
        await introduce()
        return beside('/', (frame) => timeUntil(frame, FRAME))
      },
      async ours() {
        await introduce()
        return beside('/', (frame) => {
          void silenceRelay(frame)
          return timeUntil(frame, FRAME)
        })
      },
    },
  ],
})
