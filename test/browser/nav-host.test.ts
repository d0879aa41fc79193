/*
 * Checks which screens survive navigation and where links end up. The first test mounts the host
 * over a small router whose stub screens count their mounts and setups, which tells a kept screen
 * from a rebuilt one. The second drives the application's own router with nothing mounted and
 * compares the full path after each push.
 */
import { expect, it, vi } from 'vitest'
import { createApp, defineComponent, h, nextTick, onMounted, ref } from 'vue'
import { createMemoryHistory, createRouter } from 'vue-router'
import NavHost from '@/app/NavHost.vue'
import { createAppRouter } from '@/app/router'

let mounts = 0
const MainScreen = defineComponent(() => {
  const draft = ref('')
  onMounted(() => mounts++)
  return () =>
    h('textarea', {
      value: draft.value,
      onInput: (event: Event) => (draft.value = (event.target as HTMLTextAreaElement).value),
    })
})
/**
 * The number is taken in setup, not in render, so it grows once per instance: a reused page would
 * still show 1 where a remounted one shows 2. Setup first runs inside a test, by which time
 * `pages` below is initialised.
 */
const Page = defineComponent(() => {
  const number = ++pages
  return () => h('output', number)
})
let pages = 0

it('keeps the main screen mounted behind other pages, and remounts each page', async () => {
  const router = createRouter({
    history: createMemoryHistory(),
    routes: [
      { path: '/', name: 'chat', component: MainScreen },
      { path: '/join/:chatId', name: 'join-chat', component: MainScreen },
      { path: '/pages/:name', component: Page },
    ],
  })
  const root = document.body.appendChild(document.createElement('div'))
  await router.push('/pages/a')
  const open = async (path: string) => {
    await router.push(path)
    await nextTick()
  }
  createApp(NavHost).use(router).mount(root)
  const field = () => root.querySelector('textarea')
  const shownPage = () => root.querySelector('output')?.textContent
  expect([field(), shownPage()]).toEqual([null, '1'])

  await open('/')
  field()!.value = 'half a sentence'
  field()!.dispatchEvent(new Event('input'))
  await open('/pages/b')
  expect(shownPage()).toBe('2')
  expect(field()!.ariaHidden).toBe('true')
  expect(field()!.className).toBe('ion-page-hidden')
  await open('/pages/c')
  expect(shownPage()).toBe('3')

  // Both routes use MainScreen, so the draft must survive the change of route and `mounts` must
  // stay at 1.
  await open('/join/c1')
  expect(shownPage()).toBeUndefined()
  expect([field()!.value, field()!.ariaHidden, mounts]).toEqual(['half a sentence', null, 1])
})

it('a native shell opens shared links without the landing page, with their keys unchanged', async () => {
  const router = createAppRouter(createMemoryHistory())
  // The stub comes after the router is made, and removing it changes the answer of that same
  // router, so the shell is looked up during navigation.
  vi.stubGlobal('kivShell', { platform: 'desktop', plugin: () => undefined })
  const open = async (path: string) => {
    await router.push(path)
    return router.currentRoute.value.fullPath
  }
  const invite = 'dev:tea:abc?key=%22&poolKey=a%20b%2Bc'
  expect(await open(`/invite/${invite}#part`)).toBe(`/join/${invite}`)
  expect(await open('/me?from=mail#card')).toBe('/me/write#card')
  vi.unstubAllGlobals()
  expect(await open(`/invite/${invite}`)).toBe(`/invite/${invite}`)
})
